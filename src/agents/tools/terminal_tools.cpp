#include "agents/rules/visible_text.h"
#include "agents/tools/file_actions.h"
#include "agents/tools/toolbox.h"
#include "base/clock.h"

namespace vostel::agents {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto open_limit = 120s;  // the user may have to sign in
constexpr auto confirm_limit = 30s, confirmation_lasts = 300s;
constexpr auto first_look = 500ms;  // most shells show their prompt sooner
constexpr auto between_looks = 200ms;
constexpr auto settle_limit = 30s, response_limit = 3s;
/// After being calm for so long, these probably wait for input: a shell, a program that has printed a
/// question, and one that hasn't.
constexpr Clock::duration calm_prompt = 200ms, calm_question = 2s, calm_silence = 10s;

constexpr std::string_view interrupt = "\x03";
constexpr uint64_t usual_wait = 1000, longest_wait = 10'000;  ///< milliseconds
constexpr size_t longest_input = 64 * 1024;

constexpr std::string_view taken_over =
    "The user took this terminal over in vostel; it is theirs now. Open another one if you need a terminal.";

constexpr std::pair<std::string_view, std::string_view> keys[] = {
    {"enter", "\r"},    {"tab", "\t"},      {"escape", "\x1b"},  {"backspace", "\x7f"},
    {"ctrl_c", "\x03"}, {"ctrl_d", "\x04"}, {"ctrl_z", "\x1a"},  {"ctrl_l", "\x0c"},
    {"up", "\x1b[A"},   {"down", "\x1b[B"}, {"right", "\x1b[C"}, {"left", "\x1b[D"},
};

/// The result of terminal_read.
struct ReadResult {
  std::string output;
  uint64_t dropped;
  std::optional<std::string> screen;
  uint16_t cursorRow, cursorCol;
  bool alternateScreen, closed;
};
BOOST_DESCRIBE_STRUCT(ReadResult, (),
                      (output, dropped, screen, cursorRow, cursorCol, alternateScreen, closed))

struct TerminalRequest : WindowRequest {
  std::string terminalId;
};
BOOST_DESCRIBE_STRUCT(TerminalRequest, (WindowRequest), (terminalId))

/// Asks for a terminal. The response is `{ sessionId }`.
const bridge::EventOf<TerminalRequest> terminal_wanted("agents://open-terminal");
/// Asks whether the agent may keep using a terminal over the connection that it was opened with.
const bridge::EventOf<WindowRequest> keep_route("agents://confirm-route");

struct OpenedTerminal {
  std::string sessionId;
};
BOOST_DESCRIBE_STRUCT(OpenedTerminal, (), (sessionId))

/// Returns the bytes to send: the text with its line ends as Enter, then the key, then Enter.
Result<std::string> input_of(const TerminalSendArgs& args) {
  std::string input;
  for (char c : args.text.value_or("")) {
    if (c == '\n' && input.ends_with('\r')) continue;
    input += c == '\n' ? '\r' : c;
  }
  if (args.key) {
    auto key = std::ranges::find(keys, *args.key, &std::pair<std::string_view, std::string_view>::first);
    if (key == std::end(keys)) return fail("Unknown key \"" + *args.key + "\".");
    input += key->second;
  }
  if (args.enter) input += '\r';
  if (input.empty()) return fail("Nothing to send: give text, a key or enter.");
  if (input.size() > longest_input) return fail("The input is too long.");
  return input;
}

/// If the route goes through a team's hosts, the window must confirm it from time to time. If it doesn't, all
/// agents lose their terminals on the host.
Task<Result<void>> confirm_route(Toolbox& box, const Agent& agent, std::shared_ptr<AgentTerminal> terminal) {
  if (terminal->teams.empty() || Clock::now() - terminal->confirmed < confirmation_lasts)
    co_return Result<void>();
  WindowRequest request{terminal->host_id, agent.name, levels_of(box.rights.in_force(terminal->host_id))};
  auto confirmed = co_await box.window.ask<json::value>(keep_route, std::move(request), confirm_limit);
  Result<void> allowed = confirmed ? box.rights.check(agent) : std::unexpected(std::move(confirmed.error()));
  if (allowed)
    terminal->confirmed = Clock::now();
  else
    box.terminals.end([&](auto& other) { return other.host_id == terminal->host_id; });
  co_return allowed;
}

/// Waits for new output and returns it, or nothing when the terminal no longer belongs to the agent.
Task<std::optional<TerminalMirror::Reading>> look(std::shared_ptr<AgentTerminal> terminal,
                                                  std::chrono::milliseconds wait, bool with_screen) {
  if (terminal->taken_over) co_return std::nullopt;
  co_await terminal->mirror->wait_for_news(wait);
  if (terminal->taken_over) co_return std::nullopt;
  co_return terminal->mirror->read(with_screen);
}

/// What a terminal showed when the user was asked about input. The user allows it for the program that waits
/// for it there. Another one may run it as a command.
struct Seen {
  std::shared_ptr<AgentTerminal> terminal;
  rt::Mutex::Lock turn;
  Screen::Line line = {};
  uint64_t inputs = 0;

