#include "sessions/archives/working_folder.h"

#include <locale.h>
#include <sched.h>

#include <cstring>
#include <thread>

namespace vostel::sessions {

Result<void> run_in_folder(const Descriptor& folder, std::function<void()> work) {
  int error = 0;
  std::thread([&] {
    if (unshare(CLONE_FS) || fchdir(folder)) {
      error = errno;
      return;
    }
    locale_t utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    if (utf8) uselocale(utf8);
    work();
    uselocale(LC_GLOBAL_LOCALE);
    if (utf8) freelocale(utf8);
  }).join();
  if (error) return fail(strerror(error));
  return {};
}

}  // namespace vostel::sessions
