#include "desk/gtk/outbox.h"

#include <gtest/gtest.h>

#include "desk/desk.h"

namespace vostel::desk {
namespace {

Outbox::Script script(std::string text) { return std::make_shared<const std::string>(std::move(text)); }

/// Everything that a page gets when it reads again.
std::string rest(Outbox& outbox) {
  std::string text;
  while (auto piece = outbox.next()) {
    text += *piece;
    outbox.taken();
  }
  return text;
}

TEST(Outbox, JoinsScriptsThatArriveFasterThanThePageRunsThem) {
  Outbox outbox;
  for (int i = 0; i < 4; i++) {
    outbox.push({script("a;")});
    EXPECT_EQ(*outbox.next(), "a;");
  }
  for (auto text : {"b;", "c;"}) outbox.push({script(text)});
  EXPECT_FALSE(outbox.next());
  outbox.taken();
  EXPECT_EQ(*outbox.next(), "b;c;");
}

TEST(Outbox, DropsOnlyOutputWhenThePageDoesntRead) {
  Outbox outbox;
  auto note = script("missing;"), other_note = script("other missing;");
  outbox.push({script("answer;")});
  outbox.push({script("other;"), other_note});
  auto output = script(std::string(1 << 20, 'x'));
  for (int i = 0; i < 200; i++) outbox.push({output, note});
  outbox.push({script("event;")});
  EXPECT_LE(outbox.bytes(), 17u << 20);
  auto left = rest(outbox);
  EXPECT_TRUE(left.starts_with("answer;other;missing;")) << left.substr(0, 100);
  EXPECT_TRUE(left.ends_with("event;"));
  EXPECT_EQ(left.find("missing;", 30), left.npos) << "told once";

  outbox.push({script("output;"), note});
  EXPECT_EQ(rest(outbox), "output;");
}

TEST(Colour, IsReadFromEachNotation) {
  for (auto text : {R"("#112233")", R"("#123")", "[17,34,51]", R"({"red":17,"green":34,"blue":51})"}) {
    auto colour = Colour::from_json(json::parse(text));
    ASSERT_TRUE(colour) << text;
    EXPECT_EQ(std::tuple(colour->red, colour->green, colour->blue, colour->alpha),
              std::tuple(17, 34, 51, 255));
  }
  for (auto text : {R"("112233")", R"("#12")", "[1,2]", "[1,2,300]", "7"})
    EXPECT_FALSE(Colour::from_json(json::parse(text))) << text;
}

}  // namespace
}  // namespace vostel::desk
