/*
 * Builds the tool list as JSON, anew on each call. Small helpers make one named argument each,
 * described() adds an explanation to it, and tool() joins the arguments, the required names and
 * the hints into one entry. The schemas and texts only tell agents what to send; no tool is run
 * here and no argument is checked. Defaults, such as 60 seconds for run_command, stand in the
 * descriptions alone and not in the schemas.
 */
#include "agents/mcp/catalogue.h"

#include <optional>

namespace vostel::agents {
namespace {

// An argument's name with its JSON Schema. The name is only a view, so its text must outlive the
// property, as string literals do.
struct Property {
  std::string_view name;
  json::object form;
};

// Takes and returns the property by value, so calls can be nested: described(flag("append"),
// "...") gives {"type": "boolean", "description": "..."} under the name "append".
Property described(Property property, std::string_view description) {
  property.form["description"] = description;
  return property;
}
Property text(std::string_view name) { return {name, {{"type", "string"}}}; }
Property flag(std::string_view name) { return {name, {{"type", "boolean"}}}; }
// Both bounds are inclusive. number("timeout_seconds", 1, 600) allows 1 and 600, while
// number("offset", 0) has no "maximum" at all.
Property number(std::string_view name, uint64_t least, std::optional<uint64_t> most = {}) {
  json::object form{{"type", "integer"}, {"minimum", least}};
  if (most) form["maximum"] = *most;
  return {name, std::move(form)};
}

// Chooses the hints in tool(), by what the call itself does. await_request counts as reading
// although the command it waits for may change something, since run_command, which starts that
// command, is already marked as changing.
enum class Effect { reads, changes };

// Each name in `required` has to be the name of one of the properties too, because the two lists
// go into the schema independently of each other.
json::object tool(std::string_view name, Effect effect, std::vector<std::string_view> required,
                  std::string_view description, std::vector<Property> properties) {
  json::object schema{{"type", "object"}};
  // Made even when there are no properties, so list_servers gets an empty object here. The
  // reference points into the schema, and adding "required" below may move what it refers to, so
  // it can't be used after that.
  auto& forms = schema["properties"].emplace_object();
  for (auto& property : properties) forms[property.name] = std::move(property.form);
  // Left out when empty, because older drafts of JSON Schema don't permit an empty list here.
  if (!required.empty()) schema["required"] = json::array(required.begin(), required.end());
  json::object hints{{"readOnlyHint", effect == Effect::reads}};
  // This hint has a meaning only for tools that aren't read-only, so the others go without it.
  if (effect == Effect::changes) hints["destructiveHint"] = true;
  return {{"name", name},
          {"description", description},
          {"inputSchema", std::move(schema)},
          {"annotations", std::move(hints)}};
}

}  // namespace

// The header's extern declaration makes this constant visible to other files; const alone would
// keep it local to this one. The text mentions tools by name, so renaming one below means changing
// it here too.
const std::string_view agent_instructions =
    "vostel is the user's SSH client. Through it you reach the servers the user shared with AI agents; "
    "vostel signs in to them, so you never see a password or key. Call list_servers first: it says per "
    "server whether commands run freely, by rule or only after the user agrees, and whether files are "
    "shared, and also as root. Anything that needs the user's go-ahead waits for an answer in vostel. When a "
    "tool answers with a request_id instead of a result, call await_request with it to keep waiting. A "
    "terminal from open_terminal is a tab in vostel the user can watch and take over; prefer run_command for "
    "one-off commands.";

json::array agent_tool_list() {
  using enum Effect;
  // Each tool that lists this gets its own copy, so tool() can move the schema out of its
  // properties without emptying this one for the next tool.
  auto server = described(text("server"), "The server's id or name from list_servers.");
  // Shared by the three file tools, so that agents read the same condition for root in each.
  auto as_root = described(flag("as_root"),
                           "Work as root through sudo or doas, where list_servers says files_as_root. vostel "
                           "asks the user for sudo's password when sudo wants one; you never see it.");
  // Written out by hand, since the helpers above make no "enum". It becomes a property in
  // terminal_send, where its name is added.
  json::object key{{"type", "string"},
                   {"enum",
                    {"enter", "tab", "escape", "backspace", "ctrl_c", "ctrl_d", "ctrl_z", "ctrl_l", "up",
                     "down", "right", "left"}}};
  // In each entry the first list holds the required names and the last one all arguments; whatever
  // is only in the last is optional. So write_file requires neither "content" nor
  // "content_base64", and only its description says to give one of them. The limit of read_file's
  // max_bytes, 1 << 20, is 1048576, four times the default that its description gives.
  return {
      tool("list_servers", reads, {},
           "The servers the user shared with AI agents, with what you may do on each: commands \"full\" (run "
           "freely), \"rules\" (the listed rules run freely, everything else asks the user) or \"ask\" "
           "(every command asks), and files \"none\", \"read\" or \"read_write\" (writes ask unless commands "
           "are \"full\"). With files_as_root true, the file tools also work as root when you pass as_root; "
           "writes as root always ask. While files are \"none\", ls, du, cat, head, tail and wc ask even "
           "when a rule names them.",
           {}),
      tool("run_command", changes, {"server", "command"},
           "Run one shell command on a server, without a terminal, and return its exit code, stdout and "
           "stderr. Long outputs come back with the middle left out. A command the server's share does not "
           "allow freely waits for the user's approval in vostel; a command using shell syntax (; & | > $ "
           "and the like) never matches a rule.",
           {server, described(text("command"), "The command line."),
            described(
                number("timeout_seconds", 1, 600),
                "Stop waiting after this many seconds (default 60) and ask the server to end the command. "
                "It may still be running then.")}),
      tool("await_request", reads, {"request_id"},
           "Wait for a request that answered with a request_id: the user's approval, or a command that runs "
           "long. Returns the result, or the request_id again while it still waits.",
           {text("request_id")}),
      tool("list_directory", reads, {"server"},
           "List a directory on a server (name, type, size, modification time, permissions).",
           {server, described(text("path"), "Absolute, or relative to the home directory (default \".\")."),
            as_root}),
      tool("read_file", reads, {"server", "path"},
           "Read a file on a server. Text comes back as UTF-8, anything else as base64.",
           {server, text("path"), described(number("offset", 0), "Start at this byte."),
            described(number("max_bytes", 1, 1 << 20), "Read at most this much (default 262144)."), as_root}),
      tool("write_file", changes, {"server", "path"},
           "Write a file on a server, replacing it or appending to it. Asks the user unless commands on the "
           "server are \"full\"; as root it always asks. Give the content as text or as base64.",
           {server, text("path"), described(text("content"), "The content as text."),
            described(text("content_base64"), "The content as base64, for bytes that are not text."),
            described(flag("append"), "Add to the end instead of replacing the file."), as_root}),
      tool("open_terminal", changes, {"server"},
           "Open an interactive terminal on a server, as a tab in vostel the user can watch and take over. "
           "Returns a terminal_id for terminal_send, terminal_read and close_terminal.",
           {server}),
      tool("terminal_send", changes, {"terminal_id"},
           "Type into a terminal from open_terminal: text, then a named key, then Enter if asked. A line "
           "break in the text is Enter. Input the share does not allow freely waits for the user. Read the "
           "result with terminal_read.",
           {text("terminal_id"),
            text("text"),
            {"key", key},
            described(flag("enter"), "Press Enter at the end.")}),
      tool("terminal_read", reads, {"terminal_id"},
           "What a terminal wrote since the last read, as plain text, waiting up to wait_ms for new output. "
           "That may be only the echo of your input: read again until the output has ended. With screen true "
           "it also returns the visible screen, for full-screen programs.",
           {text("terminal_id"),
            described(number("wait_ms", 0, 10000), "Wait this long for output (default 1000)."),
            flag("screen")}),
      tool("close_terminal", changes, {"terminal_id"},
           "Close a terminal from open_terminal and its tab's session.", {text("terminal_id")}),
  };
}

}  // namespace vostel::agents
