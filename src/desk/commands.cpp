/*
 * Finds commands by name, runs them, and finds the shared states that they ask for. call() turns a
 * result, an error or an exception into an Answer, and lets only the exceptions of a cancelled
 * call through. It doesn't consult may_call(), so its caller must have done that.
 */
#include "desk/commands.h"

#include <boost/core/demangle.hpp>

#include "base/log.h"
#include "base/text.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::commands"};

}  // namespace

Task<Answer> Commands::call(Caller caller, std::string name, json::value payload) const {
  auto found = commands_.find(name);
  if (found == commands_.end()) co_return std::unexpected("Command " + name + " not found");
  // Fetched before the try block because handlers can't contain co_await. The lambda looks at it
  // only when an exception has arrived.
  auto cancellation = co_await rt::asio::this_coro::cancellation_state;
  auto cancelled = [&] { return cancellation.cancelled() != rt::asio::cancellation_type::none; };
  try {
    auto answer = co_await found->second.run(
        {std::move(caller), name, std::move(payload), current_ ? current_() : nullptr});
    // What servers and files say needn't be text, and would break the page's JSON.
    co_return answer ? Answer(valid_text(std::move(*answer)))
                     : std::unexpected(valid_text(std::move(answer.error())));
  } catch (const std::exception& error) {
    // Whoever cancelled the call no longer needs an answer, so the exception goes on to end the
    // awaiting task too.
    if (cancelled()) throw;
    // A page would wait for ever for an answer that never comes.
    log.error("[Commands] {}: ended by an exception: {}", name, error.what());
  } catch (...) {
    if (cancelled()) throw;
    log.error("[Commands] {}: ended by an exception", name);
  }
  // The page learns only that the command failed; the exception's text stays in the log.
  co_return std::unexpected("Command " + name + " failed because of an internal error");
}

bool Commands::may_call(std::string_view window, std::string_view name) const {
  auto found = commands_.find(name);
  if (found == commands_.end()) return false;
  // "detached-2" may call what is open to all windows; a label that is neither "main" nor begins
  // with "detached-" may call nothing.
  return window == "main" || (found->second.windows == all_windows && window.starts_with("detached-"));
}

std::map<std::string, Windows> Commands::list() const {
  std::map<std::string, Windows> list;
  for (auto& [name, command] : commands_) list.emplace(name, command.windows);
  return list;
}

void* Commands::find_state(const Call& call, const std::type_info& type) const {
  auto found = states_.find(type);
  // A state from share() takes precedence over one of the same type among the call's replaceable
  // states.
  if (found != states_.end()) return found->second;
  return call.states ? call.states->find(type) : nullptr;
}

std::string Commands::bad_argument(const Call& call, const std::string& key, const std::string& reason) {
  return "invalid args `" + key + "` for command `" + call.name + "`: " + reason;
}

std::string Commands::missing_state(const Call& call, const std::type_info& type) {
  auto state = boost::core::demangle(type.name());
  return "state not managed for field `" + state + "` on command `" + call.name +
         "`. Share the state before the command is used.";
}

}  // namespace vostel::desk
