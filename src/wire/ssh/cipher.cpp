/*
 * Encrypts and authenticates SSH packets in place, with one object per direction. To send, seal()
 * encrypts a packet, taking the insert from its own memory, and writes the tag into its last
 * bytes. To receive, read_length() must run first on the head, then open() checks the tag and
 * decrypts the rest. AES-GCM carries its nonce and AES-CTR its stream position from packet to
 * packet, so their packets must pass in order, each once; ChaCha20 takes its nonce from the
 * sequence number instead.
 */
#include "wire/ssh/cipher.h"

#include <array>
#include <cstring>

#include "wire/ssh/openssl.h"

namespace vostel::wire::ssh {
namespace {

// Reads a big-endian number: the bytes 00 00 01 0c give 268.
uint32_t length_at(const uint8_t* packet) {
  return uint32_t{packet[0]} << 24 | uint32_t{packet[1]} << 16 | uint32_t{packet[2]} << 8 | packet[3];
}

/// A cipher context that keeps its key; from packet to packet only the initial vector changes.
class Context {
 public:
  // Without `iv` the context has a key but no starting point, and needs restart() before run().
  Context(const EVP_CIPHER* cipher, Direction direction, ByteView key, const uint8_t* iv = nullptr)
      : context_(EVP_CIPHER_CTX_new()) {
    must(EVP_CipherInit_ex(context_.get(), cipher, nullptr, key.data(), iv, direction == Direction::out));
  }

  // The null cipher and key keep what the constructor set, and -1 keeps the direction.
  void restart(const uint8_t* iv) {
    must(EVP_CipherInit_ex(context_.get(), nullptr, nullptr, nullptr, iv, -1));
  }
  void run(const uint8_t* from, uint8_t* to, size_t size) {
    int done;
    if (size) must(EVP_CipherUpdate(context_.get(), to, &done, from, int(size)));
  }
  void run(std::span<uint8_t> bytes) { run(bytes.data(), bytes.data(), bytes.size()); }

  /// Encrypts `bytes`, which begin at `offset` of their packet, with the insert in its place.
  void run(std::span<uint8_t> bytes, size_t offset, PacketCipher::Insert insert) {
    // `insert.at` counts from the start of the packet, so it must not be less than `offset`. With
    // offset 4, an insert of 20 bytes at 10 leaves 6 bytes to encrypt in place, fills positions 6
    // to 25 of `bytes`, and the rest follows from 26.
    size_t before = insert.at - offset;
    run(bytes.first(before));
    run(insert.bytes.data(), bytes.data() + before, insert.bytes.size());
    run(bytes.subspan(before + insert.bytes.size()));
  }

  EVP_CIPHER_CTX* get() { return context_.get(); }

 private:
  CipherContext context_;
};

// With no encryption, seal() still has to copy the insert into the gap left for it, and open() has
// no tag to compare.
class NoCipher : public PacketCipher {
 public:
  NoCipher() : PacketCipher({.block = 8, .head = length_size, .tag = 0, .pads_length = true}) {}

  void seal(uint32_t, std::span<uint8_t> packet, Insert insert) override {
    std::copy(insert.bytes.begin(), insert.bytes.end(), packet.begin() + insert.at);
  }
  uint32_t read_length(uint32_t, uint8_t* packet) override { return length_at(packet); }
  bool open(uint32_t, std::span<uint8_t>) override { return true; }
};

/// RFC 5647, with the length in the clear and the counter running on from packet to packet.
class AesGcm : public PacketCipher {
 public:
  AesGcm(Direction direction, const DirectionKeys& keys)
      : PacketCipher({.block = 16, .head = length_size, .tag = tag_size, .pads_length = false}),
        context_(EVP_aes_256_gcm(), direction, keys.key) {
    std::copy_n(keys.iv.view().begin(), nonce_.size(), nonce_.begin());
  }

  void seal(uint32_t, std::span<uint8_t> packet, Insert insert) override {
    begin(packet);
    context_.run(packet.subspan(length_size, packet.size() - length_size - tag_size), length_size, insert);
    int none;
    // The tag can be fetched only after this final call.
    must(EVP_EncryptFinal_ex(context_.get(), nullptr, &none));
    must(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_GET_TAG, tag_size, packet.last(tag_size).data()));
  }

  uint32_t read_length(uint32_t, uint8_t* packet) override { return length_at(packet); }

