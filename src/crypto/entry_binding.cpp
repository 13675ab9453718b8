/*
 * Builds the texts that tie an encrypted entry to its owner and record, and checks such texts
 * against the record they came with. The builders refuse ids that would break the syntax and then
 * write the fields in a fixed order. The checks split a text with BindingText and compare its
 * fields with the caller's values. check_binding is the common core and accepts a text that names
 * no entry, so check_record_binding and check_team_binding add stricter rules around it.
 */
#include "crypto/entry_binding.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/log.h"
#include "base/text.h"

namespace vostel::crypto {
namespace {

constexpr Log workspace_log{"vostel_lib::crypto::workspace_binding"};
constexpr Log binding_log{"vostel_lib::vault::binding"};

constexpr std::string_view workspace_field = "personal_workspace_id";

/// Splits the text into its fields: "name:value", separated by "|". A part without a colon has neither name
/// nor value.
class BindingText {
 public:
  // The fields are views into the text, which must outlive this object. The loop also runs when
  // begin equals the size, so an empty text still gives one empty field and entry() can rely on
  // front().
  explicit BindingText(std::string_view text) {
    for (size_t begin = 0; begin <= text.size();) {
      size_t end = std::min(text.find('|', begin), text.size());
      auto piece = text.substr(begin, end - begin);
      size_t colon = piece.find(':');
      // Only the first colon splits, so "entry_id:a:b" has the value "a:b".
      fields_.push_back(colon == piece.npos ? Field{}
                                            : Field{piece.substr(0, colon), piece.substr(colon + 1)});
      begin = end + 1;
    }
  }

  // Sees only the first field of that name. Where a second one could contradict it, callers must
  // ask repeats() too.
  std::optional<std::string_view> first(std::string_view name) const {
    auto found = std::ranges::find(fields_, name, &Field::name);
    if (found == fields_.end()) return {};
    return found->value;
  }
  bool repeats(std::string_view name) const { return std::ranges::count(fields_, name, &Field::name) > 1; }

  /// The id of the entry that the text names. The texts of hosts begin with the host's id in place of a
  /// field's name.
  std::optional<std::string_view> entry() const {
    if (auto id = first("entry_id")) return id;
    // For "h1:ssh-host" the first field has the name "h1" and the value "ssh-host", so the id is
    // "h1".
    if (fields_.front().value == "ssh-host") return fields_.front().name;
    return {};
  }

