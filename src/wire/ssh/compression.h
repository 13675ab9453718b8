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
  bool after_sign_in;  ///< starts only after sign-in
};

/// All supported ones, best first.
std::span<const CompressionAlgorithm> compression_algorithms();

/// Compresses payloads as one stream across all of them.
class Deflater {
 public:
  Deflater();
  ~Deflater();
  /// Appends the compressed form of `payload`; after the last piece of a payload, `to` contains all of it.
  void add(ByteView piece, bool last, Bytes& to);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

class Inflater {
 public:
  Inflater();
  ~Inflater();
  /// The decompressed payload, valid until the next call. Returns nothing if the bytes are damaged or the
  /// payload exceeds `limit` bytes.
  std::optional<ByteView> inflate(ByteView compressed, size_t limit);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace vostel::wire::ssh
