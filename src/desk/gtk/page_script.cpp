/*
 * Builds the JavaScript texts that connect a page with the program. The first sets up the page's
 * side: calls go out through a message handler, and a map in the page holds the listeners of each
 * event. The program is asked for an event when its first listener is added, and told to stop when
 * the last one goes. Event scripts then call a global function that the first text defines, so
 * they fail in a page where it hasn't run.
 */
#include "desk/gtk/page_script.h"

#include "base/encoding.h"

namespace vostel::desk {
namespace {

// A function that isn't called yet: bridge_script() appends the argument, so the key stays a local
// variable that the page's scripts can't read from the window.
constexpr std::string_view script = R"js(((key) => {
  const bridge = window.webkit.messageHandlers.vostel;
  const listeners = new Map();

  const refusal = (kind, text) => Object.assign(new Error(text), { kind, toString: () => text });

  const invoke = async (command, args = {}) => {
    // The answer always comes as an error's message. If the command refused, that's "!", the kind, and the sentence.
    const call = key + command + "\n" + JSON.stringify(args);
    const answer = await bridge.postMessage(call).catch((error) => error.message);
    if (answer?.[0] === "!") throw refusal(...answer.slice(1).split(/\n(.*)/s));
    return JSON.parse(answer);
  };

  const listen = (event, handler) => {
    const listener = { handler };
    if (!listeners.has(event)) {
      listeners.set(event, new Set());
      invoke("event.listen", { event });
    }
    listeners.get(event).add(listener);
    return () => {
      const others = listeners.get(event);
      if (!others?.delete(listener) || others.size) return;
      listeners.delete(event);
      invoke("event.unlisten", { event });
    };
  };

  const hear = (event, payload) => {
    for (const { handler } of [...(listeners.get(event) ?? [])]) {
      try {
        handler(payload);
      } catch (error) {
        reportError(error);
      }
    }
  };

  Object.defineProperty(window, "__VOSTEL__", { value: Object.freeze({ invoke, listen }) });
  Object.defineProperty(window, "__VOSTEL_HEAR__", { value: hear });
}))js";

/// A JavaScript string literal; JSON has the same syntax.
std::string literal(std::string_view text) { return json::serialize(json::string_view(text)); }

}  // namespace

std::string bridge_script(std::string_view key) { return std::string(script) + "(" + literal(key) + ");"; }

// An event "x" with the payload [1] becomes __VOSTEL_HEAR__("x",JSON.parse("[1]"));
std::string event_script(const bridge::Event& event) {
  auto begin = "__VOSTEL_HEAR__(" + literal(event.name);
  // As a text for JSON.parse() instead of an expression, in which "__proto__" would have a special meaning.
  if (auto* text = std::get_if<std::string>(&event.payload))
    return begin + ",JSON.parse(" + literal(*text) + "));";
  // Base64 has no quotes or backslashes, so it needs no escaping: the bytes 1, 2, 3 are sent as
  // "AQID".
  return begin + ",Uint8Array.fromBase64(\"" + to_base64(std::get<Bytes>(event.payload)) + "\"));";
}

}  // namespace vostel::desk
