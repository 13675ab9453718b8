/*
 * Recognizes archives by their extensions and checks the names and formats that a page sends.
 * has_ending() compares extensions, both to find an archive's kind and to decide whether a new
 * archive's name still needs one. stem_of() builds on the kind that archive_kind() found for the
 * same path. Failures are reported as SftpError, which archive_error() turns into the page's text.
 */
#include "sessions/archives/archive_names.h"

#include "base/text.h"
#include "sessions/files/names.h"
#include "sessions/files/page_path.h"

namespace vostel::sessions {
namespace {

// These must be in lower case, because has_ending() lowers only the other side. No name can have
// two of these endings, so their order doesn't matter.
constexpr ArchiveKind kinds[] = {
    {"tar.gz", Packing::gzip}, {"tgz", Packing::gzip}, {"tar.bz2", Packing::bzip2}, {"tbz2", Packing::bzip2},
    {"tar.xz", Packing::xz},   {"txz", Packing::xz},   {"tar", Packing::none},      {"zip", Packing::zip},
};

bool has_ending(std::string_view name, std::string_view ending) {
  // For "a.tar.gz" and "tar.gz", the dot must be at 8 - 6 - 1 = 1. Comparing the sizes first keeps
  // that index from wrapping below zero.
  if (name.size() <= ending.size() || name[name.size() - ending.size() - 1] != '.') return false;
  return std::ranges::equal(name.substr(name.size() - ending.size()), ending, {}, ascii_lower);
}

}  // namespace

SftpResult<ArchiveKind> archive_kind(std::string_view path) {
  if (path.contains('\0')) return invalid_input("Archive path must not contain NUL bytes.");
  auto name = name_of(without_slashes(path));
  if (name.empty() || name == "." || name == "..")
    return invalid_input("Archive path must reference a file.");
  for (auto& kind : kinds)
    if (has_ending(name, kind.name)) return kind;
  return invalid_input("Unsupported archive type: " + std::string(name));
}

// `kind` must be what archive_kind() returned for this path, as the ending isn't checked again:
// "/x/b.tar.gz" keeps 8 - 6 - 1 = 1 character, "b".
std::string_view stem_of(std::string_view path, const ArchiveKind& kind) {
  auto name = name_of(without_slashes(path));
  return name.substr(0, name.size() - kind.name.size() - 1);
}

SftpResult<ArchiveFormat> archive_format(std::string_view text) {
  if (text == "zip") return ArchiveFormat::zip;
  if (text == "tar.gz") return ArchiveFormat::tar_gz;
  return invalid_input("Unsupported archive format: " + std::string(text));
}

SftpResult<void> validate_entry_name(std::string_view name, std::string_view what) {
  if (name.contains('\0')) return invalid_input(fmt::format("{} must not contain NUL bytes.", what));
  // Trimmed only for this check: a name with spaces around it passes and keeps them.
  if (trimmed(name).empty()) return invalid_input(fmt::format("{} must not be empty.", what));
  if (name == "." || name == ".." || name.contains('/'))
    return invalid_input(fmt::format("{} must be a single file or folder name.", what));
  return {};
}

SftpResult<std::string> validate_archive_name(ArchiveFormat format, std::string_view name) {
  TRY(validate_entry_name(name, "Archive name"));
  std::string_view ending = format == ArchiveFormat::zip ? "zip" : "tar.gz";
  // Only the format's own ending counts, in any case: "A.ZIP" stays as it is, but "a.tgz" becomes
  // "a.tgz.tar.gz".
  return has_ending(name, ending) ? std::string(name) : fmt::format("{}.{}", name, ending);
}

SftpResult<void> validate_sources(const std::vector<std::string>& names) {
  if (names.empty()) return invalid_input("Select at least one item to archive.");
  for (auto& name : names) TRY(validate_entry_name(name, "Archive source"));
  return {};
}

Error archive_error(const SftpError& error) {
  using enum SftpError::Kind;
  auto message = to_page(error.message);
  switch (error.kind) {
    case io:
      return {"Filesystem error: " + message, {}};
    case invalid_input:
      return {"Invalid input: " + message, {}};
    case not_found:
      return {message + " not found.", {}};
    case internal:
      return {"An internal error occurred: " + message, {}};
    case ssh:
      break;
  }
  return {message, {}};
}

}  // namespace vostel::sessions
