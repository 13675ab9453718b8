#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "wire/keys/key_error.h"

struct evp_pkey_st;

namespace vostel::wire {

enum class KeyType { ed25519, rsa, ecdsa_p256, ecdsa_p384, ecdsa_p521, sk_ed25519, sk_ecdsa_p256, dsa };

/// The public half of an SSH key: a server's, a user's or a certificate authority's. Immutable; copies are
/// cheap and may be used from any thread.
class PublicKey {
 public:
  /// Reads the binary form that SSH messages use. The blob must contain nothing else.
  static Result<PublicKey, KeyError> from_blob(ByteView blob, std::string comment = {});
  /// Reads a line as in a `.pub` file: type, base64, and perhaps a comment.
  static Result<PublicKey, KeyError> from_line(std::string_view line);

  KeyType type() const;
  std::string_view algorithm() const;  ///< the type as SSH names it: "ssh-ed25519"
  std::string_view family()
      const;              ///< "ed25519", "rsa", "ecdsa", "sk-ed25519", "sk-ecdsa", or "unknown" for DSA
  unsigned bits() const;  ///< the size by which the key is known: 256, 3072, 521
  bool on_security_key() const { return type() == KeyType::sk_ed25519 || type() == KeyType::sk_ecdsa_p256; }
  const std::string& application() const;  ///< of keys on security keys ("ssh:"); else empty

  const Bytes& blob() const;
  const std::string& comment() const { return comment_; }
  std::string line() const;         ///< the inverse of from_line, without a line end
  std::string fingerprint() const;  ///< "SHA256:" and base64, as OpenSSH shows it

  /// The signature algorithms that work with this key, best first; for most keys only `algorithm()`, none for
  /// DSA.
  std::span<const std::string_view> signature_algorithms() const;

  /// Whether `signature`, a signature blob (RFC 4253, section 6.6), is this key's over `data` by that
  /// algorithm. For a security key's signature, the flags and the counter are verified as part of the
  /// signature, but their values aren't checked.
  [[nodiscard]] bool verify(std::string_view algorithm, ByteView data, ByteView signature) const;

  /// Compares only the keys, not their comments.
  friend bool operator==(const PublicKey& a, const PublicKey& b) { return a.blob() == b.blob(); }

 private:
  struct Key;
  PublicKey(std::shared_ptr<const Key> key, std::string comment)
      : key_(std::move(key)), comment_(std::move(comment)) {}
  std::shared_ptr<const Key> key_;
  std::string comment_;
};

}  // namespace vostel::wire
