/*
 * Turns failures of the byte stream into connection errors, makes a peer's text printable, and
 * links an error to its causes so that the chain reads as one text.
 */
#include "wire/ssh/error.h"

namespace vostel::wire::ssh {
namespace {

Error::Kind kind_of(StreamError::Kind kind) {
  switch (kind) {
    case StreamError::Kind::refused:
      return Error::Kind::refused;
    case StreamError::Kind::unreachable:
      return Error::Kind::unreachable;
    case StreamError::Kind::timed_out:
      return Error::Kind::timed_out;
    case StreamError::Kind::reset:
      return Error::Kind::reset;
    case StreamError::Kind::closed:
      return Error::Kind::closed;
    case StreamError::Kind::name_not_found:
      return Error::Kind::name_not_found;
    case StreamError::Kind::other:
      break;
  }
  return Error::Kind::stream;
}

}  // namespace

std::string printable(std::string_view words) {
  constexpr size_t most = 200;
  std::string clean(words.substr(0, most));
  for (char& c : clean)
    if (c < ' ' || c > '~') c = '?';
  return clean;
}

Error::Error(const StreamError& error) : Error(kind_of(error.kind), error.reason) {}

Error Error::within(std::string outer_text) && {
  // Copies the code and the peer's text before the next line moves this error into the cause;
  // afterwards they would come from a moved-from object.
  Error outer(kind, std::move(outer_text), nullptr, code, peer_text);
  outer.cause = std::make_shared<const Error>(std::move(*this));
  return outer;
}

std::string Error::with_causes() const {
  std::string all = text;
  for (const Error* next = cause.get(); next; next = next->cause.get()) all += ": " + next->text;
  return all;
}

}  // namespace vostel::wire::ssh
