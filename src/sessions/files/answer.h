#pragma once

#include "rt/threads.h"
#include "sessions/files/file_session.h"

namespace vostel::sessions {

/// Turns a result into a command's answer. `failure` begins the text of an error.
template <class T>
Result<T> answer(std::string_view failure, SftpResult<T> result) {
  return with_error(std::move(result), [&](const SftpError& error) {
    Error why = error;
    return Error{std::string(failure) + why.text, why.text, why.kind};
  });
}

/// Runs `work(files)` with a session's files and answers with its result.
template <class Work, class Done = std::invoke_result_t<Work, std::shared_ptr<Files>>::value_type>
Task<Result<typename Done::value_type>> answer_with(const FileSessions& sessions, std::string session_id,
                                                    std::string_view failure, Work work) {
  auto session = sessions.find(session_id);
  if (!session) co_return answer(failure, Done(std::unexpect, std::move(session.error())));
  co_return answer(failure, co_await rt::on(file_strand(), work((*session)->files())));
}

}  // namespace vostel::sessions
