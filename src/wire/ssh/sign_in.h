#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/secret.h"
#include "wire/keys/certificate.h"
#include "wire/keys/private_key.h"
#include "wire/ssh/error.h"

namespace vostel::wire::ssh {

/// The ways to prove who the user is; Connection::sign_in() takes one at a time.

/// Proves nothing: a few servers let everybody in, and all others tell what they want.
struct NoProof {};

struct Password {
  SecureString password;
};

/// The server asks, and a coroutine answers, on the executor on which sign_in() was awaited. It may take its
/// time. An error of its own ends the step and comes back unchanged.
struct KeyboardInteractive {
  struct Prompt {
    std::string text;
    bool shown;  ///< whether the answer may be seen while it is typed
  };
  struct Request {
    std::string name;             ///< of what asks; often empty
    std::string instruction;      ///< often empty
    std::vector<Prompt> prompts;  ///< may be empty, and wants as many answers then
  };
  std::function<Task<Result<std::vector<SecureString>>>(Request)> answer;
};

/// A key at hand, with or without an authority's word for it.
struct Key {
  PrivateKey key;
  std::optional<Certificate> certificate = {};
};

/// A key that somebody else signs with: a security key, an agent. The signer is called only when the server
/// takes the key, on the executor on which sign_in() was awaited, and may take its time. It gets the
/// signature algorithm and the bytes to sign, and gives a signature blob (RFC 4253, section 6.6). An error of
/// its own ends the step and comes back unchanged.
struct ForeignKey {
  PublicKey key;
  std::function<Task<Result<Bytes>>(std::string algorithm, Bytes data)> sign;
};

/// What the server said to one step.
struct SignInAnswer {
  bool signed_in = false;
  bool partial = false;                ///< the proof was good, and the server wants another one
  std::vector<std::string> remaining;  ///< the methods that may go on, as the server names them
  std::string banner;  ///< what the server told the user meanwhile; clean it before you show it

  /// Set when the password was right but the server wants a new one first, which isn't offered here: its own
  /// words.
  std::optional<std::string> password_change;
};

}  // namespace vostel::wire::ssh