  bool open(uint32_t, std::span<uint8_t> packet) override {
    begin(packet);
    context_.run(packet.subspan(length_size, packet.size() - length_size - tag_size));
    // The final call compares this tag, so it must be set before. The payload is already decrypted
    // by then: after false, the packet contains unverified text that must not be used.
    must(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_TAG, tag_size, packet.last(tag_size).data()));
    int none;
    return EVP_DecryptFinal_ex(context_.get(), nullptr, &none) == 1;
  }

 private:
  static constexpr size_t tag_size = 16;

  void begin(std::span<uint8_t> packet) {
    context_.restart(nonce_.data());
    // Without an output, OpenSSL takes the length as additional authenticated data: it stays
    // readable, but the tag covers it.
    context_.run(packet.data(), nullptr, length_size);
    // Adds one to bytes 4 to 11 as a big-endian number; bytes 0 to 3 stay fixed. The loop carries
    // on only when a byte wraps to 0, so an ending of 00 ff becomes 01 00. A nonce must not repeat
    // under one key, hence exactly one begin() per packet.
    for (size_t i = nonce_.size(); i-- > 4 && ++nonce_[i] == 0;) {
    }
  }

  Context context_;
  std::array<uint8_t, 12> nonce_;
};

/// OpenSSH's PROTOCOL.chacha20poly1305: one key encrypts the length, the other the rest. The first block of
/// the second key's stream is the key of the tag.
class ChaChaPoly : public PacketCipher {
 public:
  ChaChaPoly(Direction direction, const DirectionKeys& keys)
      : PacketCipher({.block = 8, .head = length_size, .tag = tag_size, .pads_length = false}),
        payload_(EVP_chacha20(), direction, keys.key.view().first(32)),
        length_(EVP_chacha20(), direction, keys.key.view().subspan(32)) {
    static EVP_MAC* const poly1305 = EVP_MAC_fetch(nullptr, "POLY1305", nullptr);
    tag_.reset(EVP_MAC_CTX_new(poly1305));
  }

  void seal(uint32_t sequence, std::span<uint8_t> packet, Insert insert) override {
    begin(sequence);
    length_.restart(nonce_.data());
    length_.run(packet.first(length_size));
    payload_.run(packet.subspan(length_size, packet.size() - length_size - tag_size), length_size, insert);
    compute_tag(packet, packet.last(tag_size).data());
  }

  uint32_t read_length(uint32_t sequence, uint8_t* packet) override {
    set_nonce(sequence);
    length_.restart(nonce_.data());
    uint8_t length[length_size];
    length_.run(packet, length, length_size);  // the tag covers the encrypted length, so the packet keeps it
    return length_at(length);
  }

  bool open(uint32_t sequence, std::span<uint8_t> packet) override {
    begin(sequence);
    uint8_t tag[tag_size];
    compute_tag(packet, tag);
    // Checked before decryption, so a rejected packet keeps its encrypted payload.
    if (!equal_in_constant_time(tag, packet.last(tag_size))) return false;
    payload_.run(packet.subspan(length_size, packet.size() - length_size - tag_size));
    return true;
  }

 private:
  static constexpr size_t tag_size = 16;
  static constexpr size_t chacha_block = 64;

  void set_nonce(uint32_t sequence) {
    // Big-endian, so 0x01020304 gives 01 02 03 04. Bytes 0 to 11 stay zero, which starts the block
    // counter at 0.
    for (int i = 0; i < 4; ++i) nonce_[12 + i] = uint8_t(sequence >> (24 - 8 * i));
  }

  /// Derives the tag's key, which leaves the payload's stream at its second block.
  void begin(uint32_t sequence) {
    set_nonce(sequence);
    payload_.restart(nonce_.data());
    uint8_t first[chacha_block] = {};
    // Encrypting zeros yields the key stream itself. The tag's key needs only 32 bytes of it, but
    // the whole block must be used up for the payload to start at the next one.
    payload_.run(first);
    must(EVP_MAC_init(tag_.get(), first, 32, nullptr));
    explicit_bzero(first, sizeof first);
  }

  void compute_tag(std::span<uint8_t> packet, uint8_t* tag) {
    // Covers all but the room for the tag, the encrypted length included; so seal() calls this
    // after encrypting and open() before decrypting.
    must(EVP_MAC_update(tag_.get(), packet.data(), packet.size() - tag_size));
    size_t size;
    must(EVP_MAC_final(tag_.get(), tag, &size, tag_size));
  }

