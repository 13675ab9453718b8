#pragma once

namespace vostel::platform {

/// Returns whether a screen reader is running: a program that hears what appears on the screen. Waits for the
/// desktop's buses.
bool has_screen_reader();

}  // namespace vostel::platform
