#include "sessions/files/host_attributes.h"

#include <boost/asio/dispatch.hpp>

#include "rt/race.h"
#include "rt/threads.h"

namespace vostel::sessions {
namespace {

constexpr std::chrono::seconds longest_run{10};
constexpr std::chrono::seconds longest_rest{2};  // of a shell that was started ahead
constexpr size_t most_files = 256;               // in one script

// Gets each old file with its new one. Prints 1 if the old file has several names, and 0 otherwise; nothing
// on hosts that can't tell.
//
// Only GNU's cp can copy nothing but attributes. It takes long to start for each of thousands of files. So
// one tar, which reads no content, first marks the few files that have an access control list or attributes;
// a new file may have got a list from its folder. The check of the new file keeps cp from creating one,
// should the shell see other folders than the SFTP server.
constexpr std::string_view take_over_all = R"sh(
take_over() {
  if [ -f "$2" ]; then
    if [ "$(stat -c %h -- "$1")" -gt 1 ]; then printf 1; return; fi
    cp --attributes-only --preserve=mode,ownership,xattr -- "$1" "$2"
  fi
  printf 0
}
exec 2>/dev/null
links=$(stat -c %h -- "$@" | tr -d '\n')
[ "$links" ] || exit
if cp --attributes-only --version >&2; then
  marks=$(tar -cvvPf /dev/null --no-recursion --hard-dereference --acls --xattrs -- "$@" | cut -c 11 | tr -d '\n')
else
  marks=$(printf "%$#s")
fi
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

HostAttributes::HostAttributes(std::shared_ptr<wire::ssh::Connection> host, Launch launch)
    : host_(std::move(host)), launch_(std::move(launch)), strand_(rt::new_wire_strand()), changed_(strand_) {}

void HostAttributes::expect() {
  rt::asio::dispatch(strand_, [self = shared_from_this()] {
    self->expects_ = !self->hangs_;
    if (self->expects_) self->start();
  });
}

Task<bool> HostAttributes::copy(std::string from, std::string to) {
  return rt::on(strand_, add(std::move(from), std::move(to)));
}

Task<bool> HostAttributes::add(std::string from, std::string to) {
  auto old_file = connect::posix_quote(from), new_file = connect::posix_quote(to);
  if (!old_file || !new_file) co_return false;
  while (next_->size == most_files) co_await changed_.wait();
  if (hangs_) co_return false;
  auto batch = next_;
  size_t place = batch->size++;
  batch->script += fmt::format(" {} {}", *old_file, *new_file);
  start();
  changed_.notify_all();
  while (!batch->done) co_await changed_.wait();
  co_return batch->answers.size() == batch->size && batch->answers[place] == '1';
}

void HostAttributes::start() {
  if (!std::exchange(running_, true)) rt::spawn(strand_, run(shared_from_this()));
}

Task<> HostAttributes::run(std::shared_ptr<HostAttributes> self) {
  while (self->next_->size > 0 || self->expects_) {
    if (!self->hangs_) {
      auto ran = co_await rt::within(
          longest_run, connect::run_script(*self->host_, self->next_script(),
                                           {.output = 2 * most_files, .time = longest_run},
                                           self->launch_ ? self->launch_() : connect::Launcher()));
      if (ran && *ran && self->current_) self->current_->answers = std::move((*ran)->output);
      self->hangs_ = !ran;
    }
    if (!self->current_) self->take_batch();
    std::exchange(self->current_, nullptr)->done = true;
    self->changed_.notify_all();
  }
  self->running_ = false;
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
