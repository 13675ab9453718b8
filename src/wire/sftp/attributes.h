#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>

namespace vostel::wire::sftp {

/// A file's attributes, as a server reports them or is asked to change them. Only members that are set are
/// sent.
struct Attributes {
  struct Owner {
    uint32_t uid, gid;
    bool operator==(const Owner&) const = default;
  };
  /// Seconds since 1970.
  struct Times {
    uint32_t accessed, modified;
    bool operator==(const Times&) const = default;
  };

  std::optional<uint64_t> size;
  std::optional<Owner> owner;
  std::optional<uint32_t> permissions;  ///< with the bits for the type, as in `st_mode`
  std::optional<Times> times;

  bool is_directory() const { return has_type(0040000); }
  bool is_regular() const { return has_type(0100000); }
  bool is_symlink() const { return has_type(0120000); }
  bool operator==(const Attributes&) const = default;

 private:
  bool has_type(uint32_t type) const { return permissions && (*permissions & 0170000) == type; }
};

/// One name in a directory, as the server sent it: any bytes but "/" and NUL.
struct Entry {
  std::string name;
  Attributes attributes;
  std::optional<std::string> owner = {};  ///< by name, if the server sends it
};

/// The space on a file system, as statvfs(3) reports it.
struct FileSystem {
  uint64_t block_size, fragment_size;
  uint64_t blocks, free_blocks, available_blocks;  ///< in fragments
  uint64_t files, free_files, available_files;
  uint64_t id, flags, longest_name;
};

}  // namespace vostel::wire::sftp
