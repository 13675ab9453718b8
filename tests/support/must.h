#pragma once

#include <stdexcept>

#include "base/result.h"

namespace vostel::test {

/// Returns a Result's value. An error ends the test or the benchmark and is printed in full.
template <class T, class E>
T must(std::expected<T, E> result) {
  if (!result) {
    vostel::Error error = std::move(result).error();
    throw std::runtime_error(error.detail.empty() ? error.text : error.detail);
  }
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}

}  // namespace vostel::test
