/*
 * Prepares an OpenSSH server that needs no account or setting of the real system. The constructor
 * writes keys, user and group lists, PAM rules and the configuration to a temporary folder, and
 * then gives `inetd_` the command that starts sshd on its standard input and output. Preloaded
 * wrapper libraries make sshd read these lists and rules instead of the system's. All files must
 * exist before `inetd_` is set.
 */
#include "support/sshd.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <stdexcept>

namespace vostel::test {

const char* const pam_matrix = VOSTEL_LIBRARIES "/pam_wrapper/pam_matrix.so";

namespace {

constexpr const char* sshd = "/usr/sbin/sshd";

void put(const std::filesystem::path& path, const std::string& text) {
  std::ofstream file(path);
  if (!(file << text)) throw std::runtime_error("can't write " + path.filename().string());
}

// A file that doesn't exist reads as empty text.
std::string get(const std::filesystem::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

}  // namespace

// Returns what the command writes to standard output, and throws unless it exits with 0. Its
// standard error isn't caught.
std::string run_program(const std::vector<std::string>& command) {
  std::vector<char*> words;
  for (auto& word : command) words.push_back(const_cast<char*>(word.c_str()));
  words.push_back(nullptr);

  int output[2];
  if (pipe2(output, O_CLOEXEC)) throw std::runtime_error("no pipe for the test");
  // The child borrows the parent's memory until it calls execvp or _exit, so it must do nothing
  // else of note. That is why `words` is complete by now.
  pid_t pid = vfork();
  if (pid == 0) {
    dup2(output[1], 1);
    execvp(words[0], words.data());
    // Reached only if the program can't be started; the status then makes the parent throw.
    _exit(127);
  }
  // While the parent held this end open, the loop below would never see the end of the output.
  close(output[1]);
  std::string text;
  char part[4096];
  for (ssize_t count; (count = read(output[0], part, sizeof part)) > 0;) text.append(part, size_t(count));
  close(output[0]);
  int status = -1;
  // Waits only after reading everything: a child that is blocked on a full pipe would never end.
  waitpid(pid, &status, 0);
  if (status != 0) throw std::runtime_error(command[0] + " failed: " + text);
  return text;
}

// `kind` is a type with an optional size: "rsa-2048" becomes -t rsa -b 2048, and "ed25519" just -t
// ed25519. The empty -N keeps ssh-keygen from asking for a passphrase.
void make_key(const std::filesystem::path& path, const std::string& kind) {
  std::vector<std::string> command{"ssh-keygen", "-q", "-N", "", "-C", "test", "-f", path};
  size_t dash = kind.find('-');
  command.insert(command.end(), {"-t", kind.substr(0, dash)});
  if (dash != kind.npos) command.insert(command.end(), {"-b", kind.substr(dash + 1)});
  run_program(command);
}

Sshd::Sshd(SshdOptions options) {
  bool root = geteuid() == 0;
  uid_t uid = options.uid.value_or(geteuid());
  gid_t gid = options.uid ? gid_t(uid) : getegid();

  // Sessions of another user need access to their home folder.
  chmod(folder_.path().c_str(), 0755);
  std::filesystem::create_directory(home());
  if (root) {
    if (chown(home().c_str(), uid, gid)) throw std::runtime_error("can't give the test's account its home");
    mkdir("/run/sshd", 0755);
  }

  make_key(key());
  put(folder_ / "authorized_keys", get(folder_ / "key.pub") + options.authorized_keys);
  // "x" means that the password is kept elsewhere. Without PAM, sshd compares the password itself
  // and needs the real hash here.
  std::string hash = "x";
  if (options.config.contains("UsePAM no")) hash = run_program({"openssl", "passwd", "-6", options.password});
  // openssl ends its output with a newline, which would break the line in `passwd` in two.
  std::erase(hash, '\n');
  put(folder_ / "passwd",
      "root:x:0:0:root:/root:/bin/sh\nsshd:x:102:65534::/run/sshd:/usr/sbin/nologin\n" +
          (user + (":" + hash + ":" + std::to_string(uid)) + ":" + std::to_string(gid) + "::") +
          home().string() + ":/bin/bash\n");
  // Without root rights, a server can't always assign a terminal to the group "tty", and it tries if the
  // group exists.
  put(folder_ / "group", "root:x:0:\nnogroup:x:65534:\n" + std::string(root ? "tty:x:5:\n" : "") +
                             (user + (":x:" + std::to_string(gid))) + ":\n");

  // The test's own lines come first because sshd keeps the first value of most settings: a "UsePAM
  // no" here wins over the "UsePAM yes" added below.
  std::string config = options.config + "\n";
  for (auto& kind : options.host_keys) {
    make_key(folder_ / ("host-" + kind), kind);
    config += "HostKey " + (folder_ / ("host-" + kind)).string() + "\n";
  }
  config += "AuthorizedKeysFile " + (folder_ / "authorized_keys").string() +
            "\nStrictModes no\nPermitRootLogin yes\nPidFile none\nPrintMotd no\nPrintLastLog no\nLogLevel "
            "VERBOSE\n";
  if (config.find("Subsystem sftp") == config.npos) config += "Subsystem sftp internal-sftp\n";

  // The shell gets `preload` as $0 and the server's command as its arguments, so it needn't parse
  // their text. Only the server runs with the libraries, not the shell or flock.
  std::string preload = "libnss_wrapper.so", lock;
  std::vector<std::string> environment{"NSS_WRAPPER_PASSWD=" + (folder_ / "passwd").string(),
                                       "NSS_WRAPPER_GROUP=" + (folder_ / "group").string()};
  if (options.password.empty()) {
    config += "PasswordAuthentication no\nKbdInteractiveAuthentication no\n";
  } else {
    config += "UsePAM yes\nKbdInteractiveAuthentication yes\n";
    put(folder_ / "passwords", user + (":" + options.password) + ":sshd\n");
    std::filesystem::create_directory(folder_ / "pam");
    // PAM applies rules from top to bottom, so `pam_first` acts before the password check and
    // `pam` after it.
    std::string rules = options.pam_first;
    for (const char* purpose : {"auth", "account", "password", "session"})
      rules += purpose + (" required " + std::string(pam_matrix)) +
               " passdb=" + (folder_ / "passwords").string() + "\n";
    rules += options.pam;
    for (const char* service : {"sshd", "other"}) put(folder_ / "pam" / service, rules);
    preload += " libpam_wrapper.so";
    // The library has a folder in /tmp for each process. While it creates one, it may delete that of another
    // server, which begins at the same time. The server closes the lock's file once the library is ready.
    lock = "exec 9<" + std::string(pam_matrix) + "; flock 9; ";
    environment.push_back("PAM_WRAPPER=1");
    environment.push_back("PAM_WRAPPER_SERVICE_DIR=" + (folder_ / "pam").string());
  }
  // Written only now, since both branches above add to it.
  put(folder_ / "config", config);

  // Before sign-in, the server's sandbox forbids writing to files. If standard error were a file, a message
  // of the wrappers would end the server.
  inetd_.emplace(
      std::vector<std::string>{"/bin/sh", "-c", lock + "exec env LD_PRELOAD=\"$0\" \"$@\" 2>/dev/null",
                               preload, sshd, "-i", "-f", folder_ / "config", "-E", folder_ / "log"},
      std::move(environment));
}

// Leaves out the comment that ends a public key's line. `kind` must be one of the `host_keys` in
// the options, spelled the same way.
std::string Sshd::host_key(const std::string& kind) const {
  std::istringstream line(get(folder_ / ("host-" + kind + ".pub")));
  std::string type, base64;
  line >> type >> base64;
  return type + " " + base64;
}

std::string Sshd::log() const { return get(folder_ / "log"); }

}  // namespace vostel::test
