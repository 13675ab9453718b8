#pragma once

#include "base/log.h"
#include "rt/threads.h"
#include "sessions/files/file_session.h"

namespace vostel::sessions {

/// A command's name in the log, and the text before its errors.
struct Words {
  std::string_view command, failure;
};

/// Turns a result into a command's answer and logs an error. `subject` says in the log what the command
/// worked on.
template <class T>
Result<T> answer(const Words& words, std::string_view subject, SftpResult<T> result) {
  return with_error(std::move(result), [&](const SftpError& error) {
    constexpr Log log{"vostel_lib::sftp::commands"};
    Error why = error;
    log.error("[SFTP] Command: {} failed for {}: {}", words.command, subject, why.text);
    return Error{std::string(words.failure) + why.text, {}, why.kind};
  });
}

/// Runs `work(files)` with a session's files and answers with its result.
template <class Work, class Done = std::invoke_result_t<Work, std::shared_ptr<Files>>::value_type>
Task<Result<typename Done::value_type>> answer_with(const FileSessions& sessions, std::string session_id,
                                                    Words words, Work work) {
  std::string subject = "session " + session_id;
  constexpr Log log{"vostel_lib::sftp::commands"};
  log.debug("[SFTP] Command: {} for {}", words.command, subject);
  auto session = sessions.find(session_id);
  if (!session) co_return answer(words, subject, Done(std::unexpect, std::move(session.error())));
  co_return answer(words, subject, co_await rt::on(file_strand(), work((*session)->files())));
}

}  // namespace vostel::sessions
