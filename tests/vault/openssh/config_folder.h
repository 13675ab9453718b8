#pragma once

#include <fstream>
#include <map>
#include <sstream>

#include "support/sshd.h"
#include "support/temp_folder.h"

namespace vostel::vault::openssh {

/// A home folder with its own configurations, and `ssh` to resolve them. The user's name is "me".
class ConfigFolder {
 public:
  ConfigFolder() {
    std::filesystem::create_directory(home / ".ssh");
    write("passwd", "me:x:" + std::to_string(geteuid()) + ":0::" + home.path().string() + ":/bin/sh\n");
  }

  std::filesystem::path write(std::string_view name, std::string_view text) {
    auto path = home / name;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << text;
    return path;
  }

  /// What `ssh -G` prints for a host: the values of each keyword. Throws when `ssh` refuses.
  std::map<std::string, std::vector<std::string>> resolve(const std::string& config,
                                                          const std::string& host) {
    auto printed = test::run_program({"env", "HOME=" + home.path().string(), "LD_PRELOAD=libnss_wrapper.so",
                                      "NSS_WRAPPER_PASSWD=" + (home / "passwd").string(),
                                      "NSS_WRAPPER_GROUP=/etc/group", "ssh", "-T", "-F", config, "-G", host});
    std::map<std::string, std::vector<std::string>> values;
    std::istringstream lines(printed);
    for (std::string keyword, value; lines >> keyword && std::getline(lines >> std::ws, value);)
      values[keyword].push_back(value);
    return values;
  }

  test::TempFolder home;
};

}  // namespace vostel::vault::openssh