 private:
  struct Field {
    std::string_view name, value;
  };
  std::vector<Field> fields_;
};

std::unexpected<NotBound> not_bound(std::string reason) {
  return std::unexpected(NotBound{std::move(reason)});
}
std::unexpected<NotBound> not_this_entry() { return not_bound("Entry metadata is not bound to this entry"); }

// Also true for an empty text, which is why is_plain_id tests for that separately.
bool is_bare(std::string_view text) { return text.find_first_of("|:") == text.npos; }

// An id such as "a|entry_id:b" would otherwise add a field of its own to the text.
Result<void, CryptoError> require_plain(std::string_view id, std::string_view what) {
  if (id.contains('|'))
    return refuse(Kind::encryption_failed, fmt::format("A personal entry needs a plain {}", what));
  return {};
}

bool is_workspace_id(std::string_view id) { return !id.empty() && id.size() <= 128 && is_url_safe(id); }

}  // namespace

bool is_plain_id(std::string_view id) { return !id.empty() && is_bare(id); }

// Returns a view of a literal, not of the argument, so the result stays valid after the argument
// is gone.
std::string_view entry_type(std::string_view type) {
  for (std::string_view known : {"ssh-key", "identity", "settings"})
    if (type == known) return known;
  return "unknown";
}

Result<std::string, CryptoError> personal_binding(std::string_view user_id, std::string_view entry_id,
                                                  std::string_view type) {
  TRY(require_plain(user_id, "account id"));
  TRY(require_plain(entry_id, "entry id"));
  // Because entry_type maps the type to a fixed word, it needs no check for separators: "x|y" is
  // written as "unknown".
  return fmt::format("user_id:{}|entry_id:{}|type:{}|version:1", user_id, entry_id, entry_type(type));
}

Result<std::string, CryptoError> personal_host_binding(std::string_view host_id) {
  TRY(require_plain(host_id, "host id"));
  return fmt::format("{}:ssh-host", host_id);
}

Result<std::string, CryptoError> team_binding(std::string_view team_id, std::string_view entry_id,
                                              std::string_view type) {
  // Stricter than for personal entries: an empty id or one with a colon is refused as well.
  for (auto [id, what] : {std::pair{team_id, "team id"}, {entry_id, "entry id"}})
    if (!is_plain_id(id))
      return refuse(Kind::encryption_failed, fmt::format("A team entry needs a plain {}", what));
  return fmt::format("team_id:{}|entry_id:{}|type:{}|version:1", team_id, entry_id, entry_type(type));
}

Result<std::string> bind_personal_workspace(std::string text, std::string_view workspace_id) {
  if (workspace_id.empty()) return text;
  if (!is_workspace_id(workspace_id)) return fail("Invalid personal workspace id");
  auto bound = personal_workspace_of(text);
  if (!bound) return fail("Crypto error: " + bound.error().reason);
  // A second workspace field would make personal_workspace_of reject the text as ambiguous from
  // then on.
  if (*bound) return fail("Entry is already bound to a personal workspace");
  // The field goes at the end: "user_id:u1|entry_id:e1|type:identity|version:1" and "w1" give the
  // same text followed by "|personal_workspace_id:w1".
  return fmt::format("{}|{}:{}", text, workspace_field, workspace_id);
}

Result<std::optional<std::string>, NotBound> personal_workspace_of(std::string_view text) {
  BindingText fields(text);
  auto id = fields.first(workspace_field);
  if (!id) return std::nullopt;
  // A field that is present but empty is an error, unlike a missing field, which yields nullopt
  // above.
  if (id->empty() || fields.repeats(workspace_field))
    return not_bound("Entry names its personal workspace ambiguously");
  return std::string(*id);
}

Result<void, NotBound> check_personal_workspace(std::string_view text, std::string_view record_id,
                                                const std::optional<std::string>& workspace_id,
                                                std::string_view fallback) {
  auto named = TRY(personal_workspace_of(text));
  if (!workspace_id || workspace_id->empty()) {
    workspace_log.warn("[VaultBinding] Personal entry {} names no personal workspace - refusing", record_id);
    return not_bound("Entry names no personal workspace");
  }
  // If the text names no workspace and the fallback is "u1", a record naming "u1" passes and one
  // naming "w2" is refused.
  if (*workspace_id != (named ? std::string_view(*named) : fallback)) {
    workspace_log.warn(
        "[VaultBinding] Entry {} is sealed for another personal workspace than its record names - refusing",
        record_id);
    return not_bound("Entry is not bound to this personal workspace");
  }
  return {};
}

Result<void, NotBound> check_binding(std::string_view text, std::string_view record_id,
                                     std::optional<std::string_view> team_id) {
  BindingText fields(text);
  // This must come before the comparisons, which look at the first field only:
  // "entry_id:e1|entry_id:e2" would otherwise pass for record e1.
  if (fields.repeats("entry_id") || fields.repeats("team_id")) {
    binding_log.warn("[VaultManager] verify_aad_binding: AAD for entry {} repeats a binding field - refusing",
                     record_id);
    return not_this_entry();
  }
  auto entry = fields.entry();
  // A text without an entry is only logged here, and the team check below still applies. A text
  // equal to the record's id passes without a log line.
  if (!entry && text != record_id) {
    binding_log.debug(
        "[VaultManager] verify_aad_binding: AAD for entry {} names no entry - binding not checkable",
        record_id);
  } else if (entry && *entry != record_id) {
    binding_log.warn(
        "[VaultManager] verify_aad_binding: AAD names a different entry than the record it arrived in "
        "(record id {}) - refusing",
        record_id);
    return not_this_entry();
  }
  auto team = fields.first("team_id");
  // Compares only when both the caller and the text name a team. check_team_binding is the one
  // that insists on the field.
  if (team_id && team && *team != *team_id) {
    binding_log.warn(
        "[VaultManager] verify_aad_binding: AAD for entry {} names a different team than the one "
        "requested - refusing",
        record_id);
    return not_bound("Entry metadata is not bound to this team");
  }
  return {};
}

Result<void, NotBound> check_record_binding(std::string_view text, std::string_view record_id) {
  // For record "r1" the text "r1" passes and "r2" is refused. A text with any separator is left to
  // check_binding.
  if (is_bare(text) && text != record_id) {
    binding_log.warn(
        "[VaultManager] verify_record_aad_binding: bare AAD is not the id of record {} - refusing",
        record_id);
    return not_this_entry();
  }
  return check_binding(text, record_id);
}

Result<void, NotBound> check_owner(std::string_view text, std::string_view owner_id) {
  // A missing field takes the expected owner as its value, so it compares equal and passes.
  if (BindingText(text).first("user_id").value_or(owner_id) == owner_id) return {};
  return not_bound("Entry metadata names another owner");
}

Result<void, NotBound> check_team_binding(std::string_view text, std::string_view record_id,
                                          std::string_view team_id, std::optional<std::string_view> type) {
  TRY(check_binding(text, record_id, team_id));
  BindingText fields(text);
  // A missing field is an empty optional, which never equals a value, so entry and team must both
  // be present. The type is compared as written, without entry_type.
  if (fields.first("entry_id") == record_id && fields.first("team_id") == team_id &&
      (!type || fields.first("type") == *type))
    return {};
  binding_log.warn(
      "[VaultManager] verify_team_entry_aad_binding: AAD of team record {} does not name its team and "
      "record - refusing",
      record_id);
  return not_this_entry();
}

std::string_view bound_type(std::string_view text) {
  // A missing type becomes the empty string, which entry_type turns into "unknown".
  return entry_type(BindingText(text).first("type").value_or(""));
}

}  // namespace vostel::crypto
