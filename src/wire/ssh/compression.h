#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "base/bytes.h"

namespace vostel::wire::ssh {

struct CompressionAlgorithm {
  std::string_view name;
  bool compresses;
  bool after_sign_in;  ///< begins only once the user is signed in
};

/// All that this library has, best first.
std::span<const CompressionAlgorithm> compression_algorithms();

/// Compresses payloads, one stream through all of them.
class Deflater {
 public:
  Deflater();
  ~Deflater();
  /// Appends the compressed form of `payload`; after the last piece of a payload, all of it is there.
  void add(ByteView piece, bool last, Bytes& to);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

class Inflater {
 public:
  Inflater();
  ~Inflater();
  /// The payload that these bytes stand for, valid until the next call. Nothing when they are damaged, or
  /// stand for more than `limit` bytes.
  std::optional<ByteView> inflate(ByteView compressed, size_t limit);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace vostel::wire::ssh