  /// Input may already be on its way when the screen still looks the same.
  bool is_current(const sessions::Terminal& session) const {
    return inputs == session.inputs() && line == terminal->mirror->cursor_line();
  }
};

/// Waits until the terminal shows what the host has printed by now.
Task<> catch_up(std::shared_ptr<sessions::Terminal> session) {
  if (auto connection = session->connection()) co_await connection->ssh().catch_up(response_limit);
  co_await rt::sleep_for(between_looks);  // output comes right after the server's response
}

/// Waits until the terminal shows the results of all earlier input, such as the next prompt. If the user were
/// asked sooner, they would allow something that can't be sent any more.
Task<Result<Seen>> settle(std::shared_ptr<AgentTerminal> terminal,
                          std::shared_ptr<sessions::Terminal> session) {
  Seen seen{terminal, co_await terminal->question->lock()};
  auto& mirror = *terminal->mirror;
  auto latest = Clock::now() + settle_limit;
  while (session && session->connection() && !mirror.ended()) {
    seen.inputs = session->inputs();
    co_await catch_up(session);
    Clock::duration needed;
    for (;; co_await rt::sleep_for(between_looks)) {
      seen.line = mirror.cursor_line();
      needed = seen.line.takes_pastes ? calm_prompt : seen.line.text.empty() ? calm_silence : calm_question;
      if (mirror.calm() >= needed || Clock::now() >= latest || mirror.ended()) break;
    }
    if (seen.is_current(*session) && mirror.calm() >= std::min(needed, calm_question)) co_return seen;
    if (Clock::now() >= latest)
      co_return fail(
          "This terminal keeps changing, so the user was not asked. Read it with terminal_read, and try "
          "again "
          "when it waits for input.");
  }
  co_return fail("This terminal was closed.");
}

/// Asks the window to open a terminal, and assigns it to the agent.
Task<ActionResult> begin_terminal(Toolbox& box, Errand& errand) {
  auto& host_id = errand.server.id;
  auto place = box.terminals.reserve(errand.agent.id);
  if (!place) co_return ActionResult::failed(std::move(place.error().text));
  TerminalRequest request{{host_id, errand.agent.name, levels_of(errand.server.share)}, *errand.terminal_id};
  auto opened = co_await box.window.ask<OpenedTerminal>(terminal_wanted, std::move(request), open_limit);
  if (!opened) co_return ActionResult::failed(std::move(opened.error().text));

  AgentTerminal terminal{.id = *errand.terminal_id,
                         .session_id = std::move(opened->sessionId),
                         .host_id = host_id,
                         .host_name = errand.server.share.label.name,
                         .agent = errand.agent,
                         .teams = box.connections.teams_of(host_id)};
  co_await box.terminals.set_usual_size(terminal.session_id);
  auto session = box.terminals.session_of(terminal);
  if (auto allowed = box.errands.begin(errand); !allowed) {
    if (session) (void)co_await session->disconnect();
    co_return ActionResult::failed(std::move(allowed.error().text));
  }
  if (session && session->connection()->input().hostEntryId != host_id)
    co_return ActionResult::failed("Unexpected answer from vostel: a terminal on another server");
  auto added = box.terminals.add(std::move(terminal));
  if (!added) co_return ActionResult::failed(std::move(added.error().text));
  // The output so far is already on the screen.
  bool is_blank = session->history().chunks().empty();
  auto seen = co_await look(*added, is_blank ? first_look : 0ms, true);
  json::value screen = seen ? json::value(json::string(*seen->screen)) : json::value(nullptr);
  co_return ActionResult{
      {record::indented({{"screen", std::move(screen)}, {"terminal_id", *errand.terminal_id}})}};
}

}  // namespace

Task<ToolResult> open_terminal(Toolbox& box, Agent agent, ServerArgs args) {
  auto server = box.find_server(agent, args.server);
  if (!server) co_return tool_error(std::move(server.error().text));
  Errand errand{std::move(agent), std::move(*server), ActivityKind::terminalOpen, "", false, new_id()};
  co_return co_await box.errands.carry_out(std::move(errand), action::OpenTerminal{}, {},
                                           [&box](Errand& errand) { return begin_terminal(box, errand); });
}

