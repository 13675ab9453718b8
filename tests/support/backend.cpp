#include "support/backend.h"

#include <gtest/gtest.h>

namespace vostel::test {

using namespace std::chrono_literals;

struct Backend::Pending {
  std::optional<bridge::Answer> answer;
};

Backend::Backend(std::string trusted_certificate, people::KnownLogs key_logs)
    : trusted_certificate_(std::move(trusted_certificate)), key_logs_(std::move(key_logs)) {
  start();
}

Backend::~Backend() { back_end_.reset(); }

void Backend::start() {
  desk_ = std::make_shared<desk::RecordingDesk>();
  back_end_ = std::make_unique<app::BackEnd>(app::BackEnd::Surroundings{
      .identifier = "com.corvane.vostel",
      .link_schemes = {"vostel"},
      .folders = {folder() / "data", folder() / "data", folder() / "logs"},
      .secrets = secrets_,
      .desk = desk_,
      .main_window = {.label = "main"},
      .deliver =
          [this](bridge::Event event) {
            std::lock_guard lock(mutex_);
            events_.push_back(std::move(event));
            changed_.notify_all();
          },
      .https = {.trusted_certificate = trusted_certificate_},
      .key_logs = key_logs_,
      .security_keys = std::make_shared<SoftwareKeyPort>(std::vector{security_key_}),
      .notifications = notifications_,
      .longest_agent_call = longest_agent_call,
  });
}

void Backend::restart() {
  back_end_.reset();
  events_.clear();
  start();
}

std::shared_ptr<Backend::Pending> Backend::begin(std::string name, json::value arguments) {
  auto call = std::make_shared<Pending>();
  back_end_->call({"main"}, std::move(name), SecureString(json::serialize(arguments)),
                  [this, call](bridge::Answer answer) {
                    std::lock_guard lock(mutex_);
                    call->answer = std::move(answer);
                    changed_.notify_all();
                  });
  return call;
}

bool Backend::has_answered(const std::shared_ptr<Pending>& call) {
  std::lock_guard lock(mutex_);
  return call->answer.has_value();
}

bridge::Answer Backend::wait(const std::shared_ptr<Pending>& call) {
  std::unique_lock lock(mutex_);
  if (!changed_.wait_for(lock, 60s, [&] { return call->answer.has_value(); }))
    return fail("no answer within a minute");
  return *call->answer;
}

json::value Backend::call(std::string name, json::value arguments) {
  auto answer = wait(begin(name, std::move(arguments)));
  if (answer) return json::parse(*answer);
  ADD_FAILURE() << name << ": " << answer.error().text;
  return nullptr;
}

std::string Backend::error_of(std::string name, json::value arguments) {
  auto answer = wait(begin(name, std::move(arguments)));
  if (!answer) return answer.error().text;
  ADD_FAILURE() << name << " succeeded";
  return {};
}

json::value Backend::seal(const std::string& user_id, const std::string& entry_id,
                          const json::value& payload) {
  auto entry = call("km_create_vault_entry", {{"payloadJson", json::serialize(payload)},
                                              {"entryId", entry_id},
                                              {"expectedUserId", user_id},
                                              {"personalWorkspaceId", user_id}});
  entry.as_object()["id"] = entry_id;
  entry.as_object()["personalWorkspaceId"] = user_id;
  return entry;
}

bridge::Event Backend::next_event(std::string_view name) {
  std::unique_lock lock(mutex_);
  auto found = events_.end();
  bool came = changed_.wait_for(lock, 20s, [&] {
    found = std::ranges::find(events_, name, &bridge::Event::name);
    return found != events_.end();
  });
  if (!came) {
    ADD_FAILURE() << "no event " << name;
    return {};
  }
  auto event = std::move(*found);
  events_.erase(found);
  return event;
}

json::value Backend::next_payload(std::string_view name) {
  auto event = next_event(name);
  auto* text = std::get_if<std::string>(&event.payload);
  return text && !text->empty() ? json::parse(*text) : json::value();
}

}  // namespace vostel::test
