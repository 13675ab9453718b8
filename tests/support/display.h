#pragma once

namespace vostel::test {

/// Makes sure that windows can be opened. Without a display, starts a virtual one that ends with this
/// process.
void need_display();

}  // namespace vostel::test
