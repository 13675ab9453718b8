/*
 * Checks how JSON becomes described structs and enums and turns back into text, and how the parser
 * beneath treats numbers and repeated keys. Boost.Describe supplies the names of fields and
 * enumerators, while static members such as tag, field_order or refuses_unknown_keys change the
 * rules for a single type. Text goes through parse() and then from_json(), which gives a record or
 * an error; to_text() leads back. The tests compare most error texts word for word, so a changed
 * wording breaks them.
 */
#include "record/record.h"

#include <gtest/gtest.h>

#include <charconv>
#include <cmath>
#include <random>

namespace vostel::record {
namespace {

// The trailing underscore, needed because `default` is a keyword, is dropped in JSON: default_ is
// read and written as "default".
enum class Color { red, default_ };
BOOST_DESCRIBE_ENUM(Color, red, default_)

struct Inner {
  int32_t count;
};
BOOST_DESCRIBE_STRUCT(Inner, (), (count))

struct Outer {
  std::string name;
  uint8_t small;
  // May be missing or null, and is left out of the written text when empty, unlike `inner`, which
  // is then written as null.
  std::optional<std::string> owner;
  Nullable<Inner> inner;
  // May be missing, which gives an empty list, but null is refused as a wrong type.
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

// Returns the error text of reading a T, or "" if that succeeds. The text must be valid JSON, as
// the result of parse() is used unchecked.
template <class T>
std::string error_of(std::string_view text) {
  auto read = from_json<T>(parse(text).value());
  return read ? "" : read.error().text;
}

TEST(Record, WritesTheSameJsonThatItHasRead) {
  auto text = R"({"name":"a","small":255,"inner":{"count":-1},"tags":["x"],"on":false,"color":"default"})";
  auto record = from_json<Outer>(parse(text).value());
  ASSERT_TRUE(record) << record.error().text;
  EXPECT_EQ(record->inner->count, -1);
  EXPECT_EQ(to_text(*record), text);

  // The unknown key "more" is ignored and lost when writing, and the missing fields appear with
  // their defaults.
  auto least =
      from_json<Outer>(parse(R"({"name":"a","small":1,"color":"red","owner":null,"more":1})").value());
  ASSERT_TRUE(least) << least.error().text;
  EXPECT_EQ(to_text(*least), R"({"name":"a","small":1,"inner":null,"tags":[],"on":true,"color":"red"})");
}

// Both field types give up checks: TextOf takes any string, even one that names no Color, and
// Unchecked keeps whatever JSON it finds, here a number as id and a null.
struct Loose {
  TextOf<Color> color;
  std::vector<Unchecked<"{ id: string }">> items;
};
BOOST_DESCRIBE_STRUCT(Loose, (), (color, items))

TEST(Record, AcceptsWhatOnlyPagesHaveATypeFor) {
  constexpr std::string_view text = R"({"color":"a new one","items":[{"id":1},null]})";
  auto record = from_json<Loose>(parse(text).value());
  ASSERT_TRUE(record) << record.error().text;
  EXPECT_EQ(record->color, "a new one");
  EXPECT_EQ(record->items[0].at("id"), 1);
  EXPECT_EQ(to_text(*record), text);
  EXPECT_EQ(error_of<Loose>(R"({"color":7,"items":[]})"), "invalid type: integer, expected a string");
}

TEST(Record, ReportsWhichFieldIsWrongOrMissing) {
  EXPECT_EQ(error_of<Outer>("{}"), "missing field `name`");
  // Missing fields are reported in the order of declaration: `name` comes before `color`, although
  // the alphabet would have it the other way round.
  EXPECT_EQ(error_of<Outer>(R"({"small":1})"), "missing field `name`");
  EXPECT_EQ(error_of<Outer>(R"({"name":"a","small":1})"), "missing field `color`");
  EXPECT_EQ(error_of<Outer>(R"({"name":"a","tags":null})"), "invalid type: unit value, expected a sequence");
  EXPECT_EQ(error_of<Outer>("1"), "invalid type: integer, expected struct Outer");
  // Wrong values win over missing fields, and among them the alphabet decides, not the text:
  // "inner" is reported before "small", but "small" before "tags" in the next line.
  EXPECT_EQ(error_of<Outer>(R"({"small":-1,"inner":1})"), "invalid type: integer, expected struct Inner");
  EXPECT_EQ(error_of<Outer>(R"({"small":-1,"tags":1})"), "invalid value: integer, expected u8");
  EXPECT_EQ(error_of<Strict>(R"({"id":"a","other":1})"), "unknown field `other`, expected `id`");
  EXPECT_EQ(error_of<Strict>(R"({"id":1,"a":1})"), "unknown field `a`, expected `id`");
  // Only whole numbers from 0 to 255 fit, and they must be written as such: 1.0 and 1e1 are
  // refused although their values would fit.
  for (auto number : {"256", "-1", "1.0", "1e1", "\"1\"", "null"})
    EXPECT_NE(error_of<uint8_t>(number), "") << number;
}

TEST(Record, ChoosesAnAlternativeByItsTag) {
  auto proof = from_json<Proof>(parse(R"({"kind":"key","key":[1,2]})").value());
  ASSERT_TRUE(proof);
  EXPECT_EQ(std::get<ByKey>(*proof).key, (Bytes{1, 2}));
  EXPECT_EQ(to_text(*proof), R"({"kind":"key","key":[1,2]})");
  EXPECT_EQ(error_of<Proof>(R"({"key":[1]})"), "missing field `kind`");
  // Comparing the position with 0 checks how the message begins and leaves its end open. 256 is
  // one more than a byte can hold.
  EXPECT_EQ(error_of<Proof>(R"({"kind":"key","key":[256]})").find("invalid value"), 0u);
  EXPECT_EQ(error_of<Proof>(R"({"kind":"none"})").find("unknown variant"), 0u);
}

struct Derived : Inner {
  // Puts `id` ahead of the inherited `count`, both in lists and in written objects. The fields not
  // named here follow, so a list holds id, count, flag.
  static constexpr std::string_view field_order[] = {"id"};
  std::string id;
  std::optional<bool> flag;
};
BOOST_DESCRIBE_STRUCT(Derived, (Inner), (id, flag))

struct Reaching : Derived {
  // A list must go at least as far as this field, even though it is optional. So ["a",1] is too
  // short for Reaching, while ["a",1,null] will do without `more`.
  static constexpr std::string_view list_reaches = "flag";
  std::optional<bool> more;
};
BOOST_DESCRIBE_STRUCT(Reaching, (Derived), (more))

TEST(Record, CanBeReadFromAListOfItsValues) {
  struct Case {
    std::string_view list, object;
  };
  for (auto [list, object] : {Case{R"(["a",1])", R"({"id":"a","count":1})"},
                              Case{R"(["a",1,true])", R"({"id":"a","count":1,"flag":true})"},
                              Case{R"(["a",1,null])", R"({"id":"a","count":1})"}}) {
    auto read = from_json<Derived>(parse(list).value());
    ASSERT_TRUE(read) << list << read.error().text;
    EXPECT_EQ(to_text(*read), object);
  }
  EXPECT_EQ(error_of<Derived>("{}"), "missing field `id`");
  // The message counts the optional `flag` as well, although two elements are enough.
  EXPECT_EQ(error_of<Derived>(R"(["a"])"), "invalid length 1, expected struct Derived with 3 elements");
  EXPECT_EQ(error_of<Derived>(R"(["a",1,true,1])"), "invalid length 4, expected fewer elements in array");
  EXPECT_EQ(error_of<Strict>("[]"), "invalid length 0, expected struct Strict with 1 element");
  EXPECT_EQ(error_of<Reaching>(R"(["a",1])"), "invalid length 2, expected struct Reaching with 4 elements");
  EXPECT_TRUE(from_json<Reaching>(parse(R"(["a",1,null])").value()));

  // The tag comes first, followed by the values of the fields: [1,2] is the whole value of `key`,
  // not two fields.
  auto proof = from_json<Proof>(parse(R"(["key",[1,2]])").value());
  ASSERT_TRUE(proof);
  EXPECT_EQ(to_text(*proof), R"({"kind":"key","key":[1,2]})");
  // An enumerator may also be the only key of an object, provided that its value is null.
  EXPECT_EQ(from_json<Color>(parse(R"({"default":null})").value()), Color::default_);
  EXPECT_EQ(error_of<Color>(R"({"default":1})"), "invalid type: map, expected string or map");
  EXPECT_EQ(error_of<Color>(R"("blue")"), "unknown variant, expected `red` or `default`");
}

// The overload of has_numbers below lets this enum be read from the index of an enumerator as
// well. Color has no such overload and refuses numbers.
enum class Side { left, right };
BOOST_DESCRIBE_ENUM(Side, left, right)
constexpr bool has_numbers(Side) { return true; }

TEST(Record, ReadsTheNumbersOfSomeEnums) {
  EXPECT_EQ(from_json<Side>(1), Side::right);
  // Only an index that isn't negative is compared with the range; -1 already counts as a wrong
  // type.
  EXPECT_EQ(error_of<Side>("2"), "invalid value: integer, expected variant index 0 <= i < 2");
  EXPECT_EQ(error_of<Side>("-1"), "invalid type: integer, expected string or map");
  EXPECT_EQ(error_of<Color>("1"), "invalid type: integer, expected string or map");
}

/// Saving a vault entry must not change numbers that the user didn't edit.
TEST(Json, KeepsNumbersExactly) {
  // The fixed seed gives the same numbers in each run, so a failure can be repeated.
  std::mt19937_64 random(1);
  for (int i = 0; i < 5000; ++i) {
    // Random bits reach very large and very small numbers alike. Infinities and NaN are skipped,
    // as JSON can't express them.
    auto number = std::bit_cast<double>(random());
    if (!std::isfinite(number)) continue;
    char text[32];
    // Without a precision, to_chars writes the shortest text that still reads back as the same
    // double, so a parser that rounds wrongly in the last digit is caught.
    std::string_view shortest(text, std::to_chars(text, std::end(text), number).ptr);
    ASSERT_EQ(parse(shortest)->to_number<double>(), number) << shortest;
    ASSERT_EQ(parse(json::serialize(*parse(shortest)))->to_number<double>(), number) << shortest;
  }
  // A number too small for a double becomes 0, while one too large is an error, also deep inside a
  // value.
  EXPECT_EQ(parse("[1e-999,0.1]"), (json::array{0.0, 0.1}));
  for (auto text : {"1e999", "-1e999", R"({"a":[1e309]})"})
    EXPECT_EQ(parse(text).error().text, "invalid JSON: number out of range") << text;
  for (auto text : {"", "1 2", "[1", R"({"a" 1})", "nul"}) EXPECT_FALSE(parse(text)) << text;
}

TEST(Json, RejectsRepeatedKeysInFiles) {
  // parse() keeps the last of the repeated keys; parse_strict() refuses them at any depth shown
  // here.
  EXPECT_EQ(parse(R"({"a":1,"a":2})")->at("a"), 2);
  EXPECT_FALSE(parse_strict(R"({"a":1,"a":2})"));
  EXPECT_FALSE(parse_strict(R"([{"b":{"a":1,"a":2}}])"));
  EXPECT_FALSE(parse_strict("{} x"));
  // The same key in different objects is no repetition, whether they are nested or side by side.
  EXPECT_TRUE(parse_strict(R"({"a":{"a":1},"b":[{"a":1},{"a":1}]})"));
}

TEST(Json, SortsEveryObject) {
  // The number is 2^64 - 1, which neither a signed 64-bit integer nor a double can hold exactly.
  EXPECT_EQ(json::serialize(sorted(parse(R"({"b":[{"d":1,"c":2}],"a":18446744073709551615})").value())),
            R"({"a":18446744073709551615,"b":[{"c":2,"d":1}]})");
}

}  // namespace
}  // namespace vostel::record
