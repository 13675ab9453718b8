#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "wire/keys/public_key.h"

namespace vostel::wire {

/// An OpenSSH certificate: an authority's signed statement that a key belongs to certain users or hosts.
struct Certificate {
  enum class Role { user = 1, host = 2 };
  struct Option {
    std::string name;
    std::string value;  ///< empty for a flag
  };

  /// Reads a line as in a `-cert.pub` file: type, base64, and perhaps a comment.
  static Result<Certificate, KeyError> from_line(std::string_view line);
  /// Reads the binary form that SSH messages use.
  static Result<Certificate, KeyError> from_blob(ByteView blob, std::string comment = {});

  std::string algorithm;  ///< the certificate's type as SSH names it: "ssh-ed25519-cert-v01@openssh.com"
  Bytes blob;             ///< all of it in binary form
  std::string comment;

  PublicKey key;  ///< the certified one
  uint64_t serial;
  Role role;
  std::string key_id;
  std::vector<std::string> principals;  ///< the users or hosts it is for
  uint64_t valid_after;                 ///< the first second at which it is valid, since the Unix epoch
  uint64_t valid_before;                ///< the first second at which it no longer is
  std::vector<Option> critical_options;
  std::vector<Option> extensions;

  PublicKey authority;
  Bytes signature;  ///< the authority's, over everything before it in the blob

  /// Whether the authority's signature is valid. Reading a certificate doesn't check this: a caller that
  /// relies on the certificate must.
  [[nodiscard]] bool signed_by_authority() const;

  /// A `valid_before` of 0 or of the largest number means no end.
  bool expired_at(uint64_t seconds) const {
    return valid_before != 0 && valid_before != UINT64_MAX && seconds >= valid_before;
  }
  bool not_yet_valid_at(uint64_t seconds) const { return seconds < valid_after; }
};

}  // namespace vostel::wire
