/*
 * Takes an agent's tool call from its name to its result. `call_tool` looks the name up in
 * `tools`, whose entries turn the JSON arguments into the type that the tool wants and then run
 * it. Refusals come back as tool errors or failed Results, with a text that the agent can act on.
 * `call_tool` itself checks no rights: `list_servers`, `await_request` and `find_server` each do
 * so as their first step.
 */
#include "agents/tools/toolbox.h"

#include "agents/tools/file_actions.h"
#include "base/text.h"

namespace vostel::agents {
namespace {

using Run = std::function<Task<ToolResult>(Toolbox&, Agent, const json::object&)>;

template <class Args>
Run with_arguments(Task<ToolResult> (*tool)(Toolbox&, Agent, Args)) {
  // The result is a coroutine that reads `tool` from its closure and `arguments` by reference. The
  // closure stays in `tools`, and `call_tool` keeps the arguments in its own frame until the tool
  // has finished.
  return [tool](Toolbox& box, Agent agent, const json::object& arguments) -> Task<ToolResult> {
    auto args = record::from_json<Args>(arguments);
    if (!args) co_return tool_error("Invalid arguments: " + args.error().text);
    co_return co_await tool(box, std::move(agent), std::move(*args));
  };
}

const std::map<std::string, Run, std::less<>> tools{
    {"list_servers", [](Toolbox& box, Agent agent, auto&) { return list_servers(box, std::move(agent)); }},
    {"run_command", with_arguments(run_command)},
    {"await_request", with_arguments(await_request)},
    {"list_directory", with_arguments(list_directory)},
    {"read_file", with_arguments(read_file)},
    {"write_file", with_arguments(write_file)},
    {"open_terminal", with_arguments(open_terminal)},
    {"terminal_send", with_arguments(terminal_send)},
    {"terminal_read", with_arguments(terminal_read)},
    {"close_terminal", with_arguments(close_terminal)},
};

/// Compares names, ignoring the case of A to Z only.
bool same_name(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, ascii_lower, ascii_lower);
}

std::string_view word(CommandLevel level) {
  return level == CommandLevel::ask ? "ask" : level == CommandLevel::full ? "full" : "rules";
}
std::string_view word(FileAccess access) {
  return access == FileAccess::none ? "none" : access == FileAccess::read ? "read" : "read_write";
}

/// Describes a server, with its members sorted by name.
json::object described(const std::string& id, const EffectiveShare& share) {
  auto& label = share.label;
  // Rules are listed only when they decide what may run. For "ask" and "full" the list is empty
  // even if the share still has rules, as an agent could take them for a limit.
  bool by_rule = share.commands == CommandLevel::allowlist;
  return {{"commands", word(share.commands)},
          {"files", word(share.files)},
          {"files_as_root", share.filesAsRoot && share.files != FileAccess::none},
          {"hostname", label.hostname},
          {"id", id},
          {"name", label.name},
          {"port", label.port},
          {"rules", by_rule ? record::to_json(share.rules) : json::array()},
          {"team", record::to_json(label.teamName)},
          {"username", record::to_json(label.username)}};
}

Result<SharedServer> find_by_name(const Shares& shares, const std::string& text) {
  auto is_called = [name = trimmed(text)](auto& entry) { return same_name(entry.second.label.name, name); };
  auto found = std::ranges::find_if(shares, is_called);
  if (found == shares.end()) return fail("No shared server has that id or name. Call list_servers.");
  // A second match is refused instead of picking the first. With servers called "Web" and "web",
  // the text " WEB " matches both, and only an id can tell them apart.
  if (std::find_if(std::next(found), shares.end(), is_called) != shares.end())
    return fail("Several shared servers are called \"" + text + "\"; use the id from list_servers.");
  return SharedServer{found->first, found->second};
}

}  // namespace

Task<ToolResult> call_tool(Toolbox& box, Agent agent, std::string name, json::object arguments) {
  auto tool = tools.find(name);
  if (tool == tools.end()) co_return tool_error("vostel has no tool \"" + name + "\".");
  co_return co_await tool->second(box, std::move(agent), arguments);
}

Result<SharedServer> Toolbox::find_server(const Agent& agent, const std::string& text) const {
  TRY(rights.check(agent));
  SharedServer server{text, {}};
  // An id wins over a name: if one server's name equals another's id, the text means the one with
  // that id. `server` already has the text as its id, so only the share is filled in.
  if (auto share = rights.share_of(text))
    server.share = std::move(*share);
  else
    server = TRY(find_by_name(rights.shares(), text));
  if (!rights.teams().admits(server.share.label)) return fail("This server's team does not allow AI agents.");
  server.share = rights.teams().in_force(std::move(server.share));
  return server;
}

Task<ToolResult> list_servers(Toolbox& box, Agent agent) {
  if (auto live = box.rights.check(agent); !live) co_return tool_error(std::move(live.error().text));
  json::array servers;
  // Servers that a team bars are left out, in line with `find_server`, which would refuse them.
  for (auto& [id, share] : box.rights.in_force())
    if (box.rights.teams().admits(share.label)) servers.push_back(described(id, share));
  if (servers.empty())
    co_return ToolResult{
        "No servers are shared with AI agents. The user shares them in vostel's host list: right-click a "
        "host or folder › AI agent."};
  co_return ToolResult{record::indented({{"servers", std::move(servers)}})};
}

Task<ToolResult> await_request(Toolbox& box, Agent agent, AwaitArgs args) {
  if (auto live = box.rights.check(agent); !live) co_return tool_error(std::move(live.error().text));
  co_return co_await box.errands.collect(std::move(agent), std::move(args.request_id));
}

}  // namespace vostel::agents
