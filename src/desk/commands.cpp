#include "desk/commands.h"

#include <boost/core/demangle.hpp>

#include "base/log.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::commands"};

}  // namespace

Task<Answer> Commands::call(Caller caller, std::string name, json::value payload) const {
  auto found = bodies_.find(name);
  if (found == bodies_.end()) co_return std::unexpected("Command " + name + " not found");
  auto cancellation = co_await rt::asio::this_coro::cancellation_state;
  auto cancelled = [&] { return cancellation.cancelled() != rt::asio::cancellation_type::none; };
  try {
    co_return co_await found->second({std::move(caller), name, std::move(payload)});
  } catch (const std::exception& error) {
    if (cancelled()) throw;
    // A page would wait for ever for an answer that never comes.
    log.error("[Commands] {}: ended by an exception: {}", name, error.what());
  } catch (...) {
    if (cancelled()) throw;
    log.error("[Commands] {}: ended by an exception", name);
  }
  co_return std::unexpected("Command " + name + " failed because of an internal error");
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
