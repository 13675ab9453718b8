#pragma once

#include <string>

#include "base/file.h"

namespace vostel::update {

/// The publisher of the releases that this program installs.
struct Publisher {
  std::string api;            ///< "https://…" of the release service, without a slash at its end
  std::string updater_key;    ///< verifies programs: minisign's public key file in base64
  std::string manifest_keys;  ///< verify manifests: "id:base64,…"
};

/// The running release.
struct Program {
  std::string version;
  fs::path file;         ///< the file that was started; see running_file()
  fs::path data_folder;  ///< the user's
  Publisher publisher;
};

/// The program file of this process. Call it at the start: after an update has replaced the file, the system
/// reports it as deleted.
fs::path running_file();

/// Fails if the program can't be updated at all: if it has no keys to verify updates, or can't replace its
/// own file. The error is a sentence for the user.
Result<void> require_updates(const Program& program);

/// Replaces the program file with a release; the running process isn't affected. Keeps the file's owner and
/// permissions. Fails if this computer can't load the release, for example because a library is missing.
/// Blocks.
Result<void> install(const Program& program, ByteView release);

}  // namespace vostel::update
