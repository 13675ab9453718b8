#include "platform/single_instance.h"

#include <fcntl.h>
#include <glib.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "base/descriptor.h"
#include "base/file.h"
#include "base/log.h"

namespace vostel::platform {
namespace {

constexpr Log log{"vostel_lib"};
constexpr size_t longest_message = 64 * 1024;

/// Packs the arguments into one message, each followed by a zero byte.
std::string pack(const std::vector<std::string>& arguments) {
  std::string message;
  for (auto& argument : arguments) message.append(argument).push_back('\0');
  return message;
}

std::vector<std::string> unpack(std::string_view message) {
  std::vector<std::string> arguments;
  for (size_t end; (end = message.find('\0')) != message.npos; message.remove_prefix(end + 1))
    arguments.emplace_back(message.substr(0, end));
  return arguments;
}

/// Returns the displays of the instance that holds the lock, as it wrote them. Older releases wrote nothing.
std::vector<std::string> displays_in(int lock) {
  std::string text(longest_message, '\0');
  text.resize(static_cast<size_t>(std::max<ssize_t>(::pread(lock, text.data(), text.size(), 0), 0)));
  return unpack(text);
}

/// One session may have several displays, and a program that it starts may know only one of them.
bool are_of_other_session(const std::vector<std::string>& ours, const std::vector<std::string>& theirs) {
  return !ours.empty() && !theirs.empty() && std::ranges::find_first_of(ours, theirs) == ours.end();
}

bool send(int socket, std::string_view message) {
  return ::send(socket, message.data(), message.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(message.size());
}

/// Receives a message; returns an empty text if none arrives within a second.
std::string receive(int socket) {
  std::string message(longest_message, '\0');
  pollfd waiting{socket, POLLIN, 0};
  ssize_t size = ::poll(&waiting, 1, 1000) == 1 ? ::recv(socket, message.data(), message.size(), 0) : 0;
  message.resize(static_cast<size_t>(std::max<ssize_t>(size, 0)));
  return message;
}

enum class Answer { none, silence, taken };

/// Sends two messages, because older releases only read the first one. All close the connection when they
/// have taken them.
Answer hand_over(const sockaddr_un& address, const SingleInstance::Start& start,
                 std::chrono::milliseconds patience) {
  Descriptor fd(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
  if (::connect(fd, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
      !send(fd, pack(start.arguments)))
    return Answer::none;
  if (!start.startup_id.empty()) send(fd, start.startup_id);
  ::shutdown(fd, SHUT_WR);
  pollfd closed{fd, POLLIN, 0};
  return ::poll(&closed, 1, static_cast<int>(patience.count())) == 1 ? Answer::taken : Answer::silence;
}

}  // namespace

class SingleInstance::Listener {
 public:
  Listener(int lock, int socket, std::function<void(Start)> started)
      : lock_(lock), socket_(socket), started_(std::move(started)), thread_([this] { run(); }) {}
  ~Listener() {
    ::shutdown(socket_, SHUT_RDWR);
    thread_.join();
    ::close(socket_);
    ::close(lock_);
  }

 private:
  void run() {
    for (int other; (other = ::accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0 || errno == EINTR;) {
      if (other < 0) continue;
      auto arguments = unpack(receive(other));
      started_({std::move(arguments), receive(other)});
      ::close(other);
    }
  }

  int lock_, socket_;
  std::function<void(Start)> started_;
  std::thread thread_;
};

Result<std::unique_ptr<SingleInstance>> SingleInstance::claim(std::string_view identifier, const Start& start,
                                                              const std::vector<std::string>& displays,
                                                              std::function<void(Start)> started,
                                                              std::chrono::milliseconds patience) {
  auto unfindable = [](std::string_view reason) {
    log.warn("[Setup] Another start of vostel won't find this one: {}", reason);
    return std::unique_ptr<SingleInstance>(new SingleInstance(nullptr));
  };
  // The process that holds the lock is the running instance. The socket is only for reaching it, and may be
  // left over from a crash.
  const fs::path folder = g_get_user_runtime_dir();
  std::error_code ignored;
  fs::create_directories(folder, ignored);
  const fs::path name = folder / identifier;
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
  const std::string path = name.string() + ".socket";
  if (path.size() >= sizeof address.sun_path) return unfindable("the folder's name is too long");
  path.copy(address.sun_path, path.size());

  int lock = ::open((name.string() + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (lock < 0) return unfindable(std::strerror(errno));
  // The other instance may have just started and not be listening yet, or may be about to end.
  for (int attempts = 20; ::flock(lock, LOCK_EX | LOCK_NB) != 0; --attempts) {
    auto theirs = displays_in(lock);
    bool is_elsewhere = are_of_other_session(displays, theirs);
    auto answer = is_elsewhere ? Answer::none : hand_over(address, start, patience);
    if (answer == Answer::none && attempts > 0) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      continue;
    }
    ::close(lock);
    if (is_elsewhere)
      return fail(
          fmt::format("vostel is already running in another session of yours, on display {}. "
                      "Use its window there or quit it first.",
                      theirs.front()));
    if (answer != Answer::taken)
      return fail("vostel is already running but does not respond. End its process, and start vostel again.");
    return nullptr;
  }
  auto ours = pack(displays);
  if (::ftruncate(lock, 0) == 0) write_all(lock, as_bytes(ours));
  ::unlink(path.c_str());
  int socket = ::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
  if (::bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 || ::listen(socket, 8) != 0)
    log.warn("[Setup] Another start of vostel won't find this one: {}", std::strerror(errno));
  return std::unique_ptr<SingleInstance>(
      new SingleInstance(std::make_unique<Listener>(lock, socket, std::move(started))));
}

SingleInstance::SingleInstance(std::unique_ptr<Listener> listener) : listener_(std::move(listener)) {}
SingleInstance::~SingleInstance() = default;

}  // namespace vostel::platform
