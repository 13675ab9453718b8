#pragma once

#include <csignal>
#include <optional>

#include "support/inetd.h"
#include "support/temp_folder.h"

namespace vostel::test {

/// A PAM module that asks for the passwords in a file.
extern const char* const pam_matrix;

struct SshdOptions {
  /// Lines for the server's configuration, such as "RekeyLimit 1M\nAllowTcpForwarding no". They precede the
  /// fixture's own lines and override them.
  std::string config;

  /// The account's password. With one, the methods "password" and "keyboard-interactive" are offered too.
  /// With "UsePAM no" in `config`, the server checks it itself, and refuses the latter without a question.
  std::string password;

  /// Lines for the server's PAM rules, after the one that checks the password, and before it.
  std::string pam = {}, pam_first = {};

  /// Types as named by ssh-keygen, with the number of bits if there is a choice: "ed25519", "rsa-3072",
  /// "ecdsa-384".
  std::vector<std::string> host_keys{"ed25519"};

  /// Lines for authorized_keys in addition to the fixture's own key.
  std::string authorized_keys;

  /// The user id of sessions. By default this process's own; another one requires root.
  std::optional<uid_t> uid;
};

/// A real OpenSSH server on a free loopback port, with a folder, host keys and an account of its own; it
/// doesn't change the system, and works for root and for normal users.
///
///     Sshd server({.config = "RekeyLimit 1M"});
///     connect("127.0.0.1", server.port(), Sshd::user, read_file(server.key()));
///
/// The account exists only for this server: libnss-wrapper gives it the fixture's own passwd file, and
/// libpam-wrapper checks the password. Programs in a session see the system's real accounts.
class Sshd {
 public:
  static constexpr const char* user = "alice";

  explicit Sshd(SshdOptions options = {});

  uint16_t port() const { return inetd_->port(); }

  /// The private key that is accepted for sign-in: Ed25519, without a passphrase. key.pub is next to it.
  std::filesystem::path key() const { return folder_ / "key"; }

  /// The account's home folder, where sessions start.
  std::filesystem::path home() const { return folder_ / "home"; }

  /// A host key as "type base64"; `kind` as in SshdOptions::host_keys.
  std::string host_key(const std::string& kind = "ed25519") const;

  /// The server's log so far, at level VERBOSE unless `config` sets another one.
  std::string log() const;

  /// Ends every connection, like a crash of the server.
  void drop_connections() { inetd_->signal_all(SIGKILL); }
  /// Makes every connection silent, like a pulled cable; `thaw` resumes them.
  void freeze() { inetd_->signal_all(SIGSTOP); }
  void thaw() { inetd_->signal_all(SIGCONT); }

  size_t connections() { return inetd_->connections(); }

 private:
  TempFolder folder_;
  std::optional<Inetd> inetd_;
};

/// Runs a program from PATH, waits for its end, and returns its standard output. Throws if it fails.
std::string run_program(const std::vector<std::string>& command);

/// Generates an OpenSSH key pair without a passphrase at `path` and `path`.pub; `kind` as in
/// SshdOptions::host_keys.
void make_key(const std::filesystem::path& path, const std::string& kind = "ed25519");

}  // namespace vostel::test
