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

  /// Returns the first field with this name, in any case, or null.
  const std::string* find(std::string_view name) const;
};

struct HttpRequest {
  HttpHead head;
  /// Reads the body. Returns nothing when it is too large or takes too long. A request that is rejected by
  /// its head never gets its body into memory.
  std::function<Task<std::optional<std::string>>()> read_body;
};

struct HttpAnswer {
  unsigned status;
  std::string content_type = {};
  std::string body = {};
  std::vector<std::pair<std::string, std::string>> fields = {};
  std::function<void()> sent = {};  ///< called after the whole response was sent; may be empty
};

HttpAnswer plain_text_answer(unsigned status, std::string_view text);

using ServeHttp = std::function<Task<HttpAnswer>(HttpRequest)>;

}  // namespace vostel::agents
