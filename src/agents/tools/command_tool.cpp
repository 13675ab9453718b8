#include "agents/rules/visible_text.h"
#include "agents/tools/toolbox.h"
#include "base/text.h"

namespace vostel::agents {
namespace {

constexpr size_t longest_command = 64 * 1024;  // Linux accepts 128 KiB in one argument, with all quotes
constexpr uint64_t usual_limit = 60, longest_limit = 600;  ///< seconds

}  // namespace

Task<ToolResult> run_command(Toolbox& box, Agent agent, RunCommandArgs args) {
  std::string command(trimmed(args.command));
  if (command.empty()) co_return tool_error("The command is empty.");
  if (command.size() > longest_command) co_return tool_error("The command is too long.");
  // The server would close the connection, which other calls use, too.
  if (command.contains('\0')) co_return tool_error("The command cannot contain a NUL character.");
  auto server = box.find_server(agent, args.server);
  if (!server) co_return tool_error(std::move(server.error().text));
  std::chrono::seconds limit(
      std::clamp<uint64_t>(args.timeout_seconds.value_or(usual_limit), 1, longest_limit));

  Errand errand{std::move(agent), std::move(*server), ActivityKind::command, visible_text(command)};
  auto question = errand.question(ApprovalKind::command);
  auto run = [&box, command, limit](Errand& errand) -> Task<ActionResult> {
    auto prepared = co_await box.connections.prepare(errand.agent, errand.server.id);
    if (!prepared) co_return ActionResult::failed(std::move(prepared.error().text));
    auto connection = std::move(*prepared);
    auto start = [&](auto& connection) -> Task<Result<ActionResult, connect::RemoteFailure>> {
      // Rights may have changed since the decision. From here on, nothing waits any more.
      if (auto allowed = box.errands.begin(errand); !allowed)
        co_return ActionResult::failed(std::move(allowed.error().text));
      co_return co_await run_and_tell(connection, command, limit);
    };
    // What the user has approved begins at once. If it had to wait, an agent could choose the moment.
    std::optional<Permits::Permit> permit;
    if (errand.unasked) permit.emplace(co_await connection->commands().take());
    connection->touch();
    auto& programs = connection->programs();
    auto result = errand.unasked ? co_await programs.run(start) : co_await programs.run_at_once(start);
    connection->touch();
    if (result) co_return std::move(*result);
    connection->note_failure(result.error());
    bool no_channel = result.error().kind == connect::RemoteFailure::Kind::no_channel;
    co_return ActionResult::failed(
        (no_channel ? "Could not open a channel: " : "Could not start the command: ") + result.error().text);
  };
  co_return co_await box.errands.carry_out(std::move(errand), action::Command{std::move(command)},
                                           std::move(question), std::move(run));
}

}  // namespace vostel::agents
