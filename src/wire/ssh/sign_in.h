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

/// No proof. A few servers accept it; all others respond with the methods that they accept.
struct NoProof {};

struct Password {
  SecureString password;
};

/// The server sends prompts, and a coroutine returns the answers. It runs on the executor on which sign_in()
/// was awaited, without a time limit. If it fails, sign_in() fails with the same error.
struct KeyboardInteractive {
  struct Prompt {
    std::string text;
    bool shown;  ///< whether the answer may be seen while it is typed
  };
  struct Request {
    std::string name;             ///< of what sends the prompts; often empty
    std::string instruction;      ///< often empty
    std::vector<Prompt> prompts;  ///< may be empty; then return no answers
  };
  std::function<Task<Result<std::vector<SecureString>>>(Request)> answer;
};

/// A private key, with or without a certificate for it.
struct Key {
  PrivateKey key;
  std::optional<Certificate> certificate = {};
};

/// A key whose signatures are made elsewhere: by a security key or an agent. The signer is called only if the
/// server accepts the key. It runs on the executor on which sign_in() was awaited, without a time limit. It
/// gets the signature algorithm and the bytes to sign, and returns a signature blob (RFC 4253, section 6.6).
/// If it fails, sign_in() fails with the same error.
struct ForeignKey {
  PublicKey key;
  std::function<Task<Result<Bytes>>(std::string algorithm, Bytes data)> sign;
};

/// The server's response to one step.
struct SignInAnswer {
  bool signed_in = false;
  bool partial = false;                ///< the proof was accepted, and the server requires another one
  std::vector<std::string> remaining;  ///< the methods that can continue, as the server names them

  /// Set if the password was correct but has expired: the server's text. Changing the password isn't
  /// supported.
  std::optional<std::string> password_change;
};

}  // namespace vostel::wire::ssh
