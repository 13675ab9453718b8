#pragma once

namespace vostel::test {

/// Makes sure that windows can be opened: where there's no display, a virtual one is started that ends with
/// this process.
void need_display();

}  // namespace vostel::test
