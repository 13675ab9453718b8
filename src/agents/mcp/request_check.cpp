/*
 * Judges a request by its head alone and takes the access key from it. The checks stop at the
 * first failure: path, then origin, then host.
 */
#include "agents/mcp/request_check.h"

#include <fmt/format.h>

#include <algorithm>
#include <boost/beast/core/string.hpp>

namespace vostel::agents {
namespace {

/// Removes blanks and tabs from both ends.
std::string_view trimmed(std::string_view text) {
  // For text of just two blanks, begin is 2 and the length is 0 - 2, which wraps to a huge number;
  // substr cuts that down to nothing.
  size_t begin = std::min(text.find_first_not_of(" \t"), text.size());
  return text.substr(begin, text.find_last_not_of(" \t") + 1 - begin);
}

bool is_plain(std::string_view value) {
  return std::ranges::all_of(value, [](char c) { return (c >= 0x20 && c < 0x7F) || c == '\t'; });
}

}  // namespace

std::optional<HttpAnswer> check_request(const HttpHead& head, uint16_t port) {
  std::string_view target = head.target;
  // The query is ignored: "/mcp?a=1" passes, "/mcp/" doesn't.
  if (target.substr(0, target.find('?')) != "/mcp")
    return plain_text_answer(404, "vostel's agent server answers on /mcp.");
  if (head.find("Origin")) return plain_text_answer(403, "vostel's agent server does not answer web pages.");
  auto* host = head.find("Host");
  if (!host || (*host != fmt::format("127.0.0.1:{}", port) && *host != fmt::format("localhost:{}", port)))
    return plain_text_answer(403, "Unexpected Host header.");
  return {};
}

std::optional<std::string> read_bearer_token(const HttpHead& head) {
  auto* field = head.find("Authorization");
  if (!field || !is_plain(*field)) return {};
  auto value = trimmed(*field);
  size_t blank = value.find(' ');
  // The scheme may be in any case, but a key must follow after a blank: "Bearer" alone yields
  // nothing.
  if (blank == value.npos || !boost::beast::iequals(value.substr(0, blank), "bearer")) return {};
  auto key = trimmed(value.substr(blank));
  return key.empty() ? std::nullopt : std::optional<std::string>(key);
}

HttpAnswer unknown_key_answer() {
  auto answer = plain_text_answer(401, "Unknown access key. Make one in vostel under Settings › AI agents.");
  answer.fields = {{"WWW-Authenticate", "Bearer realm=\"vostel\""}};
  return answer;
}

}  // namespace vostel::agents
