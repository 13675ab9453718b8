/*
 * Checks that os_label_of joins NAME and VERSION_ID, passes over PRETTY_NAME, drops quotes of
 * either kind, turns a lone "12" into "12.0", and falls back to "Linux" for empty text.
 */
#include "platform/os_label.h"

#include <gtest/gtest.h>

namespace vostel::platform {
namespace {

TEST(OsLabel, NamesSystemAndVersion) {
  EXPECT_EQ(os_label_of("PRETTY_NAME=\"x\"\nNAME=\"Debian GNU/Linux\"\nVERSION_ID=\"12\"\n"),
            "Debian GNU/Linux 12.0");
  EXPECT_EQ(os_label_of("NAME=Ubuntu\nVERSION_ID='24.04'"), "Ubuntu 24.04");
  EXPECT_EQ(os_label_of("NAME=A\nVERSION_ID=1.2.3"), "A 1.2.3");
  EXPECT_EQ(os_label_of("NAME=\"Arch Linux\""), "Arch Linux");
  EXPECT_EQ(os_label_of(""), "Linux");
}

}  // namespace
}  // namespace vostel::platform
