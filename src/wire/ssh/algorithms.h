#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "wire/ssh/cipher.h"
#include "wire/ssh/compression.h"
#include "wire/ssh/error.h"
#include "wire/ssh/kex.h"

namespace vostel::wire::ssh {

/// The algorithms that a client offers, best first. By default, all that this library supports. A caller may
/// shorten or reorder the lists; an unknown name makes the connection fail before anything is sent.
struct Algorithms {
  Algorithms();

  std::vector<std::string> key_exchanges;
  std::vector<std::string> host_keys;
  std::vector<std::string> ciphers;
  std::vector<std::string> macs;  ///< for ciphers without built-in authentication
  std::vector<std::string> compressions;

  /// Fails when a list is empty or holds a name that this library doesn't know.
  Result<> check() const;
};

/// The first message of each side in a key exchange (RFC 4253, section 7.1). "Out" is what the client sends.
struct KeyExchangeInit {
  static constexpr uint8_t number = 20;
  using Names = std::vector<std::string>;

  Names key_exchanges, host_keys;
  Names ciphers_out, ciphers_in, macs_out, macs_in, compressions_out, compressions_in;
  bool guess_follows = false;

  /// The message of a client that offers these.
  static KeyExchangeInit offering(const Algorithms& algorithms);
  static Result<KeyExchangeInit> read(ByteView message);
  Bytes write() const;
};

/// The algorithms that both sides will use.
struct Agreement {
  struct OneWay {
    const CipherAlgorithm* cipher;
    const MacAlgorithm* mac;  ///< null if the cipher has built-in authentication
    const CompressionAlgorithm* compression;
  };
  const KeyExchangeAlgorithm* key_exchange;
  std::string host_key;
  OneWay out, in;
  bool server_guessed_wrong;  ///< the server's next message is for the wrong algorithm and must be ignored
};

Result<Agreement> agree(const KeyExchangeInit& client, const KeyExchangeInit& server);

/// A list of names as SSH writes it.
std::vector<std::string> split_names(std::string_view text);
std::string join_names(const std::vector<std::string>& names);

}  // namespace vostel::wire::ssh
