/*
 * Computes HMAC tags with OpenSSL, using one context for each Mac. The constructor sets the digest
 * and the key once; after that, each tag takes begin(), the add() calls for the packet's bytes,
 * and then finish() or finish_and_compare().
 */
#include "wire/ssh/mac.h"

#include <openssl/core_names.h>
#include <openssl/params.h>

namespace vostel::wire::ssh {
namespace {

constexpr MacAlgorithm macs[] = {
    {"hmac-sha2-512-etm@openssh.com", "SHA512", 64, true},
    {"hmac-sha2-256-etm@openssh.com", "SHA256", 32, true},
    {"hmac-sha2-512", "SHA512", 64, false},
    {"hmac-sha2-256", "SHA256", 32, false},
};

}  // namespace

std::span<const MacAlgorithm> mac_algorithms() { return macs; }

// Only a reference to `algorithm` is kept, so it must outlive this object. The entries of
// mac_algorithms() are static and do.
Mac::Mac(const MacAlgorithm& algorithm, ByteView key) : algorithm_(algorithm) {
  static EVP_MAC* const hmac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
  context_.reset(EVP_MAC_CTX_new(hmac));
  OSSL_PARAM parameters[] = {
      OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, const_cast<char*>(algorithm.digest), 0),
      OSSL_PARAM_construct_end(),
  };
  must(EVP_MAC_init(context_.get(), key.data(), key.size(), parameters));
}

void Mac::begin(uint32_t sequence) {
  // Without a key, OpenSSL starts a new tag with the key and digest it already has.
  must(EVP_MAC_init(context_.get(), nullptr, 0, nullptr));
  uint8_t number[] = {uint8_t(sequence >> 24), uint8_t(sequence >> 16), uint8_t(sequence >> 8),
                      uint8_t(sequence)};
  add(number);
}

void Mac::add(ByteView bytes) { must(EVP_MAC_update(context_.get(), bytes.data(), bytes.size())); }

void Mac::finish(uint8_t* tag) {
  size_t size = 0;
  must(EVP_MAC_final(context_.get(), tag, &size, algorithm_.size));
}

bool Mac::finish_and_compare(ByteView tag) {
  uint8_t expected[largest];
  finish(expected);
  return equal_in_constant_time({expected, algorithm_.size}, tag);
}

}  // namespace vostel::wire::ssh
