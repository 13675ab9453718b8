#pragma once

#include "connect/asker.h"
#include "connect/inputs.h"
#include "connect/known_hosts.h"
#include "settings/settings.h"

namespace vostel::connect {

/// Which known host keys are accepted: only those pinned on this device, or also those in the host's entry,
/// which may come from another device.
enum class KnownKeys { pinned, pinned_or_stored };

/// Decides for connections without a user, such as a reconnecting tunnel or an agent's connection. It accepts
/// only host keys that are already trusted under the user's policy. For others, the error says what the user
/// can do.
class UnattendedAsker final : public Asker {
 public:
  UnattendedAsker(const rt::Executor& back_end, KnownHostsStore& known_hosts, settings::Settings settings,
                  const PreparedHost& chosen, KnownKeys accepted = KnownKeys::pinned_or_stored)
      : Asker(back_end),
        known_hosts_(known_hosts),
        settings_(settings),
        chosen_(chosen),
        accepted_(accepted) {}

  Task<std::optional<Pin>> known_key(const HostKeyTarget& target) override;
  Task<Result<void>> trust(const HostKeyTarget& target, const wire::PublicKey& key) override;
  void progress(const HostKeyTarget& target, JumpStage stage) override;
  void lacks(WantedSecret wanted) override { lacks_secret_ |= wanted.secret != SecretKind::key; }

  /// Whether the current server has responded.
  bool is_talking() const { return talking_; }
  /// Whether a server presented another key than the known one.
  bool met_other_key() const { return met_other_key_; }
  /// Whether the user could sign in by typing a password or passphrase.
  bool lacks_secret() const { return lacks_secret_; }

 private:
  KnownHostsStore& known_hosts_;
  settings::Settings settings_;
  PreparedHost chosen_;
  KnownKeys accepted_;
  bool talking_ = false, met_other_key_ = false, lacks_secret_ = false;
};

}  // namespace vostel::connect
