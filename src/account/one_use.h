#pragma once

#include <chrono>
#include <optional>
#include <utility>

namespace vostel::account {

/// What one command leaves for a later one: it can be taken once, and only in time. A new one replaces it.
template <class T>
class OneUse {
 public:
  OneUse() = default;
  OneUse(T value, std::chrono::seconds lifetime)
      : value_(std::move(value)), deadline_(std::chrono::steady_clock::now() + lifetime) {}

  /// Empties it, and gives what was there unless its time is over.
  std::optional<T> take() {
    auto value = std::exchange(value_, std::nullopt);
    if (std::chrono::steady_clock::now() >= deadline_) value.reset();
    return value;
  }

  /// What is there, in time or not; null when it is empty.
  const T* look() const { return value_ ? &*value_ : nullptr; }

 private:
  std::optional<T> value_;
  std::chrono::steady_clock::time_point deadline_;
};

}  // namespace vostel::account
