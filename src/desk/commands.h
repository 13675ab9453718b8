#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "record/record.h"
#include "rt/task.h"

namespace vostel::desk {

/// The window whose page made a call. A command that must know it takes one by value.
struct Caller {
  std::string window;
};

/// The windows whose pages may call a command: the main one, or the detached ones too.
enum Windows { main_window, all_windows };

/// States that come and go together. They live as long as somebody holds them.
class States {
 public:
  virtual ~States() = default;
  /// Null when there is none of this type.
  virtual void* find(const std::type_info& type) = 0;
};

/// What a page gets back: its result as JSON text, or one sentence.
using Answer = Result<std::string, std::string>;

/// The commands that pages may call by name, and the shared states that they work on.
///
/// A command is a function that carries the command's name. What it takes by reference is a shared state,
/// found by its type; what it takes by value is an argument, read from the payload under its key. It gives a
/// T, a Result<T>, or a Task of either:
///
///     Task<Result<std::vector<RemoteEntry>>> sftp_list_dir(SftpSessionManager& sftp, std::string sessionId,
///                                                          std::string path);
///     commands.add("sftp_list_dir", all_windows, sftp_list_dir, {"sessionId", "path"});
///
/// Everything here runs on the back end's thread, but for may_call().
class Commands {
 public:
  /// Makes a state known by its type; it must outlive all calls. One state for each type.
  template <class State>
  void share(State& state) {
    states_.emplace(typeid(State), &state);
  }

  /// For states that are replaced while the program runs: a call gets those that `current` gives when it
  /// begins, and holds them until it has ended.
  void share_current(std::function<std::shared_ptr<States>()> current) { current_ = std::move(current); }

  template <class R, class... Parameters>
  void add(std::string name, Windows windows, R (*function)(Parameters...),
           std::vector<std::string> keys = {});

  /// Whether there is such a command for the page of this window. Any thread may ask once all are added.
  bool may_call(std::string_view window, std::string_view name) const;

  /// The commands and who may call them.
  std::map<std::string, Windows> list() const;

  /// Runs a command to its end and always answers, whatever happens inside. Whether this caller may call it
  /// has been decided before.
  Task<Answer> call(Caller caller, std::string name, json::value payload) const;

 private:
  struct Call {
    Caller caller;
    std::string name;
    json::value payload;
    std::shared_ptr<States> states;  ///< null when there are none that change
  };
  struct Command {
    Windows windows;
    std::function<Task<Answer>(Call)> run;
  };
  void* find_state(const Call& call, const std::type_info& type) const;

  template <class R, class... Parameters>
  Task<Answer> run(R (*function)(Parameters...), const std::vector<std::string>& keys, Call call) const;

  /// The next argument, if it comes from the payload, stands under the key that `key` points to.
  template <class Parameter>
  auto argument(const Call& call, const std::string*& key) const;
  static std::string bad_argument(const Call& call, const std::string& key, const std::string& reason);
  static std::string missing_state(const Call& call, const std::type_info& type);

  std::unordered_map<std::type_index, void*> states_;
  std::function<std::shared_ptr<States>()> current_;
  std::map<std::string, Command, std::less<>> commands_;
};

namespace detail {

template <class T>
inline constexpr bool is_task = false;
template <class T>
inline constexpr bool is_task<Task<T>> = true;

template <class T>
inline constexpr bool is_result = false;
template <class T, class E>
inline constexpr bool is_result<std::expected<T, E>> = true;

template <class T>
Answer to_answer(const T& result) {
  if constexpr (is_result<T>) {
    if (!result) return std::unexpected(static_cast<Error>(result.error()).text);
    if constexpr (std::is_void_v<typename T::value_type>)
      return "null";
    else
      return record::to_text(*result);
  } else {
    return record::to_text(result);
  }
}

}  // namespace detail

template <class Parameter>
auto Commands::argument(const Call& call, const std::string*& next_key) const {
  if constexpr (std::is_reference_v<Parameter>) {
    using State = std::remove_cvref_t<Parameter>;
    auto* found = find_state(call, typeid(State));
    using Found = Result<std::reference_wrapper<State>, std::string>;
    if (!found) return Found(std::unexpected(missing_state(call, typeid(State))));
    return Found(std::ref(*static_cast<State*>(found)));
  } else if constexpr (std::same_as<Parameter, Caller>) {
    return Result<Caller, std::string>(call.caller);
  } else {
    using Read = Result<Parameter, std::string>;
    const std::string& key = *next_key++;
    auto* object = call.payload.if_object();
    auto* value = object ? object->if_contains(key) : nullptr;
    if (!value) {
      if constexpr (record::detail::is_a<Parameter, std::optional>)
        return Read(std::nullopt);
      else
        return Read(std::unexpected(
            bad_argument(call, key, "command " + call.name + " missing required key " + key)));
    }
    auto read = record::from_json<Parameter>(*value);
    if (!read) return Read(std::unexpected(bad_argument(call, key, read.error().text)));
    return Read(std::move(*read));
  }
}

template <class R, class... Parameters>
void Commands::add(std::string name, Windows windows, R (*function)(Parameters...),
                   std::vector<std::string> keys) {
  constexpr size_t keys_needed =
      (0 + ... + (std::is_reference_v<Parameters> || std::same_as<Parameters, Caller> ? 0 : 1));
  if (keys.size() != keys_needed) throw std::logic_error("each argument of " + name + " needs one key");

  commands_[std::move(name)] = {windows, [this, function, keys = std::move(keys)](Call call) {
                                  return run(function, keys, std::move(call));
                                }};
}

template <class R, class... Parameters>
Task<Answer> Commands::run(R (*function)(Parameters...), const std::vector<std::string>& keys,
                           Call call) const {
  const std::string* next_key = keys.data();
  // Braces evaluate in order, so the first bad argument is the one that is told.
  std::tuple arguments{argument<Parameters>(call, next_key)...};
  std::optional<std::string> error;
  std::apply([&](auto&... each) { ((each || error ? void() : void(error = each.error())), ...); }, arguments);
  if (error) co_return std::unexpected(std::move(*error));

  auto apply = [&](auto&... each) { return function(std::forward<Parameters>(*std::move(each))...); };
  if constexpr (detail::is_task<R>) {
    if constexpr (std::is_void_v<typename R::value_type>) {
      co_await std::apply(apply, arguments);
      co_return "null";
    } else {
      co_return detail::to_answer(co_await std::apply(apply, arguments));
    }
  } else if constexpr (std::is_void_v<R>) {
    std::apply(apply, arguments);
    co_return "null";
  } else {
    co_return detail::to_answer(std::apply(apply, arguments));
  }
}

}  // namespace vostel::desk
