#include "app/links.h"

#include <boost/url.hpp>

namespace vostel::app {

namespace {
const bridge::EventOf<std::vector<std::string>> new_url("deep-link://new-url");
}

void DeepLinks::started(const std::vector<std::string>& arguments) {
  if (arguments.size() != 1) return;
  auto url = boost::urls::parse_uri(arguments[0]);
  if (!url || std::ranges::find(schemes_, std::string(url->scheme())) == schemes_.end()) return;
  current_ = arguments[0];
  events_.emit(new_url(), {*current_});
}

namespace {
/// Returns a list, since some systems pass several links at once; null if there was none.
std::optional<std::vector<std::string>> get_current(DeepLinks& links) {
  return links.current().transform([](auto& link) { return std::vector{link}; });
}
}  // namespace

void add_link_commands(bridge::Commands& commands) {
  commands.add("deep-link.get_current", bridge::all_windows, get_current);
}

}  // namespace vostel::app
