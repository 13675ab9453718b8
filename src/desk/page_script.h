#pragma once

#include <string>
#include <string_view>

#include "desk/events.h"

namespace vostel::desk {

/// The name under which pages reach us.
inline constexpr char bridge_name[] = "vostel";

/// Gives a page its two functions, before any script of its own runs:
///
///     window.__VOSTEL__ = {
///       invoke(command: string, args?: object): Promise<unknown>,   // rejects with the error text
///       listen(event: string, handler: (payload) => void): () => void,   // gives the function that ends it
///     }
///
/// A call travels as one text: the key, the command's name, a line feed, the arguments as JSON. Only scripts
/// that we put into a page know the key, so a frame with something else in it can't call.
std::string bridge_script(std::string_view key);

/// The script that hands an event to a page's listeners.
std::string event_script(const Event& event);

}  // namespace vostel::desk
