#pragma once

#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include "host_tools.h"

namespace vostel::test {

/// Gives this process its own /etc, with the test's accounts and rules, and hides or replaces programs. Real
/// sudo and doas use them, and the system isn't changed. Needs root.
class PrivateHost {
 public:
  /// Whether the system allows this. Processes that are started after this call see the same files.
  static bool is_possible() {
    static bool possible =
        geteuid() == 0 && !unshare(CLONE_NEWNS) && !mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr);
    return possible;
  }

  PrivateHost() {
    run_program({"cp", "-a", "/etc/.", etc_.path()});
    std::filesystem::permissions(etc_.path(), std::filesystem::perms(0755));
    cover(etc_.path(), "/etc");
  }
  ~PrivateHost() {
    while (!covered_.empty()) uncover();
  }

  /// An account "alice" with a private group and the password "secret".
  void add_account(uid_t uid) {
    auto id = std::to_string(uid);
    append("passwd", "alice:x:" + id + ":" + id + "::/tmp:/bin/sh\n");
    append("group", "alice:x:" + id + ":\n");
    set_password("alice", "secret");
    // Without the delay of two seconds after a wrong password.
    write("pam.d/sudo", "auth required pam_unix.so nodelay\naccount required pam_unix.so\n");
  }

  void set_password(const std::string& account, const std::string& password) {
    auto hash = run_program({"openssl", "passwd", "-6", password});
    hash.pop_back();
    run_program({"sed", "-i", "/^" + account + ":/d", etc_ / "shadow"});
    append("shadow", account + ":" + hash + ":19000:0:99999:7:::\n");
  }

  void write(const std::string& name, const std::string& text, mode_t mode = 0440) {
    std::filesystem::remove(etc_ / name);
    append(name, text);
    chmod((etc_ / name).c_str(), mode);
  }

  /// Replaces a file by `with`; use /dev/null to hide it.
  void cover(const std::filesystem::path& with, const std::string& path) {
    auto real = std::filesystem::canonical(path);
    if (mount(with.c_str(), real.c_str(), nullptr, MS_BIND, nullptr))
      throw std::runtime_error("can't put anything in the place of " + path);
    covered_.push_back(real);
  }
  void uncover() {
    umount2(covered_.back().c_str(), MNT_DETACH);
    covered_.pop_back();
  }

 private:
  void append(const std::string& name, const std::string& text) {
    if (!(std::ofstream(etc_ / name, std::ios::app) << text)) throw std::runtime_error("can't write " + name);
  }

  TempFolder etc_;
  std::vector<std::string> covered_;
};

}  // namespace vostel::test
