#pragma once

#include <gtest/gtest.h>

#include "base/file.h"
#include "rt/threads.h"
#include "support/sshd.h"
#include "support/temp_folder.h"
#include "wire/keys/key_error.h"

namespace vostel::wire {

using test::run_program;
using test::TempFolder;

inline std::string load(const fs::path& path) { return std::string(as_text(read_file(path).value())); }

/// Writes a file and returns its path as a string, as the tools need it.
inline std::string save(const fs::path& path, std::string_view text) {
  write_file(path, as_bytes(text)).value();
  return path;
}

inline std::string without_line_end(std::string text) {
  while (text.ends_with('\n')) text.pop_back();
  return text;
}

/// Returns a Result's value, or throws, so that the error's text is in the test's output.
template <class T>
T must(Result<T, KeyError> result) {
  if (!result) throw std::runtime_error("unexpected error: " + result.error().text);
  return std::move(*result);
}

}  // namespace vostel::wire
