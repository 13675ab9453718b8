// vostel-bridge [FOLDER [RELEASE]]: the back end without windows, for scripts and for use in a shell.
//
// Each line of standard input is a call, {"id":1,"cmd":"system_os_label","args":{}}, answered by
// {"id":1,"ok":…} or {"id":1,"error":"…"}; events are printed as {"event":"…","payload":…}, and bytes as
// base64 text under "bytes". Data is stored in FOLDER, or in a new folder that is deleted at the end. A
// software security key is connected, and touched automatically. VOSTEL_LONGEST_AGENT_CALL is the time in
// milliseconds after which an agent's call returns even if it isn't finished.
//
// RELEASE is for testing updates: a JSON object with the release's version, its program file, the publisher's
// fields from update/program.h, and the certificate of the publisher's service.

#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>

#include <condition_variable>
#include <iostream>

#include "app/back_end.h"
#include "app/former_release.h"
#include "app/log_file.h"
#include "app/restart.h"
#include "base/encoding.h"
#include "desk/context.h"
#include "desk/recording_desk.h"
#include "support/notifications.h"
#include "support/software_key.h"
#include "support/temp_folder.h"

using namespace vostel;

struct Release {
  std::string version, file, api, updaterKey, manifestKeys, certificate;
};
BOOST_DESCRIBE_STRUCT(Release, (), (version, file, api, updaterKey, manifestKeys, certificate))

namespace {

/// Prints one line at a time, from any thread.
void print(std::string_view line) {
  static std::mutex mutex;
  std::lock_guard lock(mutex);
  std::cout << line << std::endl;
}

void print_event(const bridge::Event& event) {
  std::string payload;
  if (auto* bytes = std::get_if<Bytes>(&event.payload))
    payload = json::serialize(json::object{{"bytes", to_base64(*bytes)}});
  else
    payload = std::get<std::string>(event.payload);
  print("{\"event\":" + json::serialize(json::string(event.name)) + ",\"payload\":" + payload + "}");
}

}  // namespace

int main(int count, char** arguments) {
  std::optional<test::TempFolder> own;
  fs::path folder = count > 1 ? fs::path(arguments[1]) : own.emplace().path();
  auto logger = std::make_shared<spdlog::logger>("vostel", std::make_shared<spdlog::sinks::stderr_sink_mt>());
  logger->set_level(std::getenv("VOSTEL_LOG") ? spdlog::level::from_str(std::getenv("VOSTEL_LOG"))
                                              : spdlog::level::warn);
  Log::replace_logger(logger);

  std::mutex mutex;
  std::condition_variable all_answered;
  int open_calls = 0;
  const char* wait = std::getenv("VOSTEL_LONGEST_AGENT_CALL");
  auto context = desk::generate_context(desk::Assets({}), {});
  Release release{.version = context.version};
  if (count > 2) release = record::from_json<Release>(record::parse(arguments[2]).value()).value();
  update::Program program{
      release.version, release.file, folder, {release.api, release.updaterKey, release.manifestKeys}};
  wire::web::HttpsOptions https{.trusted_certificate = release.certificate};
  if (count > 2 && app::take_former_release(program, https)) app::start_again(program.file, {});

  app::BackEnd back_end({
      .identifier = context.identifier,
      .version = program.version,
      .program = program.file,
      .publisher = program.publisher,
      .folders = {folder, folder, folder / "logs"},
      .secrets = platform::open_secret_files(folder / "secrets"),
      .desk = std::make_shared<desk::RecordingDesk>(),
      .deliver = print_event,
      .https = https,
      .security_keys = std::make_shared<test::SoftwareKeyPort>(std::vector{test::SoftwareKey()}),
      .notifications = std::make_shared<test::QuietNotifications>(),
      .longest_agent_call = std::chrono::milliseconds(wait ? std::atoi(wait) : 45'000),
  });

  for (std::string line; std::getline(std::cin, line);) {
    if (line.empty()) continue;
    auto call = record::parse(line);
    auto* object = call ? call->if_object() : nullptr;
    auto* name = object ? object->if_contains("cmd") : nullptr;
    if (!name || !name->is_string()) {
      print(R"({"id":null,"error":"a call is one line: {\"id\":1,\"cmd\":\"…\",\"args\":{}}"})");
      continue;
    }
    auto part = [&](std::string_view key, std::string_view otherwise) {
      auto* value = object->if_contains(key);
      return value ? json::serialize(*value) : std::string(otherwise);
    };
    {
      std::lock_guard lock(mutex);
      ++open_calls;
    }
    back_end.call({"main"}, std::string(name->get_string()), SecureString(part("args", "{}")),
                  [&, id = part("id", "null")](const bridge::Answer& answer) {
                    print("{\"id\":" + id +
                          (answer ? ",\"ok\":" + *answer
                                  : ",\"error\":" + json::serialize(json::string(answer.error().text))) +
                          "}");
                    std::lock_guard lock(mutex);
                    --open_calls;
                    all_answered.notify_all();
                  });
  }
  std::unique_lock lock(mutex);
  all_answered.wait(lock, [&] { return open_calls == 0; });
}
