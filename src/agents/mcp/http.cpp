/*
 * Searches the fields of a request head one by one, and builds plain text answers.
 */
#include "agents/mcp/http.h"

#include <algorithm>
#include <boost/beast/core/string.hpp>

namespace vostel::agents {

const std::string* HttpHead::find(std::string_view name) const {
  auto found =
      std::ranges::find_if(fields, [&](auto& field) { return boost::beast::iequals(field.first, name); });
  // Points into `fields`, so it must not outlive the head.
  return found == fields.end() ? nullptr : &found->second;
}

HttpAnswer plain_text_answer(unsigned status, std::string_view text) {
  return {status, "text/plain; charset=utf-8", std::string(text)};
}

}  // namespace vostel::agents
