#pragma once

#include <optional>
#include <string>

#include "crypto/error.h"

/// The associated-data text of an entry's payload names the record that the payload belongs to, as in
/// "team_id:t1|entry_id:e1|type:identity|version:1". The cipher proves that the text is the one that was
/// sealed; the checks here prove that it speaks of the record that it arrived in.
namespace vostel::crypto {

/// Why a payload doesn't belong to its record. For the log; each refusal has been logged with the record's
/// id.
struct NotBound {
  std::string reason;
};

/// Whether an id can stand in such a text, and be found again in it.
bool is_plain_id(std::string_view id);

/// "ssh-key", "identity" and "settings" are themselves; everything else is "unknown".
std::string_view entry_type(std::string_view type);

/// Ids that would break the text apart are refused: what is sealed under them would never open again.
Result<std::string, CryptoError> personal_binding(std::string_view user_id, std::string_view entry_id,
                                                  std::string_view type);
Result<std::string, CryptoError> personal_host_binding(std::string_view host_id);
Result<std::string, CryptoError> team_binding(std::string_view team_id, std::string_view entry_id,
                                              std::string_view type);

/// Adds the personal workspace to a text that names none yet. An empty id changes nothing.
Result<std::string> bind_personal_workspace(std::string text, std::string_view workspace_id);

/// The workspace that a text names, if it does.
Result<std::optional<std::string>, NotBound> personal_workspace_of(std::string_view text);

/// A personal record must name its workspace, and the text must agree; a text that names none speaks of
/// `fallback`, the owner's user id.
Result<void, NotBound> check_personal_workspace(std::string_view text, std::string_view record_id,
                                                const std::optional<std::string>& workspace_id,
                                                std::string_view fallback);

/// Whether the text speaks of this record, and of this team when one is given. A text that names no entry
/// passes.
Result<void, NotBound> check_binding(std::string_view text, std::string_view record_id,
                                     std::optional<std::string_view> team_id = {});

/// The same for hosts, folders and shared entries: a bare text must be the record's id.
Result<void, NotBound> check_record_binding(std::string_view text, std::string_view record_id);

/// Whether the text of a personal entry speaks of this owner. One that names none passes.
Result<void, NotBound> check_owner(std::string_view text, std::string_view owner_id);

/// A team's entry must name its record, its team and, when one is given, its type.
Result<void, NotBound> check_team_binding(std::string_view text, std::string_view record_id,
                                          std::string_view team_id, std::optional<std::string_view> type);

/// The type that the text names, as `entry_type` gives it.
std::string_view bound_type(std::string_view text);

}  // namespace vostel::crypto
