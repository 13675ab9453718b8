#pragma once

#include "sessions/archives/archive_entry.h"
#include "sessions/archives/archive_names.h"
#include "sessions/files/file_session.h"

namespace vostel::sessions {

/// What a host can do with archives. Pages offer nothing else.
struct ArchiveCapabilities {
  bool tar = false, gzip = false, bzip2 = false, xz = false, zip = false, unzip = false, python3 = false,
       python = false;
  bool canCreateZip = false, canExtractZip = false, canCreateTarGz = false, canExtractTar = false,
       canExtractTarGz = false, canExtractTarBz2 = false, canExtractTarXz = false;
};
BOOST_DESCRIBE_STRUCT(ArchiveCapabilities, (),
                      (tar, gzip, bzip2, xz, zip, unzip, python3, python, canCreateZip, canExtractZip,
                       canCreateTarGz, canExtractTar, canExtractTarGz, canExtractTarBz2, canExtractTarXz))

struct ArchiveProbe {
  ArchiveCapabilities can;
  bool proc = false;            ///< whether it has Linux's /proc, which root's shell scripts need
  std::optional<uint32_t> uid;  ///< of the account that is signed in
};
/// Parses the output of probe.sh.
ArchiveProbe parse_archive_probe(std::string_view output, bool as_root);
Task<SftpResult<ArchiveProbe>> probe_archive_capabilities(std::shared_ptr<FileSession> session);

/// Why an archive operation failed: a command's error, or a sentence that says what the host lacks.
struct ArchiveError {
  std::string text;
  ArchiveError(std::string text) : text(std::move(text)) {}
  ArchiveError(const SftpError& error) : text(archive_error(error).text) {}
  operator Error() const { return {text, {}}; }
};
template <class T>
using ArchiveResult = std::expected<T, ArchiveError>;

/// Packs entries of a folder on the host into a new archive there.
Task<ArchiveResult<void>> create_remote_archive(std::shared_ptr<FileSession> session, std::string folder,
                                                std::vector<std::string> names, std::string archive_name,
                                                std::string format);

Task<ArchiveResult<std::vector<ArchiveEntry>>> list_remote_archive(std::shared_ptr<FileSession> session,
                                                                   std::string path);

/// Extracts an archive on the host into a new folder there.
Task<ArchiveResult<void>> extract_remote_archive(std::shared_ptr<FileSession> session, std::string path,
                                                 std::string destination);

}  // namespace vostel::sessions
