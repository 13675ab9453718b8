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

/// Gives the path, as the tools want it.
inline std::string save(const fs::path& path, std::string_view text) {
  write_file(path, as_bytes(text)).value();
  return path;
}

inline std::string without_line_end(std::string text) {
  while (text.ends_with('\n')) text.pop_back();
  return text;
}

/// The value of a Result; the error's text goes into the test's output when there is none.
template <class T>
T must(Result<T, KeyError> result) {
  if (!result) throw std::runtime_error("unexpected error: " + result.error().text);
  return std::move(*result);
}

}  // namespace vostel::wire
