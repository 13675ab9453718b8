#pragma once

#include <map>

#include "account/registry.h"
#include "people/transparency/epoch.h"

/// Which log an account's keys are checked against.
namespace vostel::people {

/// The service's own logs, by the origin of the server that each belongs to.
using KnownLogs = std::map<std::string, KtLog, std::less<>>;

/// A self-hosted server names its log.
struct AnnouncedLog {
  std::string vrfPublicKey, domain;
};
BOOST_DESCRIBE_STRUCT(AnnouncedLog, (), (vrfPublicKey, domain))

/// Nothing when the key or the domain can't be one.
std::optional<KtLog> parse_announced_log(const AnnouncedLog& announced);

/// At least two labels in lower case, and room left for what epochs put before them.
bool is_log_domain(std::string_view text);

/// What tells an account's log.
struct AccountOrigin {
  account::AccountServer::Kind kind;
  std::optional<std::string> auth_origin;    ///< of a cloud account
  std::optional<KtLog> pin;                  ///< the first log that its self-hosted server named
  std::vector<std::string> session_issuers;  ///< the servers that it has sessions with
};

/// Nothing when the account has no log; an error when that can't be known.
Result<std::optional<KtLog>> choose_kt_log(const AccountOrigin& account, const KnownLogs& known);

}  // namespace vostel::people
