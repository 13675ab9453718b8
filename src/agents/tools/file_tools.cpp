#include "agents/rules/characters.h"
#include "agents/rules/visible_text.h"
#include "agents/tools/file_actions.h"
#include "agents/tools/root_files.h"
#include "agents/tools/toolbox.h"
#include "base/encoding.h"
#include "base/text.h"

namespace vostel::agents {
namespace {

constexpr uint64_t usual_read = 256 * 1024;
constexpr size_t longest_preview = 128 * 1024;  ///< characters; more than nearly all configuration files have

struct Use {
  std::string file;  ///< the file to open; empty if there is none
  std::function<Task<ActionResult>(const FileActions&)> run;
  /// Returns what may still be wrong right before `run`. May be empty.
  std::function<Task<Result<void>>(const FileActions&)> check = {};
};

/// Opens the login user's channel or root's.
Task<Result<FileActions>> open_files(Toolbox& box, const Errand& errand, std::string file) {
  auto connection = CO_TRY(co_await box.connections.prepare(errand.agent, errand.server.id));
  auto client = errand.as_root ? co_await open_root_files(*connection, errand, box.errands)
                               : co_await connection->open_files();
  if (!client) co_return std::unexpected(std::move(client.error()));
  FileActions files{std::move(connection), std::move(*client)};
  if (!file.empty()) CO_TRY(co_await files.require_file(std::move(file)));
  co_return std::move(files);
}

/// Finds the server and checks the path of an errand.
Result<SharedServer> find_place(const Toolbox& box, const Agent& agent, const std::string& server,
                                std::string_view path) {
  if (path.size() > longest_logged || characters(visible_text(path)).size() > longest_logged)
    return fail("The path is too long.");
  // The server would close the channel, which may interrupt other writes.
  if (path.contains('\0')) return fail("The path cannot contain a NUL character.");
  return box.find_server(agent, server);
}

Task<ActionResult> use_open(FileActions files, decltype(Use::run) run) {
  auto stay = files.connection->stay();
  auto result = co_await run(files);
  files.give_back();
  co_return result;
}

/// Runs an action on the files of a server.
Task<ToolResult> use_files(Toolbox& box, Errand errand, AgentAction action, Use use, Approval question = {},
                           Errands::Prepare prepare = {}) {
  auto act = [&box, use = std::move(use)](Errand& errand) -> Task<ActionResult> {
    auto files = co_await open_files(box, errand, use.file);
    if (!files) co_return ActionResult::failed(std::move(files.error().text));
    auto ready = use.check ? co_await use.check(*files) : Result<void>();
    if (ready) ready = box.errands.begin(errand);
    // A file that is being written has already lost its old content.
    if (ready) co_return co_await box.errands.complete(use_open(std::move(*files), use.run));
    files->give_back();
    co_return ActionResult::failed(std::move(ready.error().text));
  };
  co_return co_await box.errands.carry_out(std::move(errand), std::move(action), std::move(question),
                                           std::move(act), std::move(prepare));
}

/// Returns the bytes to write.
Result<Bytes> content_of(const WriteFileArgs& args) {
  if (!args.content && !args.content_base64)
    return fail("Give the content as content or content_base64 (an empty string writes an empty file).");
  if (args.content && args.content_base64) return fail("Give content or content_base64, not both.");
  auto bytes =
      args.content ? std::optional(to_bytes(*args.content)) : from_base64(trimmed(*args.content_base64));
  if (!bytes) return fail("content_base64 is no base64: Invalid character, length or padding");
  if (bytes->size() > FileActions::most_bytes)
    return fail(fmt::format("A write takes at most {} bytes.", FileActions::most_bytes));
  return std::move(*bytes);
}

}  // namespace

Task<ToolResult> list_directory(Toolbox& box, Agent agent, ListDirectoryArgs args) {
  std::string path = trimmed(args.path.value_or("")).empty() ? "." : *args.path;
  auto server = find_place(box, agent, args.server, path);
  if (!server) co_return tool_error(std::move(server.error().text));
  Errand errand{std::move(agent), std::move(*server), ActivityKind::listDirectory, visible_text(path),
                args.as_root};
  co_return co_await use_files(box, std::move(errand), action::ReadFiles{args.as_root},
                               {{}, [path](const FileActions& files) { return files.list(path); }});
}

Task<ToolResult> read_file(Toolbox& box, Agent agent, ReadFileArgs args) {
  auto server = find_place(box, agent, args.server, args.path);
  if (!server) co_return tool_error(std::move(server.error().text));
  uint64_t most = std::max<uint64_t>(args.max_bytes.value_or(usual_read), 1);
  Errand errand{std::move(agent), std::move(*server), ActivityKind::readFile, visible_text(args.path),
                args.as_root};
  co_return co_await use_files(
      box, std::move(errand), action::ReadFiles{args.as_root},
      {args.path, [path = args.path, offset = args.offset.value_or(0), most](const FileActions& files) {
         return files.read(path, offset, most);
       }});
}

Task<ToolResult> write_file(Toolbox& box, Agent agent, WriteFileArgs args) {
  auto content = content_of(args);
  if (!content) co_return tool_error(std::move(content.error().text));
  if (trimmed(args.path).empty()) co_return tool_error("The path is empty.");
  auto server = find_place(box, agent, args.server, args.path);
  if (!server) co_return tool_error(std::move(server.error().text));

  Errand errand{std::move(agent), std::move(*server), ActivityKind::writeFile, visible_text(args.path),
                args.as_root};
  auto question = errand.question(ApprovalKind::writeFile);
  question.size = content->size();
  if (args.append) question.append = true;
  if (is_utf8(*content)) question.preview = visible_text(shortened(as_text(*content), longest_preview));

  // The user is asked about the file to which the path leads. If a link leads elsewhere by the time of the
  // answer, nothing is written.
  auto approved = std::make_shared<std::optional<std::string>>();
  auto find_target = [path = args.path, append = bool(args.append), as_root = bool(args.as_root)](
                         const FileActions& files) { return files.find_target(path, append, as_root); };
  auto prepare = [=, &box, path = args.path](Errand& errand, Approval& question) -> Task<Result<void>> {
    auto files = CO_TRY(co_await open_files(box, errand, path));
    auto target = co_await find_target(files);
    files.give_back();
    *approved = CO_TRY(std::move(target));
    errand.detail = question.detail = visible_text(valid_text(**approved));
    co_return Result<void>();
  };
  auto check = [=](const FileActions& files) -> Task<Result<void>> {
    if (!*approved) co_return Result<void>();
    if (CO_TRY(co_await find_target(files)) == **approved) co_return Result<void>();
    co_return fail(
        fmt::format("This path no longer leads to {}, which the user has approved. Nothing was written.",
                    valid_text(**approved)));
  };
  FileActions::Write write{args.path, std::move(*content), args.append, args.as_root};
  auto run = [approved, write = std::move(write)](const FileActions& files) mutable {
    if (*approved) write.path = **approved;
    return files.write(write);
  };
  co_return co_await use_files(box, std::move(errand), action::WriteFiles{args.as_root},
                               {args.path, std::move(run), std::move(check)}, std::move(question),
                               std::move(prepare));
}

}  // namespace vostel::agents
