#include "record/record.h"

#include <gtest/gtest.h>

namespace vostel::record {
namespace {

enum class Color { red, default_ };
BOOST_DESCRIBE_ENUM(Color, red, default_)

struct Inner {
  int32_t count;
};
BOOST_DESCRIBE_STRUCT(Inner, (), (count))

struct Outer {
  std::string name;
  uint8_t small;
  std::optional<std::string> owner;
  Nullable<Inner> inner;
  OrDefault<std::vector<std::string>> tags;
  OrDefault<bool, true> on;
  Color color;
};
BOOST_DESCRIBE_STRUCT(Outer, (), (name, small, owner, inner, tags, on, color))

struct Strict {
  static constexpr bool refuses_unknown_keys = true;
  std::string id;
};
BOOST_DESCRIBE_STRUCT(Strict, (), (id))

struct ByPassword {
  static constexpr std::string_view tag = "password";
  SecureString password;
};
BOOST_DESCRIBE_STRUCT(ByPassword, (), (password))
struct ByKey {
  static constexpr std::string_view tag = "key";
  Bytes key;
};
BOOST_DESCRIBE_STRUCT(ByKey, (), (key))
using Proof = Tagged<"kind", ByPassword, ByKey>;

template <class T>
std::string error_of(std::string_view text) {
  auto read = from_json<T>(parse(text).value());
  return read ? "" : read.error().text;
}

TEST(Record, GoesBothWays) {
  auto text = R"({"name":"a","small":255,"inner":{"count":-1},"tags":["x"],"on":false,"color":"default"})";
  auto record = from_json<Outer>(parse(text).value());
  ASSERT_TRUE(record) << record.error().text;
  EXPECT_EQ(record->inner->count, -1);
  EXPECT_EQ(to_text(*record), text);

  auto least =
      from_json<Outer>(parse(R"({"name":"a","small":1,"color":"red","owner":null,"more":1})").value());
  ASSERT_TRUE(least) << least.error().text;
  EXPECT_EQ(to_text(*least), R"({"name":"a","small":1,"inner":null,"tags":[],"on":true,"color":"red"})");
}

TEST(Record, NamesWhatIsWrong) {
  EXPECT_EQ(error_of<Outer>("{}"), "missing field `name`");
  EXPECT_EQ(error_of<Outer>(R"({"small":1})"), "missing field `name`");
  EXPECT_EQ(error_of<Outer>(R"({"name":"a","small":1})"), "missing field `color`");
  EXPECT_EQ(error_of<Outer>(R"({"name":"a","tags":null})"), "invalid type: null, expected a list");
  EXPECT_EQ(error_of<Outer>(R"([])"), "invalid type: a list, expected an object");
  EXPECT_EQ(error_of<Strict>(R"({"id":"a","other":1})"), "unknown field `other`, expected one of `id`");
  for (auto number : {"256", "-1", "1.0", "1e1", "\"1\"", "null"})
    EXPECT_NE(error_of<uint8_t>(number), "") << number;
}

TEST(Record, TagsTellAlternativesApart) {
  auto proof = from_json<Proof>(parse(R"({"kind":"key","key":[1,2]})").value());
  ASSERT_TRUE(proof);
  EXPECT_EQ(std::get<ByKey>(*proof).key, (Bytes{1, 2}));
  EXPECT_EQ(to_text(*proof), R"({"kind":"key","key":[1,2]})");
  EXPECT_EQ(error_of<Proof>(R"({"key":[1]})"), "missing field `kind`");
  EXPECT_EQ(error_of<Proof>(R"({"kind":"key","key":[256]})").find("invalid value"), 0u);
  EXPECT_EQ(error_of<Proof>(R"({"kind":"none"})").find("unknown variant"), 0u);
}

TEST(Json, FilesAreReadStrictly) {
  EXPECT_EQ(parse(R"({"a":1,"a":2})")->at("a"), 2);
  EXPECT_FALSE(parse_strict(R"({"a":1,"a":2})"));
  EXPECT_FALSE(parse_strict(R"([{"b":{"a":1,"a":2}}])"));
  EXPECT_FALSE(parse_strict("{} x"));
  EXPECT_TRUE(parse_strict(R"({"a":{"a":1},"b":[{"a":1},{"a":1}]})"));
}

TEST(Json, SortsEveryObject) {
  EXPECT_EQ(json::serialize(sorted(parse(R"({"b":[{"d":1,"c":2}],"a":18446744073709551615})").value())),
            R"({"a":18446744073709551615,"b":[{"c":2,"d":1}]})");
}

}  // namespace
}  // namespace vostel::record
