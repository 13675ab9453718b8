#pragma once

#include <array>
#include <bit>
#include <boost/describe.hpp>
#include <boost/mp11.hpp>
#include <concepts>
#include <optional>

#include "base/bytes.h"

namespace vostel::crypto {

/// Writes the fields that a MAC or a signature covers. Different lists of fields never produce the same
/// bytes.
///
/// | field           | bytes                                              |
/// |-----------------|----------------------------------------------------|
/// | text            | its length as `Length`, then its UTF-8 bytes       |
/// | integer, bool   | in its own width                                   |
/// | `std::optional` | one byte, 0 when absent, else 1 and the value      |
template <std::endian Order, std::unsigned_integral Length>
class Fields {
 public:
  template <class... Values>
  Fields& add(const Values&... values) {
    (put(values), ...);
    return *this;
  }
  /// Adds all members of a described struct in their order, except one named `mac`.
  template <class Row>
  Fields& add_members_of(const Row& row) {
    using Members = boost::describe::describe_members<Row, boost::describe::mod_public>;
    boost::mp11::mp_for_each<Members>([&](auto member) {
      if (std::string_view(member.name) != "mac") put(row.*member.pointer);
    });
    return *this;
  }
  const Bytes& bytes() const { return bytes_; }

 private:
  void put(std::string_view text) {
    put(static_cast<Length>(text.size()));
    append(bytes_, as_bytes(text));
  }
  void put(std::integral auto number) {
    if constexpr (Order != std::endian::native) number = std::byteswap(number);
    auto raw = std::bit_cast<std::array<uint8_t, sizeof number>>(number);
    append(bytes_, raw);
  }
  template <class T>
  void put(const std::optional<T>& value) {
    put(value.has_value());
    if (value) put(*value);
  }
  Bytes bytes_;
};

/// The rows that only this device writes.
using RowFields = Fields<std::endian::big, uint32_t>;
/// For signatures that other devices and servers verify.
using SignedFields = Fields<std::endian::little, uint64_t>;

}  // namespace vostel::crypto
