#pragma once

namespace vostel::test {

/// A host whose name server says nothing for five seconds, and then that there is no such host. For a test
/// program that uses this.
extern const char* const silent_name;

}  // namespace vostel::test
