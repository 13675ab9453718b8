#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "rt/task.h"

namespace vostel::agents {

/// The head of an HTTP request.
struct HttpHead {
  std::string method, target;
  std::vector<std::pair<std::string, std::string>> fields;

  /// The first field of this name, in any case; null when there is none.
  const std::string* find(std::string_view name) const;
};

struct HttpRequest {
  HttpHead head;
  /// The body; nothing when it is too large or doesn't come in time. Who refuses a request by its head never
  /// takes its body into memory.
  std::function<Task<std::optional<std::string>>()> read_body;
};

struct HttpAnswer {
  unsigned status;
  std::string content_type = {};
  std::string body = {};
  std::vector<std::pair<std::string, std::string>> fields = {};
  std::function<void()> sent = {};  ///< called when the client has been sent all of it; may be empty
};

HttpAnswer plain_text_answer(unsigned status, std::string_view text);

using ServeHttp = std::function<Task<HttpAnswer>(HttpRequest)>;

}  // namespace vostel::agents