  Context payload_;
  Context length_;
  MacContext tag_;
  std::array<uint8_t, 16> nonce_ = {};  ///< a block counter of 8 bytes, the packet's number in 8
};

/// AES in counter mode (RFC 4344), as one stream across all packets, with a separate MAC.
class AesCtr : public PacketCipher {
 public:
  // If the MAC covers the ciphertext, the length stays in the clear and 4 bytes suffice to read
  // it. Otherwise it is encrypted with the rest, and a whole block of 16 is needed.
  AesCtr(Direction direction, const DirectionKeys& keys, const MacAlgorithm& mac)
      : PacketCipher({.block = 16,
                      .head = mac.covers_ciphertext ? length_size : 16,
                      .tag = mac.size,
                      .pads_length = !mac.covers_ciphertext}),
        context_(cipher_for(keys.key.size()), direction, keys.key, keys.iv.view().data()),
        mac_(mac, keys.mac) {}

  void seal(uint32_t sequence, std::span<uint8_t> packet, Insert insert) override {
    auto plain = packet.first(packet.size() - form().tag);
    mac_.begin(sequence);
    if (mac_.algorithm().covers_ciphertext) {
      context_.run(plain.subspan(length_size), length_size, insert);
      mac_.add(plain);
    } else {
      // Here the MAC covers the plaintext, so it is computed before encryption. The insert is
      // added from its own memory, because its place in the packet is still unfilled.
      mac_.add(plain.first(insert.at));
      mac_.add(insert.bytes);
      mac_.add(plain.subspan(insert.at + insert.bytes.size()));
      context_.run(plain, 0, insert);
    }
    mac_.finish(packet.last(form().tag).data());
  }

  uint32_t read_length(uint32_t, uint8_t* packet) override {
    // Decrypts in place and moves the stream on, so a second call for one packet would garble it
    // and those after it.
    if (!mac_.algorithm().covers_ciphertext) context_.run({packet, form().head});
    return length_at(packet);
  }

  bool open(uint32_t sequence, std::span<uint8_t> packet) override {
    auto body = packet.first(packet.size() - form().tag);
    bool first_tag_then_text = mac_.algorithm().covers_ciphertext;
    if (!first_tag_then_text) context_.run(body.subspan(form().head));  // read_length() decrypted the head
    mac_.begin(sequence);
    mac_.add(body);
    // On false, the packet is already decrypted if its MAC covers the plaintext, and still
    // encrypted otherwise.
    if (!mac_.finish_and_compare(packet.last(form().tag))) return false;
    if (first_tag_then_text) context_.run(body.subspan(length_size));
    return true;
  }

 private:
  static const EVP_CIPHER* cipher_for(size_t key_size) {
    return key_size == 32 ? EVP_aes_256_ctr() : key_size == 24 ? EVP_aes_192_ctr() : EVP_aes_128_ctr();
  }

  Context context_;
  Mac mac_;
};

// Gives the ciphers the one signature that the table needs. AesCtr alone uses `mac`, which must
// not be null for it.
template <class Cipher>
std::unique_ptr<PacketCipher> make(Direction direction, const DirectionKeys& keys, const MacAlgorithm* mac) {
  if constexpr (std::is_same_v<Cipher, AesCtr>)
    return std::make_unique<AesCtr>(direction, keys, *mac);
  else
    return std::make_unique<Cipher>(direction, keys);
}

// The sizes must fit the constructors: 64 bytes are ChaChaPoly's two keys of 32, and 12 fill
// AesGcm's nonce.
constexpr CipherAlgorithm ciphers[] = {
    {"chacha20-poly1305@openssh.com", 0, 64, false, make<ChaChaPoly>},
    {"aes256-gcm@openssh.com", 12, 32, false, make<AesGcm>},
    {"aes256-ctr", 16, 32, true, make<AesCtr>},
    {"aes192-ctr", 16, 24, true, make<AesCtr>},
    {"aes128-ctr", 16, 16, true, make<AesCtr>},
};

}  // namespace

std::span<const CipherAlgorithm> cipher_algorithms() { return ciphers; }

std::unique_ptr<PacketCipher> make_no_cipher() { return std::make_unique<NoCipher>(); }

}  // namespace vostel::wire::ssh
