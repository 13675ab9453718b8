#include "sessions/session.h"

#include "base/log.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::ssh::session"};

}  // namespace

const std::string& ReservedId::id() const { return entry_->id; }

Result<void> ReservedId::open(std::shared_ptr<Session> session) {
  if (auto open = sessions_->scope_.require_open(); !open) {
    log.warn("[SSH] Session {} was connected for a previous account; closing it", id());
    return open;
  }
  session->open_ = true;
  entry_->session = std::move(session);
  return {};
}

ReservedId::~ReservedId() {
  if (!entry_) return;
  sessions_->entries_.erase(entry_->id);
  sessions_->released_.notify_all();
}

Result<ReservedId> Sessions::reserve(std::string id) {
  auto [entry, is_new] = entries_.try_emplace(id, nullptr);
  if (!is_new) return fail(fmt::format("SSH session '{}' is already open.", id));
  entry->second = std::make_shared<ReservedId::Entry>(ReservedId::Entry{std::move(id), nullptr});
  return ReservedId(*this, entry->second);
}

Task<> Sessions::released(std::string id) {
  auto found = entries_.find(id);
  if (found == entries_.end()) co_return;
  std::weak_ptr entry = found->second;
  while (!entry.expired()) co_await released_.wait();
}

void Sessions::close() {
  auto entries = entries_;
  if (!entries.empty())
    log.info("[SessionManager] close_all_for_owner: Closing {} SSH session(s) of the previous account",
             entries.size());
  for (auto& [id, entry] : entries)
    if (entry->session && entry->session->is_open()) entry->session->close();
}

}  // namespace vostel::sessions
