#pragma once

#include "people/transparency/epoch.h"

/// Whether the log shows the account's own keys to others, and nobody else's under its name.
namespace vostel::people {

/// What an audit of the own history found.
struct NotChecked {  ///< there is no log
  static constexpr std::string_view tag = "notChecked";
};
struct Clean {
  static constexpr std::string_view tag = "clean";
  uint64_t epochId;
  record::Nullable<uint32_t> newest;  ///< the newest revision; none as long as the first one is on its way
};
struct Foreign {
  static constexpr std::string_view tag = "foreign";
  uint64_t epochId;
  std::vector<uint32_t> revisions;  ///< that aren't this vault's
};
struct Unproven {
  static constexpr std::string_view tag = "unproven";
  std::string reason;
};
struct Deferred {  ///< the log doesn't answer, and still has time for it
  static constexpr std::string_view tag = "deferred";
};
BOOST_DESCRIBE_STRUCT(NotChecked, (), ())
BOOST_DESCRIBE_STRUCT(Clean, (), (epochId, newest))
BOOST_DESCRIBE_STRUCT(Foreign, (), (epochId, revisions))
BOOST_DESCRIBE_STRUCT(Unproven, (), (reason))
BOOST_DESCRIBE_STRUCT(Deferred, (), ())
using SelfAuditOutcome = record::Tagged<"outcome", NotChecked, Clean, Foreign, Unproven, Deferred>;

/// Whether an answer shows the account's whole history from a revision on. `seen` is the newest revision that
/// the log has shown before. The error is the reason.
Result<void> audit_self_answer(const SelfAnswer& answer, std::string_view account, uint32_t from,
                               std::optional<uint32_t> seen, const LogContext& context);

struct OwnKeys {
  crypto::PublicKey signing_key, exchange_key;
};

/// Up to where the own history was found clean before.
struct Audited {
  uint32_t revision;
  bool with_other_keys = false;  ///< the account is known to have had others then: it was reset since
};

/// Judges the history of the account's own keys.
SelfAuditOutcome kt_audit_verdict(const SelfAnswer& answer, std::string_view account, const OwnKeys& keys,
                                  std::optional<Audited> audited, const LogContext& context);

/// For how long the log may stay silent, or owe what it has promised, in seconds.
inline constexpr uint64_t patience = 259'200;

/// What to say when the log gave no answer. `due` is until when that was to be borne; none when it has just
/// begun.
SelfAuditOutcome describe_audit_failure(std::optional<uint64_t> due, uint64_t now);

}  // namespace vostel::people
