#pragma once

#include <map>

#include "account/store/registry.h"
#include "people/transparency/epoch.h"

/// Determines the log that confirms other people's keys for an account.
namespace vostel::people {

/// The service's own logs, by the origin of their servers.
using KnownLogs = std::map<std::string, KtLog, std::less<>>;

/// The log that a self-hosted server names.
struct AnnouncedLog {
  std::string vrfPublicKey, domain;
};
BOOST_DESCRIBE_STRUCT(AnnouncedLog, (), (vrfPublicKey, domain))

/// Returns nothing when the key or the domain is invalid.
std::optional<KtLog> parse_announced_log(const AnnouncedLog& announced);

/// Requires at least two labels in lower case, and enough room for the labels that epochs add in front.
bool is_log_domain(std::string_view text);

/// What determines an account's log.
struct AccountOrigin {
  account::AccountServer::Kind kind;
  std::optional<std::string> auth_origin;    ///< only of a cloud account
  std::optional<KtLog> pin;                  ///< the first log that its self-hosted server named
  std::vector<std::string> session_issuers;  ///< the servers that the account has sessions with
};

/// Returns nothing when the account has no log, and an error when that can't be determined.
Result<std::optional<KtLog>> choose_kt_log(const AccountOrigin& account, const KnownLogs& known);

}  // namespace vostel::people
