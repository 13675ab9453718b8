#pragma once

#include <string.h>

#include <string>
#include <string_view>
#include <utility>

#include "base/bytes.h"

namespace vostel {

/// Bytes or text that must not remain in memory, in a log or in a core dump: the buffer is wiped before it is
/// freed, copies are only made by copy_of(), and formatting one prints a fixed word.
template <class Buffer>
class Secret {
 public:
  using View = std::conditional_t<std::is_same_v<Buffer, Bytes>, ByteView, std::string_view>;

  Secret() = default;
  /// Takes ownership of the buffer without copying it.
  explicit Secret(Buffer&& buffer) : buffer_(std::move(buffer)) { wipe(buffer); }
  /// Copies the content. The caller must wipe its own memory.
  static Secret copy_of(View view) { return Secret(Buffer(view.begin(), view.end())); }

  Secret(Secret&& other) noexcept : buffer_(std::move(other.buffer_)) { wipe(other.buffer_); }
  Secret& operator=(Secret&& other) noexcept {
    if (this != &other) {
      wipe(buffer_);
      buffer_ = std::move(other.buffer_);
      wipe(other.buffer_);
    }
    return *this;
  }
  ~Secret() { wipe(buffer_); }

  Secret clone() const { return copy_of(view()); }
  View view() const { return View(buffer_.data(), buffer_.size()); }
  operator View() const { return view(); }
  uint8_t* data()
    requires std::is_same_v<Buffer, Bytes>
  {
    return buffer_.data();
  }
  size_t size() const { return buffer_.size(); }
  bool empty() const { return buffer_.empty(); }

  /// Compares in a time that doesn't depend on where the difference is.
  friend bool operator==(const Secret& a, const Secret& b) {
    return equal_in_constant_time({reinterpret_cast<const uint8_t*>(a.buffer_.data()), a.size()},
                                  {reinterpret_cast<const uint8_t*>(b.buffer_.data()), b.size()});
  }

 private:
  static void wipe(Buffer& buffer) {
    buffer.resize(buffer.capacity());  // includes what an earlier, longer value left after the end
    if (!buffer.empty()) explicit_bzero(buffer.data(), buffer.size());
    buffer.clear();
  }
  Buffer buffer_;
};

using SecretBytes = Secret<Bytes>;
using SecureString = Secret<std::string>;

/// What formatting a secret prints.
inline constexpr std::string_view redacted = "[REDACTED]";
template <class Buffer>
std::string_view format_as(const Secret<Buffer>&) {
  return redacted;
}

}  // namespace vostel
