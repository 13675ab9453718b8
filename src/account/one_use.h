#pragma once

#include <chrono>
#include <optional>
#include <utility>

namespace vostel::account {

/// A value that one command leaves for a later one. It can be taken once, before its deadline. A new value
/// replaces it.
template <class T>
class OneUse {
 public:
  OneUse() = default;
  OneUse(T value, std::chrono::seconds lifetime)
      : value_(std::move(value)), deadline_(std::chrono::steady_clock::now() + lifetime) {}

  /// Takes the value. Returns nothing if its deadline has passed.
  std::optional<T> take() {
    auto value = std::exchange(value_, std::nullopt);
    if (std::chrono::steady_clock::now() >= deadline_) value.reset();
    return value;
  }

  /// The value, even after its deadline; null when there is none.
  const T* look() const { return value_ ? &*value_ : nullptr; }

 private:
  std::optional<T> value_;
  std::chrono::steady_clock::time_point deadline_;
};

}  // namespace vostel::account
