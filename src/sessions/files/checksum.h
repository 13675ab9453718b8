#pragma once

#include <memory>

#include "crypto/hash.h"

struct evp_md_ctx_st;

namespace vostel::sessions {

/// The SHA-256 of bytes that arrive in pieces, computed with the processor's own instructions.
class Checksum {
 public:
  Checksum();
  void add(ByteView bytes);
  crypto::Digest finish();

 private:
  std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> state_;
};

}  // namespace vostel::sessions
