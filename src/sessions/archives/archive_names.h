#pragma once

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

/// What compresses an archive's members, or the archive as a whole.
enum class Packing { none, gzip, bzip2, xz, zip };

/// What an archive is, by the ending of its name.
struct ArchiveKind {
  std::string_view name;  ///< the ending without its dot: "tar.gz"
  Packing packing;        ///< a tar unless it is zip
};
SftpResult<ArchiveKind> archive_kind(std::string_view path);

/// The two formats that archives are made in.
enum class ArchiveFormat { zip, tar_gz };
SftpResult<ArchiveFormat> archive_format(std::string_view text);

/// Refuses what isn't the name of one entry of a folder. `what` begins the sentence.
SftpResult<void> validate_entry_name(std::string_view name, std::string_view what);

/// The name of a new archive, with its format's ending.
SftpResult<std::string> validate_archive_name(ArchiveFormat format, std::string_view name);

/// Refuses an order to pack nothing, or what isn't in the folder.
SftpResult<void> validate_sources(const std::vector<std::string>& names);

/// What a command on archives tells a page.
Error archive_error(const SftpError& error);

}  // namespace vostel::sessions
