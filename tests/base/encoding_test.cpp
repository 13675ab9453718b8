/*
 * Checks conversions between bytes and text in both directions, with strict decoding: malformed
 * input gives no result instead of a partial one.
 */
#include "base/encoding.h"

#include <gtest/gtest.h>

namespace vostel {
namespace {

TEST(Base64, EncodesAndDecodes) {
  struct Case {
    std::string_view bytes, standard, url_unpadded;
  };
  // The lengths cover all amounts of padding. The last bytes split into the values 62, 63, 63, 62,
  // the two digits in which the alphabets differ.
  for (auto [bytes, standard, url_unpadded] : {
           Case{"", "", ""},
           Case{"f", "Zg==", "Zg"},
           Case{"fo", "Zm8=", "Zm8"},
           Case{"foo", "Zm9v", "Zm9v"},
           Case{"\xfb\xff\xfe", "+//+", "-__-"},
       }) {
    EXPECT_EQ(to_base64(as_bytes(bytes)), standard);
    EXPECT_EQ(to_base64(as_bytes(bytes), Base64::url_unpadded), url_unpadded);
    EXPECT_EQ(from_base64(standard), to_bytes(bytes));
    EXPECT_EQ(from_base64(url_unpadded, Base64::url_unpadded), to_bytes(bytes));
  }
}

TEST(Base64, RejectsTextsThatNoEncoderProduces) {
  // "Zh==" differs from "Zg==" only in bits that don't belong to any byte, so accepting it would
  // give "f" two encodings.
  for (auto text : {"Zg", "Zg=", "Zg===", "Z", "Zh==", "Zm9v\n", "Zm-v", "=Zg=", "Zm9v===="})
    EXPECT_FALSE(from_base64(text)) << text;
  for (auto text : {"Zg==", "Zm9vZ", "Zm+v"}) EXPECT_FALSE(from_base64(text, Base64::url_unpadded)) << text;
}

TEST(Hex, EncodesAndDecodes) {
  EXPECT_EQ(to_hex(as_bytes("\x01\xaf")), "01af");
  EXPECT_EQ(from_hex("01aF"), to_bytes("\x01\xaf"));
  for (auto text : {"0", "0g", "0x"}) EXPECT_FALSE(from_hex(text)) << text;
}

}  // namespace
}  // namespace vostel
