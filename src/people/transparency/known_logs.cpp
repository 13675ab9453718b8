/*
 * Decides which transparency log an account's responses are checked against, and validates the log
 * that a server announces. choose_kt_log goes by the kind of account: the pin, the table of known
 * logs, or no log at all. An account of unknown kind falls back to its pin and then to its only
 * session issuer. An empty result means that there is no log to use, while an error means that the
 * server can't be determined.
 */
#include "people/transparency/known_logs.h"

#include <ranges>

#include "base/encoding.h"
#include "base/log.h"
#include "base/text.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::kt::pin"};

constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyz",
                           label_characters = "abcdefghijklmnopqrstuvwxyz0123456789-";

bool is_label(std::string_view text) {
  return !text.empty() && text.size() <= 63 && text.find_first_not_of(label_characters) == text.npos &&
         !text.starts_with('-') && !text.ends_with('-');
}

std::optional<KtLog> known_log_for_server(const KnownLogs& known, std::string_view origin) {
  auto found = known.find(origin);
  if (found == known.end()) return {};
  return found->second;
}

}  // namespace

// Accepts lower case only, so parse_announced_log converts first. "keys.example.org" passes;
// "localhost" has no dot, "a..org" has an empty label, and "example.c1" has a digit in its last
// label.
bool is_log_domain(std::string_view text) {
  constexpr size_t longest = 120;
  size_t last_dot = text.rfind('.');
  if (text.size() > longest || last_dot == text.npos) return false;
  auto top = text.substr(last_dot + 1);
  if (top.size() < 2 || top.find_first_not_of(letters) != top.npos) return false;
  return std::ranges::all_of(text | std::views::split('.'),
                             [](auto label) { return is_label(std::string_view(label)); });
}

std::optional<KtLog> parse_announced_log(const AnnouncedLog& announced) {
  auto key = from_hex(trimmed(announced.vrfPublicKey)).and_then(exactly<32>);
  auto domain = lower_case(trimmed(announced.domain));
  if (!key || !is_log_domain(domain)) return {};
  return KtLog{*key, std::move(domain)};
}

Result<std::optional<KtLog>> choose_kt_log(const AccountOrigin& account, const KnownLogs& known) {
  switch (account.kind) {
    using enum account::AccountServer::Kind;
    case SelfHosted:
      return account.pin;
    case Cloud:
      return known_log_for_server(known, account.auth_origin.value_or(""));
    case LocalVaultOnly:
      return std::nullopt;
    case Unknown:
      break;
  }
  if (account.pin) return account.pin;
  if (account.session_issuers.size() == 1) return known_log_for_server(known, account.session_issuers[0]);
  log.warn("[KT] an account that is not recorded has {} session issuers; no log to check against",
           account.session_issuers.size());
  // With no issuer or several, guessing could pick the wrong log. An error is returned because
  // confirm_keys_in_log would take an empty result as leave to skip the check.
  return fail("vostel does not know this account's server yet; sign in to it again");
}

}  // namespace vostel::people
