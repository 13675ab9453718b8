#include "sessions/files/host_attributes.h"

#include <boost/asio/dispatch.hpp>

#include "rt/race.h"

namespace vostel::sessions {
namespace {

constexpr std::chrono::seconds longest_run{10};
constexpr std::chrono::seconds longest_wait{15};  // including that for room on the host
constexpr std::chrono::seconds longest_rest{2};   // of a shell that was started ahead
constexpr std::chrono::seconds longest_reply{2};
constexpr size_t most_files = 256;  // in one script

// Gets each old file with its new one. Prints 1 if the old file has several names, and 0 otherwise; nothing
// on hosts that can't tell.
//
// Only GNU's cp can copy nothing but attributes. It takes long to start for each of thousands of files. So
// one tar, which reads no content, first marks the few files that have an access control list or attributes;
// a new file may have got a list from its folder. The check of the new file keeps cp from creating one,
// should the shell see other folders than the SFTP server.
constexpr std::string_view take_over_all = R"sh(
copy() {
  case $1 in
    /proc/*) python3 -IS -c '
import os, stat, sys
old, new = (os.open(path, os.O_RDONLY | os.O_NOFOLLOW | os.O_NONBLOCK) for path in sys.argv[1:])
found = os.fstat(new)
if not stat.S_ISREG(found.st_mode) or found.st_nlink > 1 or found.st_size > 0:
  sys.exit("Someone else has put another file there")
access = "system.posix_acl_access"
if access in os.listxattr(new):
  os.removexattr(new, access)
for name in os.listxattr(old):
  if not name.startswith("security."):
    os.setxattr(new, name, os.getxattr(old, name))
' "$@" ;;
    *) cp --attributes-only --preserve=mode,ownership,xattr -- "$@" ;;
  esac
}
take_over() {
  [ -f "$2" ] && copy "$1" "$2"
  if [ "$(stat -c %h -- "$1")" -gt 1 ]; then printf 1; else printf 0; fi
}
exec 2>/dev/null
links=$(stat -c %h -- "$@" | tr -d '\n')
[ "$links" ] || exit
marks=$(tar -cvvPf /dev/null --no-recursion --hard-dereference --acls --xattrs -- "$@" | cut -c 11 | tr -d '\n')
# One character for each file, unless a file is missing or has ten names.
[ "${#links} ${#marks}" = "$# $#" ] || links= marks=
while [ $# -gt 0 ]; do
  case $links/$marks in
    11*/'  '*) printf 0 ;;
    *) take_over "$1" "$2" ;;
  esac
  links=${links#??} marks=${marks#??}
  shift 2
done
)sh";

}  // namespace

HostAttributes::HostAttributes(account::Scope& scope, std::shared_ptr<connect::ProgramRoom> programs,
                               std::optional<connect::RootAccess> root)
    : scope_(scope.weak_from_this()),
      back_end_(scope.back_end()),
      programs_(std::move(programs)),
      root_(std::move(root)),
      changed_(back_end_) {}

void HostAttributes::expect() {
  rt::asio::dispatch(back_end_, [self = shared_from_this()] {
    self->expects_ = !self->useless_ && !self->scope_.expired();
    if (self->expects_) self->start();
  });
}

Task<FileResult<bool>> HostAttributes::copy(std::string from, std::string to) {
  return rt::on(back_end_, add(std::move(from), std::move(to)));
}

Task<FileResult<bool>> HostAttributes::add(std::string from, std::string to) {
  auto old_file = connect::posix_quote(from), new_file = connect::posix_quote(to);
  if (!old_file || !new_file) co_return false;
  while (next_->size == most_files) co_await changed_.wait();
  if (useless_ || scope_.expired()) co_return false;
  auto batch = next_;
  size_t place = batch->size++;
  batch->script += fmt::format(" {} {}", *old_file, *new_file);
  start();
  if (place == 0) changed_.notify_all();
  while (!batch->done) co_await changed_.wait();
  if (!batch->refusal.empty())
    co_return std::unexpected(FileFailure{FileFailure::Kind::password, batch->refusal});
  co_return batch->answers.size() == batch->size && batch->answers[place] == '1';
}

void HostAttributes::start() {
  if (!std::exchange(running_, true)) scope_.lock()->spawn(run(shared_from_this()));
}

Task<> HostAttributes::run(std::shared_ptr<HostAttributes> self) {
  while (self->next_->size > 0 || self->expects_) {
    std::string refusal;
    if (!self->useless_) {
      auto ran = co_await rt::within(
          longest_wait, self->programs_->run([&](auto& connection) { return self->run_next(connection); }));
      if (ran && *ran && self->current_) self->current_->answers = std::move((*ran)->output);
      self->useless_ |= ran && !*ran && ran->error().no_room;
      if (ran && !*ran && ran->error().kind == connect::RemoteFailure::Kind::password_refused)
        refusal = std::move(ran->error().text);
    }
    if (!self->current_) self->take_batch();
    self->current_->refusal = std::move(refusal);
    std::exchange(self->current_, nullptr)->done = true;
    self->changed_.notify_all();
  }
  self->running_ = false;
}

Task<Result<connect::ScriptResult, connect::RemoteFailure>> HostAttributes::run_next(
    std::shared_ptr<connect::Connection> connection) {
  using Kind = connect::RemoteFailure::Kind;
  if (!connection) co_return std::unexpected(connect::RemoteFailure{Kind::lost, "The session was closed"});
  connect::ScriptLimits limits{.output = 2 * most_files, .time = longest_run};
  auto ran =
      co_await rt::within(longest_run, root_ ? root_->run(connection->ssh(), next_script(), limits)
                                             : connect::run_script(connection->ssh(), next_script(), limits));
  if (ran) co_return std::move(*ran);
  useless_ = co_await connection->ssh().responds(longest_reply);  // else only the connection hangs
  co_return std::unexpected(connect::RemoteFailure{Kind::timed_out, "No answer in time"});
}

void HostAttributes::take_batch() {
  current_ = std::exchange(next_, std::make_shared<Batch>());
  expects_ = false;
}

Task<std::string> HostAttributes::next_script() {
  auto asked = [](HostAttributes& self) -> Task<> {
    while (self.next_->size == 0) co_await self.changed_.wait();
  };
  co_await rt::within(longest_rest, asked(*this));
  take_batch();
  co_return current_->size > 0 ? "set --" + current_->script + std::string(take_over_all) : "";
}

}  // namespace vostel::sessions
