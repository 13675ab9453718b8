/*
 * Gets random bytes from the kernel and turns them into names, markers and ids. fill_random() has
 * no error result: it fills the whole span or ends the process, so its callers need no check.
 * new_id() uses Boost's generator instead.
 */
#include "base/random.h"

#include <sys/random.h>

#include <algorithm>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "base/encoding.h"

namespace vostel {

void fill_random(std::span<uint8_t> bytes) {
  while (!bytes.empty()) {
    ssize_t got = getrandom(bytes.data(), bytes.size(), 0);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) {
      std::fputs("The operating system did not provide random bytes.\n", stderr);
      std::abort();
    }
    // getrandom() may deliver fewer bytes than requested, so the loop goes on with the part that
    // is still unfilled.
    bytes = bytes.subspan(static_cast<size_t>(got));
  }
}

Bytes random_bytes(size_t count) {
  Bytes bytes(count);
  fill_random(bytes);
  return bytes;
}

std::string random_hex(std::string_view prefix) { return std::string(prefix) + to_hex(random_array<16>()); }

std::string random_marker(std::string_view name) {
  return "VOSTEL_" + std::string(name) + "_" + to_hex(random_array<12>());
}

std::string new_id() { return boost::uuids::to_string(boost::uuids::random_generator()()); }

}  // namespace vostel
