#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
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

/// What a page gets back: its result as JSON text, or an error without its detail.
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

/// What a page gets of a command's result.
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

/// One for each type of result, and not for each command.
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

/// A command as pages see it.
struct CommandShape {
  std::vector<std::pair<std::string, const record::Type*>> arguments;
  const record::Type* result;
};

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
           std::vector<std::string> keys = {}) {
    add(std::move(name), {windows,
                          std::move(keys),
                          {parameter<Parameters>()...},
                          reinterpret_cast<void (*)()>(function),
                          run<R, Parameters...>,
                          &record::type<typename detail::Given<R>::type>});
  }

  /// Whether there is such a command for the page of this window. Any thread may ask once all are added.
  bool may_call(std::string_view window, std::string_view name) const;

  /// The commands and who may call them.
  std::map<std::string, Windows> list() const;
  std::map<std::string, CommandShape> shapes() const;

  /// Runs a command to its end and always answers, whatever happens inside. Whether this caller may call it
  /// has been decided before.
  Task<Answer> call(Caller caller, std::string name, json::value payload) const;

 private:
  struct Parameter {
    enum { state, caller, argument } kind;
    const std::type_info* type = nullptr;  ///< of a state
    const record::Type* record = nullptr;  ///< of an argument
    void* (*make)() = nullptr;             ///< an argument to read into
    void (*remove)(void* argument) = nullptr;
  };
  using Function = void (*)();
  struct Command {
    Windows windows;
    std::vector<std::string> keys;
    std::vector<Parameter> parameters;
    Function function;
    /// Calls it with what the pointers lead to. Arguments are moved away before this returns.
    Task<Answer> (*run)(Function function, void* const* parameters);
    const record::Type* result;
  };
  void add(std::string name, Command command);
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

}  // namespace vostel::desk
