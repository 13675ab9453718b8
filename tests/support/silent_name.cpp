/*
 * Defines getaddrinfo for the whole program: the lookup of one host name is delayed and then
 * fails, and other lookups go on to the next definition.
 */
#include "support/silent_name.h"

#include <dlfcn.h>
#include <netdb.h>

#include <cstring>
#include <thread>

namespace vostel::test {

const char* const silent_name = "silent.test";

}  // namespace vostel::test

/// Replaces the system's function in programs that link this file.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
  if (host && std::strcmp(host, vostel::test::silent_name) == 0) {
    std::this_thread::sleep_for(std::chrono::seconds(5));
    return EAI_NONAME;
  }
  // RTLD_NEXT skips this definition, which would otherwise call itself.
  static auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  return system(host, service, hints, found);
}
