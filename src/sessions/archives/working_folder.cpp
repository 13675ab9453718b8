/*
 * Runs work on a short-lived thread that first splits its working folder and umask off from the
 * rest of the process, then enters the folder.
 */
#include "sessions/archives/working_folder.h"

#include <locale.h>
#include <sched.h>

#include <cstring>
#include <thread>

namespace vostel::sessions {

Result<void> run_in_folder(const Descriptor& folder, std::function<void()> work, const char* locale) {
  int error = 0;
  std::thread([&] {
    // Without unshare() first, fchdir() would move the whole process.
    if (unshare(CLONE_FS) || fchdir(folder)) {
      error = errno;
      return;
    }
    locale_t chosen = newlocale(LC_CTYPE_MASK, locale, nullptr);
    if (chosen) uselocale(chosen);
    work();
    uselocale(LC_GLOBAL_LOCALE);
    if (chosen) freelocale(chosen);
  }).join();
  if (error) return fail(strerror(error));
  return {};
}

}  // namespace vostel::sessions
