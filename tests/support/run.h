#pragma once

#include "rt/threads.h"

namespace vostel::test {
using rt::run;
}  // namespace vostel::test
