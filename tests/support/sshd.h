#pragma once

#include <csignal>
#include <optional>

#include "support/inetd.h"
#include "support/temp_folder.h"

namespace vostel::test {

struct SshdOptions {
  /// Lines for the server's configuration, as "RekeyLimit 1M\nAllowTcpForwarding no". They stand before the
  /// fixture's own, and of two values for one keyword the first one counts.
  std::string config;

  /// The account's password. With one, the methods "password" and "keyboard-interactive" are offered too.
  std::string password;

  /// Kinds as ssh-keygen names them, with their bits where there is a choice: "ed25519", "rsa-3072",
  /// "ecdsa-384".
  std::vector<std::string> host_keys{"ed25519"};

  /// More lines for authorized_keys, beside the fixture's own key.
  std::string authorized_keys;

  /// Whose rights a session has: this process's own unless given (which needs root).
  std::optional<uid_t> uid;
};

/// A real OpenSSH server on a free loopback port, with a folder, host keys and an account of its own; nothing
/// of the system is changed, and it works for root and for an ordinary user.
///
///     Sshd server({.config = "RekeyLimit 1M"});
///     connect("127.0.0.1", server.port(), Sshd::user, read_file(server.key()));
///
/// The account exists only for this server: libnss-wrapper shows it a passwd file of the fixture's, and
/// libpam-wrapper checks the password. Programs in a session see the system's real accounts.
class Sshd {
 public:
  static constexpr const char* user = "alice";

  explicit Sshd(SshdOptions options = {});

  uint16_t port() const { return inetd_->port(); }

  /// The private key that may sign in: Ed25519, without a passphrase; key.pub lies beside it.
  std::filesystem::path key() const { return folder_ / "key"; }

  /// The account's home folder, where sessions begin.
  std::filesystem::path home() const { return folder_ / "home"; }

  /// A host key as "type base64"; `kind` as in SshdOptions::host_keys.
  std::string host_key(const std::string& kind = "ed25519") const;

  /// What the server has logged up to now, at level VERBOSE unless `config` says another.
  std::string log() const;

  /// Ends every connection as a crash of the server would.
  void drop_connections() { inetd_->signal_all(SIGKILL); }
  /// Makes every connection silent, as a pulled cable would; `thaw` lets them go on.
  void freeze() { inetd_->signal_all(SIGSTOP); }
  void thaw() { inetd_->signal_all(SIGCONT); }

  size_t connections() { return inetd_->connections(); }

 private:
  TempFolder folder_;
  std::optional<Inetd> inetd_;
};

/// Runs a program to its end, found by PATH; throws when it fails. Gives what it wrote to standard output.
std::string run_program(const std::vector<std::string>& command);

/// Makes an OpenSSH key pair without a passphrase at `path` and `path`.pub; `kind` as in
/// SshdOptions::host_keys.
void make_key(const std::filesystem::path& path, const std::string& kind = "ed25519");

}  // namespace vostel::test
