#pragma once

#include <string>
#include <vector>

#include "desk/assets.h"
#include "desk/desk.h"

namespace vostel::desk {

/// What is fixed at build time: the program's names, its main window, what its pages may load, and the pages.
struct ApplicationContext {
  std::string product_name;
  std::string version;
  std::string identifier;  ///< selects the deployment and the folders
  WindowSpec main_window;
  std::vector<std::string> deep_link_schemes;
  std::string content_security_policy;
  Assets assets;
};

/// `api_url` is the only address apart from our own from which pages may load data and images.
ApplicationContext generate_context(Assets assets, std::string_view api_url);

}  // namespace vostel::desk
