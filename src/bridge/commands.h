#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "bridge/log_line.h"
#include "record/record.h"
#include "rt/task.h"

namespace vostel::bridge {

/// The window whose page called a command. Commands that need it take a Caller by value.
struct Caller {
  std::string window;
};

/// The windows whose pages may call a command: the main one, or the detached ones too.
enum Windows { main_window, all_windows };

/// States that are created and destroyed together. They live until the last pointer to them is gone.
class States {
 public:
  virtual ~States() = default;
  /// Returns null if there is no state of this type.
  virtual void* find(const std::type_info& type) = 0;
};

/// The answer that a page gets: a command's result as JSON text, or an error without its detail.
using Answer = Result<std::string>;

namespace detail {

template <class T>
inline constexpr bool is_task = false;
template <class T>
inline constexpr bool is_task<Task<T>> = true;

template <class T>
inline constexpr bool is_result = false;
template <class T, class E>
inline constexpr bool is_result<std::expected<T, E>> = true;

/// The type that pages get for a command's return type.
template <class T>
struct Given {
  using type = T;
};
template <>
struct Given<void> {
  using type = std::nullptr_t;
};
template <class T, class E>
struct Given<std::expected<T, E>> : Given<T> {};
template <class T>
struct Given<Task<T>> : Given<T> {};

template <class T>
Answer to_answer(const T& result) {
  if constexpr (!is_result<T>) {
    return record::to_text(result);
  } else {
    if (!result) return std::unexpected(static_cast<Error>(result.error()));
    if constexpr (std::is_void_v<typename T::value_type>)
      return "null";
    else
      return record::to_text(*result);
  }
}

Task<Answer> at_once(Answer answer);

/// A template over the result type only, so that it isn't compiled for each command.
template <class T>
Task<Answer> later(Task<T> task) {
  if constexpr (std::is_void_v<T>) {
    co_await std::move(task);
    co_return "null";
  } else {
    co_return to_answer(co_await std::move(task));
  }
}
extern template Task<Answer> later(Task<void>);
extern template Task<Answer> later(Task<Result<void>>);
extern template Task<Answer> later(Task<Result<bool>>);
extern template Task<Answer> later(Task<Result<std::string>>);

}  // namespace detail

/// The commands that pages may call by name, and the shared states that they work on.
///
/// A command is a function of the same name. Its parameters by reference are shared states, found by their
/// type. Its parameters by value are arguments, read from the payload by their keys. It returns a T, a
/// Result<T>, or a Task of either:
///
///     Task<Result<std::vector<RemoteEntry>>> sftp_list_dir(SftpSessionManager& sftp, std::string sessionId,
///                                                          std::string path);
///     commands.add("sftp_list_dir", all_windows, sftp_list_dir, {"sessionId", "path"});
///
/// The log lines for these calls are in a table beside them:
///
///     commands.add_log(log, {{"sftp_list_dir", LogLine::fails, Log::Level::error,
///                             "[SFTP] Command: sftp_list_dir failed for session {sessionId}: {error}"}});
///
/// Everything except may_call() runs on the back end's thread.
class Commands {
 public:
  /// Shares a state with the commands, which find it by its type. It must outlive all calls. There can be
  /// only one state of each type.
  template <class State>
  void share(State& state) {
    states_.emplace(typeid(State), &state);
  }

  /// Shares states that are replaced while the program runs. A call uses those that `current` returns when it
  /// begins, and keeps them alive until it has ended.
  void share_current(std::function<std::shared_ptr<States>()> current) { current_ = std::move(current); }

  template <class R, class... Parameters>
  void add(std::string name, Windows windows, R (*function)(Parameters...),
           std::vector<std::string> keys = {}) {
    add(std::move(name), {windows,
                          std::move(keys),
                          {parameter<Parameters>()...},
                          reinterpret_cast<void (*)()>(function),
                          run<R, Parameters...>,
                          &record::type<typename detail::Given<R>::type>});
  }

  /// Writes these lines to the log when their commands are called. The commands must have been added. Throws
  /// if a line names a value that its command doesn't have, or one that may be secret.
  void add_log(Log log, std::initializer_list<LogLine> lines);

  /// Writes this line when one of these commands fails.
  void add_error_log(Log log, std::string_view text, std::initializer_list<std::string_view> commands);

  /// Whether this command exists and the page of this window may call it. May be called from any thread once
  /// all commands have been added.
  bool may_call(std::string_view window, std::string_view name) const;

  /// Returns the commands, and the windows that may call them.
  std::map<std::string, Windows> list() const;
  std::map<std::string, CommandShape> shapes() const;

  /// Runs a command. Always returns an answer, even if the command throws. Doesn't check whether the caller
  /// may call it; see may_call().
  Task<Answer> call(Caller caller, std::string name, json::value payload) const;

 private:
  struct Parameter {
    enum { state, caller, argument } kind;
    const std::type_info* type = nullptr;  ///< of a state
    const record::Type* record = nullptr;  ///< of an argument
    void* (*make)() = nullptr;             ///< creates an argument to read into
    void (*remove)(void* argument) = nullptr;
  };
  using Function = void (*)();
  struct Command {
    Windows windows;
    std::vector<std::string> keys;
    std::vector<Parameter> parameters;
    Function function;
    /// Calls the function with these parameters. Moves the arguments out of them before it returns.
    Task<Answer> (*run)(Function function, void* const* parameters);
    const record::Type* result;
    std::vector<std::pair<Log, LogLine>> log_lines = {};

    CommandShape shape() const;
    /// `answer` is null when the command begins.
    void write_log(LogLine::When when, const json::value& payload, const Answer* answer = nullptr) const;
  };
  void add(std::string name, Command command);

  using Argument = std::unique_ptr<void, void (*)(void* argument)>;
  Result<void*> find_state(const std::type_info& type, States* current, const std::string& command) const;
  static Result<Argument> read_argument(const Parameter& parameter, const std::string& key,
                                        const json::value& payload, const std::string& command);
  Task<Answer> run(const Command& command, Caller caller, const std::string& name,
                   const json::value& payload) const;

  template <class P>
  static Parameter parameter() {
    if constexpr (std::is_reference_v<P>)
      return {Parameter::state, &typeid(P)};
    else if constexpr (std::same_as<P, Caller>)
      return {Parameter::caller};
    else
      return {Parameter::argument, nullptr, &record::type<P>, [] { return static_cast<void*>(new P{}); },
              [](void* argument) { delete static_cast<P*>(argument); }};
  }
  template <class P>
  static P&& pass(void* parameter) {
    return static_cast<P&&>(*static_cast<std::remove_reference_t<P>*>(parameter));
  }
  template <class R, class... P>
  static Task<Answer> run(Function function, void* const* parameters) {
    return [&]<size_t... I>(std::index_sequence<I...>) {
      auto* typed = reinterpret_cast<R (*)(P...)>(function);
      if constexpr (std::is_void_v<R>) {
        typed(pass<P>(parameters[I])...);
        return detail::at_once("null");
      } else if constexpr (detail::is_task<R>) {
        return detail::later(typed(pass<P>(parameters[I])...));
      } else {
        return detail::at_once(detail::to_answer(typed(pass<P>(parameters[I])...)));
      }
    }(std::index_sequence_for<P...>());
  }

  std::unordered_map<std::type_index, void*> states_;
  std::function<std::shared_ptr<States>()> current_;
  std::map<std::string, Command, std::less<>> commands_;
};

}  // namespace vostel::bridge
