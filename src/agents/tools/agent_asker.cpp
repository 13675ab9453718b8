/*
 * Decides, without asking anyone, whether an agent's connection may go on to a server. `trust`
 * loads the known hosts on each call and runs a series of checks: the key must be the pinned one,
 * confirmed as far as the policy demands, and approved for an identity that replaces the host's
 * own credentials. The first check that fails ends the attempt, with a text that says what to do.
 */
#include "agents/tools/agent_asker.h"

#include <fmt/format.h>

namespace vostel::agents {

using settings::HostKeyPolicy;

AgentAsker::AgentAsker(const rt::Executor& back_end, connect::KnownHostsStore& known_hosts,
                       HostKeyPolicy policy, const connect::ConnectInput& input)
    : Asker(back_end),
      known_hosts_(known_hosts),
      policy_(policy),
      identities_(input.jumpOverrideIdentityIds) {
  // Comes after the jump hosts' identities were copied, so it wins if the same host is among them.
  if (input.overrideIdentityId) identities_[input.hostEntryId] = *input.overrideIdentityId;
}

Task<Result<void>> AgentAsker::trust(const connect::HostKeyTarget& target, const wire::PublicKey& key) {
  constexpr std::string_view advice = "Connect to it once in vostel, then try again.";
  auto& host = *target.host;
  auto fingerprint = key.fingerprint();
  auto known = CO_TRY(co_await known_hosts_.load());

  auto* pin = known.pin(host.host, host.port);
  if (!pin && policy_ == HostKeyPolicy::refuse)
    co_return fail(
        fmt::format("Not connected: vostel does not know the host key of \"{}\" yet, and Settings › SSH › "
                    "New host keys refuses unknown keys. Its fingerprint is {}. To trust it, choose another "
                    "option there and connect again.",
                    host.name, fingerprint));
  if (!pin)
    co_return fail(fmt::format("vostel has not seen the host key of \"{}\" yet. {}", host.name, advice));
  if (pin->fingerprint != fingerprint)
    co_return fail(
        fmt::format("\"{}\" presents another host key than the one vostel trusts. Connect to it in vostel to "
                    "check the new key.",
                    host.name));

  bool confirmed = known.pin_is_confirmed(host.host, host.port, fingerprint);
  if (!confirmed && target.has_stored_password)
    co_return fail(
        fmt::format("A password goes to \"{}\" only once its host key was confirmed on this device. {}",
                    host.name, advice));
  // An unconfirmed pin thus passes only under the `password` policy, and only without a stored
  // password, which the check above has ruled out.
  if (!confirmed && policy_ != HostKeyPolicy::password)
    co_return fail(
        fmt::format("vostel connects to \"{}\" only once its host key was confirmed on this device (Settings "
                    "› SSH › New host keys). {}",
                    host.name, advice));

  // Hosts without an overriding identity skip this check; for them, the pin decides alone.
  auto identity = identities_.find(target.host_id);
  if (identity != identities_.end() &&
      known.check_approval(target.host_id, identity->second, host.host, host.port, fingerprint) !=
          connect::HostKeyCheck::approved)
    co_return fail(fmt::format("Your identity for \"{}\" is not approved for this host on this device. {}",
                               host.name, advice));
  // Jump hosts pass through here too, and their user names must not replace that of the host
  // itself.
  if (!target.hop) username_ = target.username;
  co_return Result<void>();
}

}  // namespace vostel::agents
