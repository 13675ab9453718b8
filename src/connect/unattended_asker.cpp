/*
 * Decides about host keys where nobody can be asked, so every doubt becomes an error. trust()
 * checks in a fixed order: an unseen key, a changed key, a missing confirmation, then an identity
 * not approved for the host. The first that applies ends the connection, and the flags tell the
 * owner afterwards how far it got.
 */
#include "connect/unattended_asker.h"

#include "connect/host_key.h"

namespace vostel::connect {
namespace {

using settings::HostKeyPolicy;

constexpr std::string_view advice = "Connect to it once in vostel, then try again.";

}  // namespace

Task<std::optional<Pin>> UnattendedAsker::known_key(const HostKeyTarget& target) {
  // progress() clears this again when the connection to a server begins, so it describes the
  // current hop and not an earlier one.
  talking_ = true;
  auto known = co_await known_hosts_.load();
  // A failed load gives no expected key here; trust() loads again and returns the error.
  co_return known ? known->expected_key(target.server, *target.host) : std::nullopt;
}

Task<Result<void>> UnattendedAsker::trust(const HostKeyTarget& target, const wire::PublicKey& key) {
  auto& host = *target.host;
  auto server = target.server.with(key);
  auto policy = settings_.host_key_policy();
  auto known = CO_TRY(co_await known_hosts_.load());

  using Kind = KeyVerdict::Kind;
  auto verdict = known.judge(server, host);
  // With `pinned`, a key known only from the host's entry counts for nothing: the checks below see
  // a blank verdict.
  if (accepted_ == KnownKeys::pinned && verdict.only_in_vault) verdict = {};
  bool unseen = verdict.kind == Kind::unseen;
  if (unseen && policy == HostKeyPolicy::refuse) co_return unknown_key_refused(host, server.key);
  if (unseen)
    co_return fail(fmt::format("vostel has not seen the host key of \"{}\" yet. {}", host.name, advice));
  met_other_key_ = verdict.kind == Kind::changed;
  if (met_other_key_)
    co_return fail(
        fmt::format("\"{}\" presents another host key than the one vostel trusts. Connect to it in "
                    "vostel to check the new key.",
                    host.name));

  if (must_be_confirmed(policy, target) && !verdict.confirmed) {
    auto text = fmt::format(
        "vostel connects to \"{}\" only once its host key was confirmed on this device "
        "(Settings › SSH › New host keys). {}",
        host.name, advice);
    if (target.has_stored_password)
      text = fmt::format("A password goes to \"{}\" only once its host key was confirmed on this device. {}",
                         host.name, advice);
    co_return fail(std::move(text));
  }

  // Without a chosen identity there is nothing to approve, and the key checks above suffice.
  auto identity = chosen_.identity_for(target.host_id, target.hop.has_value());
  if (identity && known.check_approval(target.host_id, *identity, server) != HostKeyCheck::approved)
    co_return fail(fmt::format("Your identity for \"{}\" is not approved for this host on this device. {}",
                               host.name, advice));
  co_return Result<void>();
}

void UnattendedAsker::progress(const HostKeyTarget&, JumpStage stage) {
  if (stage == JumpStage::connecting) talking_ = false;
}

}  // namespace vostel::connect
