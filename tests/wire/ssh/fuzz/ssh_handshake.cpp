#include "rt/threads.h"
#include "wire/ssh/packet.h"
#include "wire/ssh/transport.h"

using namespace vostel;
using namespace vostel::wire;

namespace {

/// A server that sends the fuzzer's bytes and ignores everything it receives.
class Monologue : public ByteStream {
 public:
  explicit Monologue(Bytes words) : words_(std::move(words)) {}

  Task<Result<size_t, StreamError>> read_some(std::span<uint8_t> into) override {
    size_t count = std::min(into.size(), words_.size() - said_);
    std::copy_n(words_.begin() + said_, count, into.begin());
    said_ += count;
    co_return count;
  }
  Task<Result<void, StreamError>> write(ByteView) override { co_return Result<void, StreamError>(); }
  Task<> finish_writing() override { co_return; }
  void close() override {}

 private:
  Bytes words_;
  size_t said_ = 0;
};

}  // namespace

/// The first byte chooses the key exchange and what the server sends by itself: nothing, its identification
/// string, or also its first message as a complete packet. The rest are payloads of packets, each preceded by
/// its length in two bytes.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  ssh::TransportOptions options;
  const std::string exchange = options.algorithms.key_exchanges[data[0] % 4];
  options.algorithms.key_exchanges = {exchange};
  ByteView input(data + 1, size - 1);

  ssh::PacketWriter packets;
  packets.add_raw(as_bytes("SSH-2.0-fuzz\r\n"));
  if (data[0] & 0x40) packets.add(ssh::KeyExchangeInit::offering({}).write());
  while (input.size() >= 2) {
    size_t length = std::min<size_t>(input[0] << 8 | input[1], input.size() - 2);
    packets.add(input.subspan(2, length));
    input = input.subspan(2 + length);
  }
  auto said = packets.take();
  auto words = data[0] & 0x80 ? to_bytes(ByteView(data + 1, size - 1)) : Bytes(said.begin(), said.end());

  rt::run([](Bytes words, ssh::TransportOptions options) -> Task<> {
    auto opened =
        co_await ssh::Transport::open(std::make_unique<Monologue>(std::move(words)), std::move(options));
    if (opened) __builtin_trap();  // the fuzzer can't guess a valid signature
  }(std::move(words), std::move(options)));
  return 0;
}
