// The built-in editor's files, on this computer and on hosts.
#include <sys/stat.h>

#include "file_test.h"
#include "sessions/files/text_file.h"

namespace vostel::sessions {
namespace {

// Checks how text files are read and saved for the editor, once on this computer and once over
// SFTP, as the parameter chooses. read() and save() return the message of a failure in place of
// the text or of the empty string, so a test can compare either with one expectation. Both take
// names relative to there(), where the tests also look at the files directly.
class TextTest : public FileTest, public testing::WithParamInterface<bool> {
 protected:
  std::shared_ptr<Files> files = GetParam() ? remote : std::make_shared<LocalFiles>();

  std::string read(std::string_view name) {
    auto text = with_files(read_text_file(files, there(name)));
    return text ? *text : text.error().text();
  }
  std::string save(std::string_view name, std::string text) {
    auto saved = with_files(write_text_file(files, there(name), std::move(text)));
    return saved ? "" : saved.error().text();
  }
};
INSTANTIATE_TEST_SUITE_P(, TextTest, testing::Bool());

TEST_P(TextTest, ReadsOnlyTextOfLimitedSize) {
  constexpr size_t MiB = 1024 * 1024;
  std::string long_text(5 * MiB, 'x'), late_zero(9000, 'x');
  // A zero byte at index 8192, behind the first 8 KiB, doesn't make a file binary. One at the
  // beginning does.
  late_zero[8192] = 0;
  struct Case {
    std::string content, expected;
  } cases[] = {
      {"", ""},
      {"\xef\xbb\xbf"
       "caf\xc3\xa9\r\n",
       "\xef\xbb\xbf"
       "caf\xc3\xa9\r\n"},
      {late_zero, late_zero},
      {long_text, long_text},
      {long_text + "x", "Invalid input: File exceeds the 5 MB size limit for the built-in editor."},
      {std::string("a\0b", 3), "Invalid input: File appears to be binary and cannot be edited as text."},
      {std::string(1, 0) + long_text,
       "Invalid input: File appears to be binary and cannot be edited as text."},
      {"caf\xe9", "Invalid input: File is not valid UTF-8 text."},
  };
  // Exactly 5 MiB can be read and one byte more can't. A long file that begins with a zero byte is
  // reported as binary, not as too large.
  for (auto& [content, expected] : cases) {
    write_text(there("file"), content);
    EXPECT_TRUE(read("file") == expected);
  }
  // Opening a pipe without a writer could block, so it has to be refused by its type.
  mkfifo(there("pipe").c_str(), 0600);
  EXPECT_EQ(read("pipe"), "Invalid input: Not a regular file");
}

TEST_P(TextTest, KeepsLinksAndPermissionsWhenSaving) {
  write_text(there("file"), "old");
  chmod(there("file").c_str(), 0640);
  fs::create_directory(there("folder"));
  // The target is relative to the link's own folder, not to the one that the test works in.
  fs::create_symlink("../file", there("folder/link"));
  EXPECT_EQ(save("folder/link", "through a link"), "");
  EXPECT_TRUE(fs::is_symlink(there("folder/link")));
  EXPECT_EQ(read_text(there("file")), "through a link");
  EXPECT_EQ(uint32_t(fs::status(there("file")).permissions()), 0640);

  EXPECT_EQ(save("new", "new"), "");
  EXPECT_EQ(read_text(there("new")), "new");
  EXPECT_EQ(save("folder", "x"), "Invalid input: Not a regular file: " + there("folder"));
  EXPECT_THAT(save("no such folder/file", "x"),
              testing::StartsWith("IO error: Failed to create temp file: "));
  // Neither the successful nor the failed saves leave a temporary file.
  EXPECT_THAT(names_in(there()), ElementsAre("file", "folder", "new"));
}

/// Like a server whose REALPATH only tidies a path.
struct Tidying : LocalFiles {
  Task<FileResult<std::string>> real_path(std::string path) override { co_return path; }
};

TEST_F(FileTest, SavesThroughLinksThatTheServerDoesNotResolve) {
  auto files = std::make_shared<Tidying>();
  auto save = [&](std::string_view name) {
    return with_files(write_text_file(files, there(name), std::string(name))).has_value();
  };
  write_text(there("file"), "old");
  fs::create_directory(there("folder"));
  fs::create_symlink("../link", there("folder/chain"));
  fs::create_symlink(there("file"), there("link"));
  // This link points to itself. Following it must end with an error and leave the link as it is.
  fs::create_symlink("loop", there("loop"));
  EXPECT_TRUE(save("folder/chain"));
  EXPECT_EQ(read_text(there("file")), "folder/chain");
  EXPECT_TRUE(fs::is_symlink(there("folder/chain")) && fs::is_symlink(there("link")));
  EXPECT_FALSE(save("loop"));
  EXPECT_TRUE(fs::is_symlink(there("loop")));
}

/// A web server, for example, must never see a part of it.
TEST_P(TextTest, ReplacesAFileAsAWhole) {
  write_text(there("page"), "the old text");
  // The stream keeps the file that had this name before. It still has the old text afterwards, so
  // saving puts a new file in its place rather than emptying the old one.
  std::ifstream opened(there("page"));
  EXPECT_EQ(save("page", "new"), "");
  EXPECT_EQ(read_text(there("page")), "new");
  EXPECT_EQ(std::string(std::istreambuf_iterator(opened), {}), "the old text");
}

}  // namespace
}  // namespace vostel::sessions