Task<ToolResult> terminal_send(Toolbox& box, Agent agent, TerminalSendArgs args) {
  auto found = box.terminals.find(args.terminal_id, agent);
  if (!found) co_return tool_error(std::move(found.error().text));
  auto terminal = std::move(*found);
  auto usable = [terminal]() -> Result<void> {
    if (terminal->taken_over) return fail(std::string(taken_over));
    if (terminal->mirror->ended()) return fail("This terminal was closed.");
    return {};
  };
  auto ready = usable();
  if (ready) ready = co_await confirm_route(box, agent, terminal);
  if (ready) ready = usable();  // the state may have changed while the window responded
  if (!ready) co_return tool_error(std::move(ready.error().text));
  auto input = input_of(args);
  if (!input) co_return tool_error(std::move(input.error().text));
  auto server = box.find_server(agent, terminal->host_id);
  if (!server) co_return tool_error(std::move(server.error().text));

  auto visible = visible_input(*input);
  Errand errand{
      std::move(agent), std::move(*server), ActivityKind::terminalInput, std::move(visible.text), false,
      terminal->id};
  auto question = errand.question(ApprovalKind::terminalInput);
  question.keys = std::move(visible.keys);
  auto seen = std::make_shared<std::optional<Seen>>();
  Errands::Prepare prepare;
  if (*input != interrupt)
    prepare = [&box, terminal, seen, usable](Errand&, Approval& question) -> Task<Result<void>> {
      auto settled = co_await settle(terminal, box.terminals.session_of(*terminal));
      CO_TRY(usable());
      *seen = CO_TRY(std::move(settled));
      if (!(*seen)->line.takes_pastes) question.noPrompt = true;
      auto [before, after] = terminal->mirror->typed();
      question.before = visible_text(before);
      question.after = visible_text(after);
      co_return Result<void>();
    };
  auto send = [&box, terminal, seen, input = *input](Errand& errand) -> Task<ActionResult> {
    auto session = box.terminals.session_of(*terminal);
    if (*seen && session) {
      // If the program has ended meanwhile, its shell's prompt may still be on its way.
      co_await catch_up(session);
      if (auto allowed = box.errands.begin(errand); !allowed)
        co_return ActionResult::failed(std::move(allowed.error().text));
    }
    if (terminal->taken_over) co_return ActionResult::failed(std::string(taken_over));
    if (!session)
      co_return ActionResult::failed("Could not send: Session not found: " + terminal->session_id);
    if (*seen && !(*seen)->is_current(*session))
      co_return ActionResult::failed(
          "The terminal has changed since the user was asked, so nothing was sent. Read it with "
          "terminal_read before you try again.");
    bool by_rule = errand.unasked && errand.server.share.commands != CommandLevel::full;
    if (by_rule && session->is_in_users_hands())
      co_return ActionResult::failed("The user has just typed in this terminal. Try again.");
    auto sent = co_await session->write(SecretBytes(to_bytes(input)));
    if (!sent) co_return ActionResult::failed("Could not send: " + sent.error().text);
    co_return ActionResult{{"Sent. Read the output with terminal_read."}};
  };
  auto session = box.terminals.session_of(*terminal);
  action::TerminalInput action{std::move(*input), session && session->is_in_users_hands()};
  co_return co_await box.errands.carry_out(std::move(errand), std::move(action), std::move(question),
                                           std::move(send), std::move(prepare));
}

Task<ToolResult> terminal_read(Toolbox& box, Agent agent, TerminalReadArgs args) {
  auto terminal = box.terminals.find(args.terminal_id, agent);
  if (!terminal) co_return tool_error(std::move(terminal.error().text));
  if (auto server = box.find_server(agent, (*terminal)->host_id); !server)
    co_return tool_error(std::move(server.error().text));
  if (!(*terminal)->taken_over && !(*terminal)->mirror->ended())
    if (auto confirmed = co_await confirm_route(box, agent, *terminal); !confirmed)
      co_return tool_error(std::move(confirmed.error().text));
  std::chrono::milliseconds wait(std::min(args.wait_ms.value_or(usual_wait), longest_wait));
  auto read = co_await look(*terminal, wait, args.screen);
  if (!read) co_return tool_error(std::string(taken_over));
  ReadResult result{
      std::move(read->output), read->dropped, std::move(read->screen), read->cursor.row, read->cursor.column,
      read->alternate_screen,  read->ended};
  co_return ToolResult{record::indented(record::to_json(result))};
}

Task<ToolResult> close_terminal(Toolbox& box, Agent agent, TerminalArgs args) {
  auto found = box.terminals.find(args.terminal_id, agent);
  if (!found) co_return tool_error(std::move(found.error().text));
  auto terminal = std::move(*found);
  auto session = box.terminals.session_of(*terminal);
  // What the user has started there goes on in the tab. An idle shell doesn't need to.
  bool is_users =
      terminal->taken_over || (session && session->is_in_users_hands() && session->runs_program());
  if (is_users)
    box.terminals.end([&](auto& other) { return other.id == terminal->id; });
  else
    box.terminals.remove(terminal->id);
  ActivityEntry entry{.at = now_ms(),
                      .agentId = agent.id,
                      .agentName = agent.name,
                      .hostId = terminal->host_id,
                      .hostName = terminal->host_name,
                      .kind = ActivityKind::terminalClose,
                      .terminalId = terminal->id};
  box.activity.record(std::move(entry));  // recorded first, as the agent may disconnect meanwhile
  if (session && !is_users) (void)co_await session->disconnect();
  co_return ToolResult{"Closed."};
}

}  // namespace vostel::agents
