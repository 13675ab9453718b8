#pragma once

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

/// What compresses an archive's members, or the archive as a whole.
enum class Packing { none, gzip, bzip2, xz, zip };

/// A kind of archive, recognized by its file extension.
struct ArchiveKind {
  std::string_view name;  ///< the extension without its dot: "tar.gz"
  Packing packing;        ///< a tar unless it is zip
};
SftpResult<ArchiveKind> archive_kind(std::string_view path);

/// Returns an archive's name without its extension, which is usually also the name of the only folder in it.
std::string_view stem_of(std::string_view path, const ArchiveKind& kind);

/// The formats in which archives can be created.
enum class ArchiveFormat { zip, tar_gz };
constexpr std::array<std::string_view, 2> texts_of(ArchiveFormat) { return {"zip", "tar.gz"}; }
SftpResult<ArchiveFormat> archive_format(std::string_view text);

/// Fails unless `name` can name a single entry of a folder. The error begins with `what`.
SftpResult<void> validate_entry_name(std::string_view name, std::string_view what);

/// Returns the name of a new archive, with its format's extension.
SftpResult<std::string> validate_archive_name(ArchiveFormat format, std::string_view name);

/// Fails when the list is empty, or when one of the names is a path.
SftpResult<void> validate_sources(const std::vector<std::string>& names);

/// The error that an archive command returns to a page.
Error archive_error(const SftpError& error);

}  // namespace vostel::sessions
