/*
 * Keeps a table of named commands and runs them for the pages of the program. call() finds the
 * command, run() builds its parameters from the caller, the states and the JSON payload, and
 * call() then repairs and logs the answer. Commands must be added before log lines can be
 * attached, because the lines are stored in the command and checked against its shape. may_call()
 * is a separate question that call() doesn't ask.
 */
#include "bridge/commands.h"

#include <boost/core/demangle.hpp>

#include "base/log.h"
#include "base/text.h"

namespace vostel::bridge {
namespace {

constexpr Log log{"vostel_lib::commands"};

}  // namespace

namespace detail {

Task<Answer> at_once(Answer answer) { co_return answer; }

template Task<Answer> later(Task<void>);
template Task<Answer> later(Task<Result<void>>);
template Task<Answer> later(Task<Result<bool>>);
template Task<Answer> later(Task<Result<std::string>>);

}  // namespace detail

void Commands::add(std::string name, Command command) {
  // Only arguments come from the payload and need a key; callers and states don't. A command with
  // the parameters caller, argument, state, argument needs exactly two keys. shape() and run()
  // index `keys` without a check and rely on this.
  auto arguments = std::ranges::count(command.parameters, Parameter::argument, &Parameter::kind);
  if (command.keys.size() != static_cast<size_t>(arguments))
    throw std::logic_error("each argument of " + name + " needs one key");
  // Adding a name again replaces the former command together with the log lines attached to it.
  commands_.insert_or_assign(std::move(name), std::move(command));
}

CommandShape Commands::Command::shape() const {
  CommandShape shape{{}, result};
  for (auto& parameter : parameters)
    if (parameter.kind == Parameter::argument)
      shape.arguments.emplace_back(keys[shape.arguments.size()], parameter.record);
  return shape;
}

void Commands::Command::write_log(LogLine::When when, const json::value& payload,
                                  const Answer* answer) const {
  // The level is tested first, so that no shape is built for a line that wouldn't be written.
  for (auto& [log, line] : log_lines)
    if (line.when == when && Log::enabled(line.level)) line.write(log, shape(), payload, answer);
}

void Commands::add_log(Log log, std::initializer_list<LogLine> lines) {
  for (auto& line : lines) {
    auto command = commands_.find(line.command);
    if (command == commands_.end()) throw std::logic_error(fmt::format("no command {} to log", line.command));
    // Checked when the line is added, so a line that doesn't fit its command is found before the
    // command is ever called.
    line.check(command->second.shape());
    command->second.log_lines.emplace_back(log, line);
  }
}

void Commands::add_error_log(Log log, std::string_view text,
                             std::initializer_list<std::string_view> commands) {
  for (auto command : commands) add_log(log, {{command, LogLine::fails, Log::Level::error, text}});
}

Result<void*> Commands::find_state(const std::type_info& type, States* current,
                                   const std::string& command) const {
  // A state shared with all calls takes precedence over one of the same type in `current`, which
  // may be null.
  if (auto shared = states_.find(type); shared != states_.end()) return shared->second;
  if (auto* state = current ? current->find(type) : nullptr) return state;
  return fail("state not managed for field `" + boost::core::demangle(type.name()) + "` on command `" +
              command + "`. Share the state before the command is used.");
}

Result<Commands::Argument> Commands::read_argument(const Parameter& parameter, const std::string& key,
                                                   const json::value& payload, const std::string& command) {
  auto refuse = [&](const std::string& reason) {
    return fail("invalid args `" + key + "` for command `" + command + "`: " + reason);
  };
  Argument argument(parameter.make(), parameter.remove);
  auto& type = *parameter.record;
  auto* object = payload.if_object();
  auto* value = object ? object->if_contains(key) : nullptr;
  if (!value) {
    // An absent optional argument keeps the value that make() gave it. A payload that isn't an
    // object counts as having no keys, so it suits commands whose arguments are all optional.
    if (type.form == record::Type::optional) return argument;
    return refuse("command " + command + " missing required key " + key);
  }
  if (auto read = type.read(type, *value, argument.get()); !read) return refuse(read.error().text);
  return argument;
}

Task<Answer> Commands::run(const Command& command, Caller caller, const std::string& name,
                           const json::value& payload) const {
  // Kept until the command has ended, even if the current states are replaced meanwhile.
  auto states = current_ ? current_() : nullptr;
  // Holds bare pointers in the order of the command's parameters. What they point to must live
  // until the command has ended, which is why `caller`, `states` and `arguments` are kept in this
  // coroutine.
  std::vector<void*> parameters;
  std::vector<Argument> arguments;
  for (auto& parameter : command.parameters) {
    if (parameter.kind == Parameter::caller) {
      parameters.push_back(&caller);
    } else if (parameter.kind == Parameter::state) {
      parameters.push_back(CO_TRY(find_state(*parameter.type, states.get(), name)));
    } else {
      // Counts only the arguments read so far, not all parameters: with caller, argument, state,
      // argument, the last one gets keys[1].
      auto& key = command.keys[arguments.size()];
      arguments.push_back(CO_TRY(read_argument(parameter, key, payload, name)));
      parameters.push_back(arguments.back().get());
    }
  }
  // Comes after all parameters have been found, so a call with an invalid argument logs no
  // beginning, only the failure that call() writes.
  command.write_log(LogLine::begins, payload);
  // Awaits the command here instead of handing its task on, which would destroy the parameters
  // while the command still uses them.
  co_return co_await command.run(command.function, parameters.data());
}

// Takes its parameters by value, because the coroutine may be suspended for longer than the
// caller's variables exist.
Task<Answer> Commands::call(Caller caller, std::string name, json::value payload) const {
  auto found = commands_.find(name);
  if (found == commands_.end()) co_return fail("Command " + name + " not found");
  auto cancellation = co_await rt::asio::this_coro::cancellation_state;
  auto cancelled = [&] { return cancellation.cancelled() != rt::asio::cancellation_type::none; };
  try {
    auto answer = co_await run(found->second, std::move(caller), name, payload);
    // Text from servers and files may be invalid UTF-8, which would break the page's JSON.
    auto& text = answer ? *answer : answer.error().text;
    // `text` refers into the answer, so this repairs the answer itself, and the log line below
    // gets the repaired text too.
    text = valid_text(std::move(text));
    found->second.write_log(answer ? LogLine::succeeds : LogLine::fails, payload, &answer);
    co_return answer;
  } catch (const std::exception& error) {
    // After a cancellation, the exception goes on to whoever awaits this call, and isn't logged as
    // an internal error. Otherwise its text goes only to the log, and the page gets a general
    // sentence.
    if (cancelled()) throw;
    // Every call needs an answer, or the page would wait for it forever.
    log.error("[Commands] {}: ended by an exception: {}", name, error.what());
  } catch (...) {
    if (cancelled()) throw;
    log.error("[Commands] {}: ended by an exception", name);
  }
  co_return fail("Command " + name + " failed because of an internal error");
}

bool Commands::may_call(std::string_view window, std::string_view name) const {
  auto found = commands_.find(name);
  if (found == commands_.end()) return false;
  // The main window may call every command in the table. A window such as "detached-1" may call
  // only those added for all windows, and a window with any other name none.
  return window == "main" || (found->second.windows == all_windows && window.starts_with("detached-"));
}

std::map<std::string, CommandShape> Commands::shapes() const {
  // Built anew at each call, so commands added later don't appear in a map that was returned
  // before.
  std::map<std::string, CommandShape> shapes;
  for (auto& [name, command] : commands_) shapes.emplace(name, command.shape());
  return shapes;
}

std::map<std::string, Windows> Commands::list() const {
  std::map<std::string, Windows> list;
  for (auto& [name, command] : commands_) list.emplace(name, command.windows);
  return list;
}

}  // namespace vostel::bridge
