/*
 * Runs a checksum program on the host beside an upload and picks the digest out of its output. The
 * constructor spawns start(), which opens a channel and executes the script; grown() sends it a
 * line as the upload proceeds, and finish() ends its input and reads the answer. The object and
 * the start() coroutine share one Program, so either may end first.
 */
#include "sessions/files/host_checksum.h"

#include "base/encoding.h"
#include "base/random.h"
#include "connect/programs/remote_command.h"
#include "rt/race.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
namespace ssh = wire::ssh;
using Clock = std::chrono::steady_clock;

constexpr uint64_t worth_telling = 16 * 1024 * 1024;
constexpr auto start_limit = 5s;
constexpr Clock::duration longest_silence = 5min;  // it may still have much to read
constexpr size_t most_output = 64 * 1024;

// For each line on its input, the script passes what was added to the file to the checksum program; at the
// end of the input, it passes the rest.
constexpr std::string_view script =
    "exec 3<\"$0\" || exit 1; "
    "for sum in \"openssl dgst -sha256\" sha256sum \"shasum -a 256\" sha256; do "
    "command -v ${{sum%% *}} >/dev/null 2>&1 && break; done; "
    "{{ while read -r grown; do cat <&3; done; cat <&3; }} | {{ printf %s {}; $sum; }}";

/// Finds the first 64 hexadecimal digits in a row. Each tool prints other text around them.
std::optional<crypto::Digest> find_digest(std::string_view output) {
  constexpr size_t digits = 2 * sizeof(crypto::Digest);
  size_t run = 0;
  for (size_t at = 0; at < output.size(); ++at) {
    // Any other character restarts the count. In "SHA2-256(stdin)= " the 256 gets only to 3 before
    // the bracket resets it. If the 64 digits begin at index 17, the run is full at index 80, and
    // 80 + 1 - 64 gives 17 again.
    run = std::isxdigit(uint8_t(output[at])) ? run + 1 : 0;
    if (run < digits) continue;
    auto bytes = from_hex(output.substr(at + 1 - digits, digits));
    crypto::Digest digest;
    std::ranges::copy(*bytes, digest.begin());
    return digest;
  }
  return std::nullopt;
}

}  // namespace

struct HostChecksum::Program {
  explicit Program(const rt::Executor& strand) : changed(strand) {}
  std::string marker = random_marker("SUM");
  std::unique_ptr<ssh::Channel> channel;  ///< null until the program has started, or if it can't be started
  bool settled = false;                   ///< it has started, or can't be started
  bool abandoned = false;
  rt::Signal changed;
};

HostChecksum::HostChecksum(const rt::Executor& strand, std::shared_ptr<ChecksumShell> shell,
                           const std::string& path)
    : shell_(std::move(shell)), program_(std::make_shared<Program>(strand)) {
  auto quoted_path = connect::posix_quote(path);
  auto quoted_script = connect::posix_quote(fmt::format(script, program_->marker));
  // A path that can't be quoted counts as settled without a channel, so finish() returns nothing
  // at once and doesn't mark the shell as useless.
  program_->settled = !quoted_path;
  if (!program_->settled)
    rt::spawn(strand, start(shell_->host, "sh -c " + *quoted_script + " " + *quoted_path, program_));
}

HostChecksum::~HostChecksum() {
  // start() may still be suspended and holds its own reference to the Program. The flag keeps it
  // from storing a channel there afterwards.
  program_->abandoned = true;
  program_->channel.reset();
}

Task<> HostChecksum::start(std::shared_ptr<ssh::Connection> host, std::string command,
                           std::shared_ptr<Program> program) {
  auto channel = co_await host->open_session();
  if (channel && co_await (*channel)->request_exec(std::move(command)) && co_await (*channel)->answered() &&
      !program->abandoned)
    program->channel = std::move(*channel);
  // Set after a failure too, since finish() waits for this and then tells the outcome from the
  // channel.
  program->settled = true;
  program->changed.notify_all();
}

Task<> HostChecksum::grown(uint64_t size) {
  // With 10 MiB sent nothing happens; at 16 MiB a line goes out, and the next is due at 32 MiB.
  // The size must not fall below told_, as the unsigned difference would wrap.
  if (!program_->channel || size - told_ < worth_telling) co_return;
  told_ = size;
  co_await program_->channel->write(as_bytes("\n"));
}

Task<std::optional<crypto::Digest>> HostChecksum::finish() {
  auto settled = [](std::shared_ptr<Program> program) -> Task<> {
    while (!program->settled) co_await program->changed.wait();
  };
  if (!co_await rt::within(start_limit, settled(program_))) shell_->is_useless = true;
  if (!program_->channel) co_return std::nullopt;

  auto& channel = *program_->channel;
  // The end of input ends the script's read loop, and its last cat then passes on the rest of the
  // file.
  co_await channel.finish_writing();
  std::string output;
  auto start_is_over = Clock::now() + start_limit;
  while (output.size() < most_output) {
    bool has_started = output.contains(program_->marker);
    // Until the marker arrives, all waits share one deadline. After it, each event gets the full
    // silence limit anew.
    auto limit = has_started ? longest_silence : start_is_over - Clock::now();
    auto event = co_await rt::within(limit, channel.next());
    if (!event && !has_started) shell_->is_useless = true;
    if (!event || !*event || std::holds_alternative<ssh::ChannelClosed>(**event)) break;
    if (auto* more = std::get_if<ssh::Output>(&**event); more && more->source == ssh::Output::standard)
      output += as_text(more->bytes);
  }
  // Text from before the marker, such as a login message, could contain digits too, so the search
  // begins behind it.
  size_t marked = output.find(program_->marker);
  if (marked == output.npos) co_return std::nullopt;
  co_return find_digest(std::string_view(output).substr(marked + program_->marker.size()));
}

}  // namespace vostel::sessions
