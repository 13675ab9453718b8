#include "platform/folders.h"

#include <glib.h>
#include <unistd.h>

#include <boost/asio/post.hpp>
#include <cstdlib>
#include <future>

#include "base/random.h"
#include "rt/file_threads.h"

namespace vostel::platform {
namespace {

fs::path special_folder(GUserDirectory which) {
  const char* folder = g_get_user_special_dir(which);
  return folder ? fs::path(folder) : home_folder();
}

}  // namespace

fs::path home_folder() {
  if (const char* home = g_get_home_dir(); home && *home) return home;
  std::error_code error;
  fs::path current = fs::current_path(error);
  return error ? "/" : current;
}

fs::path downloads_folder() { return special_folder(G_USER_DIRECTORY_DOWNLOAD); }
fs::path documents_folder() { return special_folder(G_USER_DIRECTORY_DOCUMENTS); }

bool home_responds() {
  static std::future<int> look;
  bool begins = !look.valid();
  if (begins) {
    // The system may remember all that was there before, but must ask the server for a new name.
    std::packaged_task<int()> ask(
        [name = home_folder() / random_hex("vostel-")] { return ::access(name.c_str(), F_OK); });
    look = ask.get_future();
    boost::asio::post(rt::new_file_strand(), [ask = std::move(ask)]() mutable { ask(); });
  }
  if (look.wait_for(std::chrono::milliseconds(begins ? 500 : 0)) != std::future_status::ready) return false;
  look = {};
  return true;
}

Folders Folders::of(std::string_view identifier) {
  // Linux desktops don't distinguish between data that is synchronized and data that stays on the device.
  fs::path data = fs::path(g_get_user_data_dir()) / identifier;
  return {data, data, data / "logs"};
}

}  // namespace vostel::platform
