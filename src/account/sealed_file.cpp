#include "account/sealed_file.h"

#include "base/log.h"
#include "crypto/hash.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::sealed_file"};

constexpr size_t largest_file = 64 << 20;

}  // namespace

Result<std::optional<json::value>> SealedFile::read() {
  auto file = read_file(path_, largest_file);
  if (!file) {
    using enum FileError::Kind;
    auto kind = file.error().kind;
    seen_ = kind == absent ? Seen::readable : kind == too_large ? Seen::broken : Seen::unreadable;
    if (kind == absent) return std::nullopt;
    return std::unexpected(Error(file.error()));
  }
  seen_ = Seen::broken;
  auto contents = TRY(document_.open(*file));
  seen_ = Seen::readable;
  return contents;
}

Result<json::value> SealedFile::open(const fs::path& path) const {
  return document_.open(TRY(read_file(path, largest_file)));
}

Result<void> SealedFile::write(const json::value& contents) {
  if (!path_.has_parent_path()) return fail("store has no directory");
  TRY(make_private_folder(path_.parent_path()));
  if (seen_ == Seen::nothing) (void)read();
  if (seen_ == Seen::unreadable) return fail("The file that it replaces could not be read");
  if (seen_ == Seen::broken) {
    auto aside = set_aside(path_);
    if (aside)
      log.warn("[SealedFile] {} could not be read and stays as {}", path_.filename().string(),
               aside->filename().string());
    else if (aside.error().kind != FileError::Kind::absent)
      return std::unexpected(Error(aside.error()));
  }
  TRY(write_file(path_, document_.seal(contents)));
  seen_ = Seen::readable;
  return {};
}

fs::path account_file(const fs::path& folder, std::string_view user_id, std::string_view ending) {
  return folder / (crypto::sha256_hex(as_bytes(user_id)) + std::string(ending));
}

Result<void> remove_account_files(const fs::path& data_folder, std::string_view user_id) {
  auto sealed = account_file({}, user_id, ".").native(), plain = std::string(user_id) + ".json";
  Result<void> result;
  for (auto& folder : paths_in(data_folder)) {
    if (!fs::is_directory(fs::symlink_status(folder))) continue;
    for (auto& path : paths_in(folder)) {
      auto name = path.filename().native();
      if (!name.starts_with(sealed) && !name.starts_with(plain)) continue;
      std::error_code error;
      fs::remove(path, error);
      if (error) result = fail("Some files of the account could not be deleted: " + error.message());
    }
  }
  return result;
}

}  // namespace vostel::account
