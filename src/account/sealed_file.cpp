#include "account/sealed_file.h"

#include <fmt/format.h>

#include "base/log.h"
#include "crypto/hash.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::sealed_file"};

constexpr size_t largest_file = 64 << 20;

fs::path path_in(const fs::path& folder, std::string_view user_id, std::string_view ending) {
  return folder / (crypto::sha256_hex(as_bytes(user_id)) + std::string(ending));
}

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

SealedFile known_hosts_file(const fs::path& folder, std::string_view user_id,
                            const crypto::DeviceKeys& keys) {
  return {path_in(folder, user_id, ".bin"), crypto::known_hosts_document, keys.known_hosts,
          fmt::format(crypto::label::known_hosts_file, user_id)};
}

SealedFile agent_access_file(const fs::path& folder, AgentFile file, std::string_view user_id,
                             const crypto::DeviceKeys& keys) {
  struct Names {
    std::string_view kind, ending;
  };
  constexpr Names names[] = {{"access", ".bin"}, {"activity", ".activity.bin"}, {"grants", ".grants.bin"}};
  auto [kind, ending] = names[static_cast<size_t>(file)];
  return {path_in(folder, user_id, ending), crypto::agent_access_document, keys.agent_access,
          fmt::format(crypto::label::agent_access_file, kind, user_id)};
}

SealedFile session_log_folder_file(const fs::path& folder, std::string_view user_id,
                                   const crypto::DeviceKeys& keys) {
  return {path_in(folder / "session-log-folder", user_id, ".bin"), crypto::session_log_folder_document,
          keys.session_log_folder, fmt::format(crypto::label::session_log_folder_file, user_id)};
}

Result<void> remove_account_files(const fs::path& data_folder, std::string_view user_id) {
  auto sealed = path_in({}, user_id, ".").native(), plain = std::string(user_id) + ".json";
  Result<void> result;
  for (auto& [folder, beginning] :
       std::initializer_list<std::pair<const char*, const std::string&>>{{"known-hosts", sealed},
                                                                         {"agent-access", sealed},
                                                                         {"session-log-folder", sealed},
                                                                         {"backups", plain}}) {
    for (auto& path : paths_in(data_folder / folder)) {
      if (!path.filename().native().starts_with(beginning)) continue;
      std::error_code error;
      fs::remove(path, error);
      if (error) result = fail("Some files of the account could not be deleted: " + error.message());
    }
  }
  return result;
}

}  // namespace vostel::account
