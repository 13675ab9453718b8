#pragma once

namespace vostel::test {

/// Makes sure that windows can be opened: on a virtual display, which ends with this process.
void need_display();

}  // namespace vostel::test
