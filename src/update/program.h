#pragma once

#include <string>

#include "base/file.h"

namespace vostel::update {

/// Who makes the releases that this program takes.
struct Publisher {
  std::string api;            ///< "https://…" of the release service, without a slash at its end
  std::string updater_key;    ///< signs programs: minisign's public key file in base64
  std::string manifest_keys;  ///< sign what a release consists of: "id:base64,…"
};

/// This program, as one release among others.
struct Program {
  std::string version;
  fs::path file;         ///< what was started; see running_file()
  fs::path data_folder;  ///< of its user
  Publisher publisher;
};

/// The file of this process. To be asked at the start: once a new release lies in its place, the system knows
/// only what has been there.
fs::path running_file();

/// Whether the program may be updated at all: somebody signs its releases, and it can replace its own file.
/// The error is a sentence for the user.
Result<void> require_updates(const Program& program);

/// Puts a release in the program's place; the running one isn't disturbed. Who owned the file and might run
/// it stays. Refuses one that needs a library which this computer lacks. Blocks.
Result<void> install(const Program& program, ByteView release);

}  // namespace vostel::update
