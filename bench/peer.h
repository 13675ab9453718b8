#pragma once

#include <fmt/format.h>
#include <sys/resource.h>

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "rt/threads.h"
#include "support/sshd.h"

// Shared by the benchmarks of wire/: runs OpenSSH's programs and vostel alternately, and prints the results.
namespace vostel::bench {

/// A sparse file of 1 GiB, which reads as fast as memory.
inline constexpr uint64_t transfer_size = 1 << 30;
inline std::filesystem::path empty_file(const test::TempFolder& folder, uint64_t size = transfer_size) {
  auto path = folder / ("zeros-" + std::to_string(size));
  if (!std::filesystem::exists(path)) test::run_program({"truncate", "-s", std::to_string(size), path});
  return path;
}

/// The command line with which ssh, scp and sftp connect to the fixture's server. Append the program's own
/// arguments.
inline std::string openssh(const test::Sshd& server, const std::string& program,
                           const std::string& options = {}) {
  return fmt::format(
      "{} -F none -o Port={} -o IdentityFile={} -o IdentitiesOnly=yes -o StrictHostKeyChecking=no "
      "-o UserKnownHostsFile=/dev/null -o LogLevel=ERROR {} ",
      program, server.port(), server.key().string(), options);
}

/// Options that lead one of these command lines through a jump host on `port`, where the same key is
/// accepted. They do what `-J` does, which wouldn't pass the key on.
inline std::string through_jump_host(const test::Sshd& server, uint16_t port) {
  return fmt::format("-o ProxyCommand=\"{} -W %h:%p alice@127.0.0.1\" ",
                     openssh(server, fmt::format("ssh -o Port={}", port)));
}

inline void shell(const std::string& command) { test::run_program({"/bin/sh", "-c", command}); }

inline double seconds(const std::function<void()>& work) {
  auto begin = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

/// The processor time of this process, or of its child processes that have ended.
inline double processor_seconds(__rusage_who who) {
  rusage usage;
  getrusage(who, &usage);
  auto in_seconds = [](const timeval& time) { return double(time.tv_sec) + double(time.tv_usec) / 1e6; };
  return in_seconds(usage.ru_utime) + in_seconds(usage.ru_stime);
}

/// The best times of the two programs.
struct Compared {
  struct Best {
    double time = 1e9, processor = 1e9;
    void measure(const std::function<void()>& work, __rusage_who who) {
      double before = processor_seconds(who);
      time = std::min(time, seconds(work));
      processor = std::min(processor, processor_seconds(who) - before);
    }
  };
  std::string name, peer;
  Best ours, theirs;
};

/// Runs both alternately, and prints their speed: "NAME vostel 900 MB/s PEER 737 MB/s ratio 1.22". The best
/// time of each counts, because other load on the computer only makes it longer.
inline Compared compare_speed(const std::string& name, uint64_t bytes, const std::function<void()>& ours,
                              const std::string& peer, const std::function<void()>& theirs, int rounds = 3) {
  Compared result{name, peer};
  for (int i = 0; i < rounds; ++i) {
    result.ours.measure(ours, RUSAGE_SELF);
    result.theirs.measure(theirs, RUSAGE_CHILDREN);
  }
  double our_time = result.ours.time, their_time = result.theirs.time;
  fmt::print("{} vostel {:.0f} MB/s {} {:.0f} MB/s ratio {:.2f}\n", name, bytes / our_time / 1e6, peer,
             bytes / their_time / 1e6, their_time / our_time);
  std::fflush(stdout);
  return result;
}

/// Prints the processor time of both, which is more reliable than the speed if the computer is busy. Only
/// fair if all of our work is done in this process.
inline void print_processor_time(const Compared& result) {
  double ours = result.ours.processor, theirs = result.theirs.processor;
  fmt::print("{}-processor vostel {:.2f} s {} {:.2f} s ratio {:.2f}\n", result.name, ours, result.peer,
             theirs, theirs / ours);
  std::fflush(stdout);
}

}  // namespace vostel::bench
