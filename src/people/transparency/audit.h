#pragma once

#include "people/transparency/epoch.h"

/// Checks that the log shows the account's own keys to others, and no other keys under its name.
namespace vostel::people {

/// The possible results of auditing the account's own history.
struct NotChecked {  ///< the account's server has no log
  static constexpr std::string_view tag = "notChecked";
};
struct Clean {
  static constexpr std::string_view tag = "clean";
  uint64_t epochId;
  record::Nullable<uint32_t> newest;  ///< the newest revision; null until the log has added the first one
};
struct Foreign {
  static constexpr std::string_view tag = "foreign";
  uint64_t epochId;
  std::vector<uint32_t> revisions;  ///< the ones with keys that aren't this vault's
};
struct Unproven {
  static constexpr std::string_view tag = "unproven";
  std::string reason;
};
struct Deferred {  ///< the log doesn't respond, but the time limit hasn't passed
  static constexpr std::string_view tag = "deferred";
};
BOOST_DESCRIBE_STRUCT(NotChecked, (), ())
BOOST_DESCRIBE_STRUCT(Clean, (), (epochId, newest))
BOOST_DESCRIBE_STRUCT(Foreign, (), (epochId, revisions))
BOOST_DESCRIBE_STRUCT(Unproven, (), (reason))
BOOST_DESCRIBE_STRUCT(Deferred, (), ())
using SelfAuditOutcome = record::Tagged<"outcome", NotChecked, Clean, Foreign, Unproven, Deferred>;

/// Checks that a response shows the account's whole history, starting with the revision `from`. `seen` is the
/// newest revision that the log has shown before. The error contains the reason.
Result<void> audit_self_answer(const SelfAnswer& answer, std::string_view account, uint32_t from,
                               std::optional<uint32_t> seen, const LogContext& context);

struct OwnKeys {
  crypto::PublicKey signing_key, exchange_key;
};

/// The part of the history that was found clean before.
struct Audited {
  uint32_t revision;
  bool may_be_reset = false;  ///< the account had other keys then, or it's unknown which ones
};

/// Checks the history of the account's own keys.
SelfAuditOutcome kt_audit_verdict(const SelfAnswer& answer, std::string_view account, const OwnKeys& keys,
                                  std::optional<Audited> audited, const LogContext& context);

/// For how many seconds the log may fail to respond, or to keep a promise.
inline constexpr uint64_t patience = 259'200;  ///< three days, so that a weekend raises no alarm

/// Returns the result when the log hasn't responded. `due` is the end of the time limit; empty when the log
/// has only just stopped responding.
SelfAuditOutcome describe_audit_failure(std::optional<uint64_t> due, uint64_t now);

}  // namespace vostel::people
