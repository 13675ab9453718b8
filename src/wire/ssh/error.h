#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/result.h"
#include "wire/ssh/stream.h"

namespace vostel::wire::ssh {

/// Cleans a peer's text for use in an error text: only printable ASCII, and shortened.
std::string printable(std::string_view words);

/// What went wrong on an SSH connection, with its causes.
struct Error {
  enum class Kind {
    // The byte stream below the connection.
    refused,
    unreachable,
    timed_out,  ///< also if the peer was silent for too long
    reset,
    closed,  ///< the peer ended the stream without a disconnect message
    name_not_found,
    stream,  ///< any other failure of the stream

    // Caused by the peer.
    disconnected,         ///< it sent a disconnect message: `code` and `peer_text`
    protocol,             ///< it broke the protocol
    no_common_algorithm,  ///< the text names the list and what the peer offers
    bad_signature,        ///< it couldn't prove that it owns its host key
    host_key_changed,     ///< a later key exchange showed another host key
    refused_channel,      ///< `code` and `peer_text`
    refused_request,

    // This side.
    cancelled,  ///< closed by the caller
    signer,     ///< the caller's signer, for example a security key, failed
    invalid,    ///< the caller passed invalid arguments
  };

  Kind kind;
  std::string text;  ///< a sentence without its causes
  std::shared_ptr<const Error> cause = nullptr;
  uint32_t code = 0;           ///< the peer's reason code
  std::string peer_text = {};  ///< the peer's text, unchanged: clean it before you show it

  Error(Kind kind, std::string text, std::shared_ptr<const Error> cause = nullptr, uint32_t code = 0,
        std::string peer_text = {})
      : kind(kind),
        text(std::move(text)),
        cause(std::move(cause)),
        code(code),
        peer_text(std::move(peer_text)) {}
  Error(const StreamError& error);  // NOLINT: a failed stream is a failed connection

  /// Wraps the error for the caller one level up: keeps the kind and the peer's text, replaces the text with
  /// `outer_text`, and makes this error the cause.
  Error within(std::string outer_text) &&;

  /// The text and those of all causes, joined by ": ".
  std::string with_causes() const;

  operator vostel::Error() const { return {text, with_causes()}; }
};

template <class T = void, class E = Error>
using Result = std::expected<T, E>;

inline std::unexpected<Error> fail(Error::Kind kind, std::string text) {
  return std::unexpected(Error(kind, std::move(text)));
}

}  // namespace vostel::wire::ssh
