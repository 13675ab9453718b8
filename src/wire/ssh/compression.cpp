/*
 * Compresses and decompresses payloads with zlib, as one continuous stream per object. Later
 * payloads may refer back to earlier ones, so each must be processed once and in order.
 */
#include "wire/ssh/compression.h"

#include <zlib.h>

#include <new>

namespace vostel::wire::ssh {
namespace {

constexpr CompressionAlgorithm compressions[] = {
    {"none", false, false},
    {"zlib", true, false},
    {"zlib@openssh.com", true, true},
};

constexpr size_t buffer_growth = 4096;

}  // namespace

std::span<const CompressionAlgorithm> compression_algorithms() { return compressions; }

// Lives on the heap behind state_ because zlib points back to its z_stream, which must therefore
// keep its address.
struct Deflater::State {
  z_stream stream = {};
};

Deflater::Deflater() : state_(std::make_unique<State>()) {
  if (deflateInit(&state_->stream, Z_DEFAULT_COMPRESSION) != Z_OK) throw std::bad_alloc();
}

Deflater::~Deflater() { deflateEnd(&state_->stream); }

void Deflater::add(ByteView piece, bool last, Bytes& to) {
  z_stream& stream = state_->stream;
  stream.next_in = const_cast<uint8_t*>(piece.data());
  stream.avail_in = uInt(piece.size());
  do {
    size_t filled = to.size();
    to.resize(filled + buffer_growth);
    stream.next_out = to.data() + filled;
    stream.avail_out = buffer_growth;
    // The partial flush after the last piece emits what zlib still holds back, without ending the
    // stream. A full buffer may mean that more is waiting: 5000 bytes of output take two rounds,
    // 4096 and 904.
    deflate(&stream, last ? Z_PARTIAL_FLUSH : Z_NO_FLUSH);
    to.resize(to.size() - stream.avail_out);
  } while (stream.avail_out == 0);
}

struct Inflater::State {
  z_stream stream = {};
  Bytes payload;
};

Inflater::Inflater() : state_(std::make_unique<State>()) {
  if (inflateInit(&state_->stream) != Z_OK) throw std::bad_alloc();
}

Inflater::~Inflater() { inflateEnd(&state_->stream); }

std::optional<ByteView> Inflater::inflate(ByteView compressed, size_t limit) {
  z_stream& stream = state_->stream;
  Bytes& payload = state_->payload;
  stream.next_in = const_cast<uint8_t*>(compressed.data());
  stream.avail_in = uInt(compressed.size());
  size_t filled = 0;
  do {
    // Checked before the buffer grows, so a call enlarges it to at most `limit` + 4096 bytes.
    if (filled > limit) return std::nullopt;
    payload.resize(std::max(payload.size(), filled + buffer_growth));
    stream.next_out = payload.data() + filled;
    stream.avail_out = uInt(payload.size() - filled);
    int result = ::inflate(&stream, Z_PARTIAL_FLUSH);
    // Z_BUF_ERROR means that no progress was possible, as when the round before filled the buffer
    // exactly. Other results count as damage, even Z_STREAM_END.
    if (result != Z_OK && result != Z_BUF_ERROR) return std::nullopt;
    filled = payload.size() - stream.avail_out;
  } while (stream.avail_out == 0);
  if (stream.avail_in != 0 || filled > limit) return std::nullopt;
  return ByteView(payload).first(filled);
}

}  // namespace vostel::wire::ssh
