#include "wire/keys/bcrypt_pbkdf.h"

#include <openssl/sha.h>
#include <string.h>

#include <array>
#include <memory>

#include "wire/keys/blob.h"
#include "wire/keys/blowfish.h"

namespace vostel::wire {
namespace {

/// A file's key takes two blocks of output, each one long chain of dependent look-ups: computed side by side,
/// they take hardly longer than one.
constexpr size_t lanes = 2;
template <class T>
using Lanes = std::array<T, lanes>;

using Digest = std::array<uint8_t, SHA512_DIGEST_LENGTH>;
using Words = std::array<uint32_t, 16>;  ///< a digest, read as big-endian numbers
using Block = std::array<uint8_t, 32>;

Words words_of(const Digest& digest) {
  BlobReader reader(digest);
  Words words;
  for (uint32_t& word : words) word = reader.u32();
  return words;
}

struct Work {
  Lanes<Blowfish> states;
  Lanes<uint32_t> left, right;
  Words password;
  Lanes<Words> salts;
  Lanes<Digest> digests;
  Lanes<Block> blocks;
  ~Work() { explicit_bzero(this, sizeof *this); }

  /// Encrypts each lane's left and right half with its state.
  void encipher() {
    auto mix = [](const Blowfish& state, uint32_t half) {
      const uint32_t* boxes = &state[18];
      return ((boxes[half >> 24] + boxes[256 + (half >> 16 & 255)]) ^ boxes[512 + (half >> 8 & 255)]) +
             boxes[768 + (half & 255)];
    };
    Lanes<uint32_t> l = left, r = right;
    for (size_t lane = 0; lane < lanes; ++lane) l[lane] ^= states[lane][0];
#pragma clang loop unroll(full)
    for (size_t round = 1; round <= 16; round += 2) {
      for (size_t lane = 0; lane < lanes; ++lane) r[lane] ^= mix(states[lane], l[lane]) ^ states[lane][round];
      for (size_t lane = 0; lane < lanes; ++lane)
        l[lane] ^= mix(states[lane], r[lane]) ^ states[lane][round + 1];
    }
    for (size_t lane = 0; lane < lanes; ++lane) {
      left[lane] = r[lane] ^ states[lane][17];
      right[lane] = l[lane];
    }
  }

  /// Mixes a key into each state, then replaces all of the state by its own encryption of the salt.
  void expand(const Lanes<const Words*>& keys, const Lanes<const Words*>& salt) {
    for (size_t lane = 0; lane < lanes; ++lane)
      for (size_t i = 0; i < 18; ++i) states[lane][i] ^= (*keys[lane])[i % 16];
    left = right = {};
    for (size_t i = 0; i < std::tuple_size_v<Blowfish>; i += 2) {
      for (size_t lane = 0; lane < lanes; ++lane) {
        left[lane] ^= (*salt[lane])[i % 16];
        right[lane] ^= (*salt[lane])[i % 16 + 1];
      }
      encipher();
      for (size_t lane = 0; lane < lanes; ++lane) {
        states[lane][i] = left[lane];
        states[lane][i + 1] = right[lane];
      }
    }
  }

  /// bcrypt with a cost of 6 and a longer text, on SHA-512 digests in place of password and salt.
  void hash() {
    static constexpr Words no_salt{};
    constexpr Lanes<const Words*> none{&no_salt, &no_salt};
    for (size_t lane = 0; lane < lanes; ++lane) salts[lane] = words_of(digests[lane]);
    Lanes<const Words*> passwords{&password, &password}, salted{&salts[0], &salts[1]};

    states.fill(blowfish_start);
    expand(passwords, salted);
    for (int i = 0; i < 64; ++i) {
      expand(salted, none);
      expand(passwords, none);
    }

    BlobReader text(as_bytes("OxychromaticBlowfishSwatDynamite"));
    for (size_t at = 0; at < sizeof(Block); at += 8) {
      left.fill(text.u32());
      right.fill(text.u32());
      for (int i = 0; i < 64; ++i) encipher();
      for (size_t lane = 0; lane < lanes; ++lane)
        for (size_t i = 0; i < 4; ++i) {
          blocks[lane][at + i] = uint8_t(left[lane] >> 8 * i);
          blocks[lane][at + 4 + i] = uint8_t(right[lane] >> 8 * i);
        }
    }
  }
};

}  // namespace

SecretBytes bcrypt_pbkdf(std::string_view passphrase, ByteView salt, uint32_t rounds, size_t size) {
  auto work = std::make_unique<Work>();
  Digest& password = work->digests[0];
  SHA512(as_bytes(passphrase).data(), passphrase.size(), password.data());
  work->password = words_of(password);

  Bytes numbered;
  for (uint32_t lane = 0; lane < lanes; ++lane) {
    numbered.assign(salt.begin(), salt.end());
    BlobWriter(numbered).u32(lane + 1);
    SHA512(numbered.data(), numbered.size(), work->digests[lane].data());
  }

  SecretBytes sums{Bytes(sizeof work->blocks)};
  for (uint32_t round = 0; round < rounds; ++round) {
    work->hash();
    for (size_t lane = 0; lane < lanes; ++lane) {
      const Block& block = work->blocks[lane];
      for (size_t i = 0; i < block.size(); ++i) sums.data()[lane * block.size() + i] ^= block[i];
      SHA512(block.data(), block.size(), work->digests[lane].data());
    }
  }

  // The output interleaves the blocks: byte 0 of each, then byte 1 of each, and so on.
  size_t stride = (size + sizeof(Block) - 1) / sizeof(Block);
  SecretBytes key{Bytes(size)};
  for (size_t i = 0; i < size; ++i) key.data()[i] = sums.data()[i % stride * sizeof(Block) + i / stride];
  return key;
}

}  // namespace vostel::wire
