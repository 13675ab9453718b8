#pragma once

#include "desk/assets.h"

namespace vostel::front {

/// The built pages, sorted by path.
std::span<const desk::Asset> assets();

}  // namespace vostel::front
