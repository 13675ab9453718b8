#pragma once

#include <boost/describe.hpp>
#include <boost/mp11.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "wire/keys/blob.h"

namespace vostel::wire::ssh {

/// The messages of sign-in (RFC 4252, 4256) and of channels (RFC 4254), each a struct whose members are in
/// the order in which they are sent. `write` and `read` convert them. Texts and bytes that were read are
/// views into the message.
///
///     transport.send([&](BlobWriter& out) { write(out, ChannelEof{channel}); });
///     auto eof = read<ChannelEof>(message);

// Sign-in
struct ServiceRequest {
  static constexpr uint8_t number = 5;
  std::string_view service;
};
BOOST_DESCRIBE_STRUCT(ServiceRequest, (), (service))

struct ServiceAccept {
  static constexpr uint8_t number = 6;
  std::string_view service;
};
BOOST_DESCRIBE_STRUCT(ServiceAccept, (), (service))

struct SignInRequest {  ///< followed by the fields of the method
  static constexpr uint8_t number = 50;
  std::string_view user;
  std::string_view service;
  std::string_view method;
};
BOOST_DESCRIBE_STRUCT(SignInRequest, (), (user, service, method))

struct SignInFailure {
  static constexpr uint8_t number = 51;
  std::string_view remaining_methods;  ///< joined by commas
  bool partial_success;
};
BOOST_DESCRIBE_STRUCT(SignInFailure, (), (remaining_methods, partial_success))

struct SignInSuccess {
  static constexpr uint8_t number = 52;
};
BOOST_DESCRIBE_STRUCT(SignInSuccess, (), ())

struct SignInBanner {
  static constexpr uint8_t number = 53;
  std::string_view text;
  std::string_view language;
};
BOOST_DESCRIBE_STRUCT(SignInBanner, (), (text, language))

// The number 60 means something else for each method.
struct KeyAccepted {
  static constexpr uint8_t number = 60;
  std::string_view algorithm;
  ByteView key;
};
BOOST_DESCRIBE_STRUCT(KeyAccepted, (), (algorithm, key))

struct PasswordChangeRequest {
  static constexpr uint8_t number = 60;
  std::string_view prompt;
  std::string_view language;
};
BOOST_DESCRIBE_STRUCT(PasswordChangeRequest, (), (prompt, language))

struct PromptsRequest {  ///< followed by this many pairs: a text, and whether its answer may be shown
  static constexpr uint8_t number = 60;
  std::string_view name;
  std::string_view instruction;
  std::string_view language;
  uint32_t prompts;
};
BOOST_DESCRIBE_STRUCT(PromptsRequest, (), (name, instruction, language, prompts))

struct PromptsResponse {  ///< followed by this many texts
  static constexpr uint8_t number = 61;
  uint32_t answers;
};
BOOST_DESCRIBE_STRUCT(PromptsResponse, (), (answers))

// The connection as a whole
struct GlobalRequest {
  static constexpr uint8_t number = 80;
  std::string_view name;
  bool wants_reply;
};
BOOST_DESCRIBE_STRUCT(GlobalRequest, (), (name, wants_reply))

struct RequestSuccess {
  static constexpr uint8_t number = 81;
};
BOOST_DESCRIBE_STRUCT(RequestSuccess, (), ())

struct RequestFailure {
  static constexpr uint8_t number = 82;
};
BOOST_DESCRIBE_STRUCT(RequestFailure, (), ())

// Channels. `channel` is always the receiver's number for it.
struct ChannelOpen {  ///< followed by the fields of the type
  static constexpr uint8_t number = 90;
  std::string_view type;
  uint32_t sender;  ///< the sender's own number for the channel
  uint32_t window;
  uint32_t largest_packet;
};
BOOST_DESCRIBE_STRUCT(ChannelOpen, (), (type, sender, window, largest_packet))

struct ChannelOpenConfirmation {
  static constexpr uint8_t number = 91;
  uint32_t channel;
  uint32_t sender;
  uint32_t window;
  uint32_t largest_packet;
};
BOOST_DESCRIBE_STRUCT(ChannelOpenConfirmation, (), (channel, sender, window, largest_packet))

struct ChannelOpenFailure {
  static constexpr uint8_t number = 92;
  static constexpr uint32_t administratively_prohibited = 1, connect_failed = 2, unknown_channel_type = 3;
  uint32_t channel;
  uint32_t reason;
  std::string_view description;
  std::string_view language;
};
BOOST_DESCRIBE_STRUCT(ChannelOpenFailure, (), (channel, reason, description, language))

struct ChannelWindowAdjust {
  static constexpr uint8_t number = 93;
  uint32_t channel;
  uint32_t more;
};
BOOST_DESCRIBE_STRUCT(ChannelWindowAdjust, (), (channel, more))

struct ChannelData {
  static constexpr uint8_t number = 94;
  uint32_t channel;
  ByteView data;
};
BOOST_DESCRIBE_STRUCT(ChannelData, (), (channel, data))

struct ChannelExtendedData {
  static constexpr uint8_t number = 95;
  uint32_t channel;
  uint32_t type;
  ByteView data;
};
BOOST_DESCRIBE_STRUCT(ChannelExtendedData, (), (channel, type, data))

struct ChannelEof {
  static constexpr uint8_t number = 96;
  uint32_t channel;
};
BOOST_DESCRIBE_STRUCT(ChannelEof, (), (channel))

struct ChannelClose {
  static constexpr uint8_t number = 97;
  uint32_t channel;
};
BOOST_DESCRIBE_STRUCT(ChannelClose, (), (channel))

struct ChannelRequest {  ///< followed by the fields of the request
  static constexpr uint8_t number = 98;
  uint32_t channel;
  std::string_view name;
  bool wants_reply;
};
BOOST_DESCRIBE_STRUCT(ChannelRequest, (), (channel, name, wants_reply))

struct ChannelSuccess {
  static constexpr uint8_t number = 99;
  uint32_t channel;
};
BOOST_DESCRIBE_STRUCT(ChannelSuccess, (), (channel))

struct ChannelFailure {
  static constexpr uint8_t number = 100;
  uint32_t channel;
};
BOOST_DESCRIBE_STRUCT(ChannelFailure, (), (channel))

namespace detail {
inline void put(BlobWriter& out, bool value) { out.boolean(value); }
inline void put(BlobWriter& out, uint32_t value) { out.u32(value); }
inline void put(BlobWriter& out, std::string_view value) { out.string(value); }
inline void put(BlobWriter& out, ByteView value) { out.string(value); }
inline void take(BlobReader& in, bool& value) { value = in.boolean(); }
inline void take(BlobReader& in, uint32_t& value) { value = in.u32(); }
inline void take(BlobReader& in, std::string_view& value) { value = in.text(); }
inline void take(BlobReader& in, ByteView& value) { value = in.string(); }

template <class Struct, class Visit>
void for_each_member(Visit&& visit) {
  using Members = boost::describe::describe_members<Struct, boost::describe::mod_public>;
  boost::mp11::mp_for_each<Members>([&](auto member) { visit(member.pointer); });
}
}  // namespace detail

/// Writes only the members, for example the fields that follow a ChannelRequest.
template <class Struct>
void write_members(BlobWriter& out, const Struct& value) {
  detail::for_each_member<Struct>([&](auto member) { detail::put(out, value.*member); });
}

template <class Message>
void write(BlobWriter& out, const Message& message) {
  out.u8(Message::number);
  write_members(out, message);
}

/// Reads only the members; `in.ok()` says whether all of them were there.
template <class Struct>
Struct read_members(BlobReader& in) {
  Struct value{};
  detail::for_each_member<Struct>([&](auto member) { detail::take(in, value.*member); });
  return value;
}

/// Reads a message whose number has been read already. Returns nothing if it is too short.
template <class Message>
std::optional<Message> read(BlobReader& in) {
  auto message = read_members<Message>(in);
  if (!in.ok()) return std::nullopt;
  return message;
}

}  // namespace vostel::wire::ssh
