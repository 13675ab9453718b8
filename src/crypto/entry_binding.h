#pragma once

#include <optional>
#include <string>

#include "crypto/error.h"

/// The associated-data text of an entry's payload names the record that the payload belongs to, as in
/// "team_id:t1|entry_id:e1|type:identity|version:1". The cipher ensures that the text is unchanged. The
/// checks here ensure that it names the record in which it arrived.
namespace vostel::crypto {

/// Why a payload doesn't belong to its record. The checks have already logged it with the record's id.
struct NotBound {
  std::string reason;
};

/// Whether an id can be used in such a text without breaking its syntax.
bool is_plain_id(std::string_view id);

/// Returns "ssh-key", "identity" and "settings" unchanged, and "unknown" for everything else.
std::string_view entry_type(std::string_view type);

/// Rejects ids that would break the text's syntax: an entry encrypted with such a text could never be
/// decrypted.
Result<std::string, CryptoError> personal_binding(std::string_view user_id, std::string_view entry_id,
                                                  std::string_view type);
Result<std::string, CryptoError> personal_host_binding(std::string_view host_id);
Result<std::string, CryptoError> team_binding(std::string_view team_id, std::string_view entry_id,
                                              std::string_view type);

/// Adds the personal workspace to a text that doesn't name one yet. An empty id changes nothing.
Result<std::string> bind_personal_workspace(std::string text, std::string_view workspace_id);

/// The personal workspace that a text names, if any.
Result<std::optional<std::string>, NotBound> personal_workspace_of(std::string_view text);

/// A personal record must name its workspace, and the text must name the same one. A text without a workspace
/// counts as naming `fallback`, the owner's user id.
Result<void, NotBound> check_personal_workspace(std::string_view text, std::string_view record_id,
                                                const std::optional<std::string>& workspace_id,
                                                std::string_view fallback);

/// Checks that the text names this record, and this team if one is given. Accepts a text that names no entry.
Result<void, NotBound> check_binding(std::string_view text, std::string_view record_id,
                                     std::optional<std::string_view> team_id = {});

/// The same for hosts, folders and shared entries, where a text without fields must be the record's id.
Result<void, NotBound> check_record_binding(std::string_view text, std::string_view record_id);

/// Checks that the text of a personal entry names this owner. Accepts a text that names no owner.
Result<void, NotBound> check_owner(std::string_view text, std::string_view owner_id);

/// Checks that the text of a team's entry names its record, its team and, if one is given, its type.
Result<void, NotBound> check_team_binding(std::string_view text, std::string_view record_id,
                                          std::string_view team_id, std::optional<std::string_view> type);

/// The type that the text names, as returned by `entry_type`.
std::string_view bound_type(std::string_view text);

}  // namespace vostel::crypto
