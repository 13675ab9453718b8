#pragma once

#include <string>
#include <string_view>

#include "bridge/events.h"

namespace vostel::desk {

/// The name of the message handler that pages call.
inline constexpr char bridge_name[] = "vostel";

/// Returns the script that adds these two functions to a page. It must run before the page's own scripts:
///
///     window.__VOSTEL__ = {
///       invoke(command: string, args?: object): Promise<unknown>,   // rejects with the error text
///       listen(event: string, handler: (payload) => void): () => void,   // returns a function to end it
///     }
///
/// A call is sent as one text: the key, the command's name, a line feed, and the arguments as JSON. Only
/// scripts that we inject into a page know the key, so a frame with foreign content can't call commands.
std::string bridge_script(std::string_view key);

/// Returns the script that passes an event to a page's listeners.
std::string event_script(const bridge::Event& event);

}  // namespace vostel::desk
