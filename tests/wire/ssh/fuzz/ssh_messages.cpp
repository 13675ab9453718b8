/*
 * Feeds the same bytes to the reader of each listed SSH message and traps if a message that could
 * be read changes when it is written and read again. Input that a reader refuses is no finding, so
 * the types can be tried one after another.
 */
#include "wire/ssh/messages.h"

using namespace vostel;
using namespace vostel::wire;

namespace {

/// If the input can be read as this message, writing and reading it again must not change it.
template <class Message>
void read_and_write(ByteView input) {
  BlobReader in(input);
  auto message = ssh::read<Message>(in);
  if (!message) return;
  Bytes written, again;
  BlobWriter once(written);
  ssh::write(once, *message);
  BlobReader back(written);
  // Writing puts the message number first, but reading starts after it, so the number must be
  // taken off before the second read.
  if (back.u8() != Message::number) __builtin_trap();
  auto second = ssh::read<Message>(back);
  if (!second || !back.at_end()) __builtin_trap();
  BlobWriter twice(again);
  ssh::write(twice, *second);
  // The two written forms are compared, not the input, which may hold bytes after the message.
  if (written != again) __builtin_trap();
}

template <class... Messages>
void read_and_write_all(ByteView input) {
  (read_and_write<Messages>(input), ...);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace ssh;
  read_and_write_all<ServiceAccept, SignInRequest, SignInFailure, SignInBanner, KeyAccepted,
                     PasswordChangeRequest, PromptsRequest, GlobalRequest, ChannelOpen,
                     ChannelOpenConfirmation, ChannelOpenFailure, ChannelWindowAdjust, ChannelData,
                     ChannelExtendedData, ChannelRequest>({data, size});
  return 0;
}
