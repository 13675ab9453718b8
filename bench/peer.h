#pragma once

#include <fmt/format.h>

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "support/sshd.h"
#include "rt/threads.h"

// What the measurements of the wire share: running OpenSSH's own programs beside vostel, in turns, and the
// lines to print.
namespace vostel::bench {

/// 1 GiB, and what is sent of it: a file without blocks on disk reads as fast as memory.
inline constexpr uint64_t transfer_size = 1 << 30;
inline std::filesystem::path empty_file(const test::TempFolder& folder, uint64_t size = transfer_size) {
  auto path = folder / ("zeros-" + std::to_string(size));
  if (!std::filesystem::exists(path)) test::run_program({"truncate", "-s", std::to_string(size), path});
  return path;
}

/// How ssh, scp and sftp reach the fixture's server; what the program itself needs follows.
inline std::string openssh(const test::Sshd& server, const std::string& program,
                           const std::string& options = {}) {
  return fmt::format(
      "{} -F none -o Port={} -o IdentityFile={} -o IdentitiesOnly=yes -o StrictHostKeyChecking=no "
      "-o UserKnownHostsFile=/dev/null -o LogLevel=ERROR {} ",
      program, server.port(), server.key().string(), options);
}

inline void shell(const std::string& command) { test::run_program({"/bin/sh", "-c", command}); }

inline double seconds(const std::function<void()>& work) {
  auto begin = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

/// Runs both in turns and prints their speed: "NAME vostel 900 MB/s PEER 737 MB/s ratio 1.22". Each one's
/// best time counts, since whatever else the machine does only adds to it.
inline void compare_speed(const std::string& name, uint64_t bytes, const std::function<void()>& ours,
                          const std::string& peer, const std::function<void()>& theirs, int rounds = 3) {
  double our_time = 1e9, their_time = 1e9;
  for (int i = 0; i < rounds; ++i) {
    our_time = std::min(our_time, seconds(ours));
    their_time = std::min(their_time, seconds(theirs));
  }
  fmt::print("{} vostel {:.0f} MB/s {} {:.0f} MB/s ratio {:.2f}\n", name, bytes / our_time / 1e6, peer,
             bytes / their_time / 1e6, their_time / our_time);
  std::fflush(stdout);
}

}  // namespace vostel::bench
