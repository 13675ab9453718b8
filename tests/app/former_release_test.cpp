/*
 * Plays an update through with real processes: 1.2.0 installs 1.3.0, which is killed in each of
 * its first three starts, and the fourth start must bring the old file back. Running starts the
 * program's file and exchanges lines of JSON with it. FormerRelease makes the releases, publishes
 * them through a test service and takes the program through the steps of an update. All runs use
 * the same data folder, so the vaults and the state of the update pass from one to the next.
 */
#include <gmock/gmock.h>

#include <csignal>

#include "rt/threads.h"
#include "support/must.h"
#include "support/process_stream.h"
#include "support/release_service.h"

namespace vostel {
namespace {

using test::must;
using testing::HasSubstr;

/// Starts a program from its file and calls its commands, as a page does.
class Running {
 public:
  explicit Running(const fs::path& file) : process_({file.native()}) {}

  // Lines without an id are no answers and are skipped. The id can be 1 each time, because a call
  // is answered before the next is written. Throws if the answer is an error or the program ends
  // first.
  json::value call(std::string name, json::object arguments = {}) {
    auto call =
        json::serialize(json::object{{"id", 1}, {"cmd", name}, {"args", std::move(arguments)}}) + "\n";
    must(rt::run(process_.write(as_bytes(call))));
    for (;;) {
      auto line = json::parse(next_line()).as_object();
      if (!line.contains("id")) continue;
      if (line.contains("error")) throw std::runtime_error(name + ": " + json::serialize(line.at("error")));
      return line.at("ok");
    }
  }
  void kill() { ::kill(process_.process(), SIGKILL); }
  /// Quits the program normally.
  void end() {
    // Reading on until the output ends waits for the program to finish and keeps it from getting
    // stuck on output that nobody takes.
    rt::run(process_.finish_writing());
    std::array<uint8_t, 4096> rest;
    while (must(rt::run(process_.read_some(rest))) != 0) continue;
  }

 private:
  // A piece may hold part of a line or several lines. What comes after the first line break stays
  // in received_ for the next call.
  std::string next_line() {
    size_t end;
    while ((end = received_.find('\n')) == received_.npos) {
      std::array<uint8_t, 4096> piece;
      size_t size = must(rt::run(process_.read_some(piece)));
      if (size == 0) throw std::runtime_error("the program has ended");
      received_ += as_text(std::span(piece).first(size));
    }
    auto line = received_.substr(0, end);
    received_.erase(0, end + 1);
    return line;
  }

  test::ProcessStream process_;
  std::string received_;
};

class FormerRelease : public testing::Test {
 protected:
  /// A release is one file: here a script that runs the back end as this version.
  std::string release(std::string version) {
    auto publisher = service.publisher();
    // The version is part of the script, so two releases differ in content and hash, while the
    // same version gives the same text again, which the test uses to recognize the installed file.
    json::object release{{"version", version},
                         {"file", file.native()},
                         {"api", publisher.api},
                         {"updaterKey", publisher.updater_key},
                         {"manifestKeys", publisher.manifest_keys},
                         {"certificate", service.certificate()}};
    // `exec` replaces the shell with the back end under the same process id, so kill() hits the
    // back end itself.
    return fmt::format("#!/bin/sh\nexec {} {} '{}'\n", VOSTEL_BRIDGE, (folder / "data").native(),
                       json::serialize(release));
  }

  void update_to(Running& program, std::string version) {
    auto file = release(version);
    service.publish(version, file);
    EXPECT_EQ(program.call("update_verify_manifest_signature", service.manifest(version, file)), true);
    json::object payload{
        {"endpoint", service.publisher().api + "/api/releases/vostel-check?targetVersion=" + version},
        {"expectedVersion", version},
        {"releaseId", version},
        {"expectedSha256", crypto::sha256_hex(as_bytes(file))}};
    // The installation takes the same payload as the download, with the path that the download
    // returned.
    payload["artifactPath"] = program.call("update_download_artifact", {{"payload", payload}}).at("path");
    // Stored before the installation, so that the pending update is already on record when the new
    // version first starts.
    program.call("store.set",
                 {{"file", "update-state.local.json"},
                  {"values",
                   {{"updateState",
                     {{"pendingUpdate", {{"targetVersion", version}, {"installScheduled", true}}},
                      {"activeChannel", "stable"},
                      {"installRing", "1"}}}}}});
    EXPECT_EQ(program.call("update_install_downloaded", {{"payload", payload}}).at("version"),
              json::string(version));
  }

  // Must stand before `file`, whose path is made from it when the members are initialized.
  test::TempFolder folder;
  const fs::path file = folder / "vostel";
  test::ReleaseService service;
};

TEST_F(FormerRelease, IsRestoredAfterThreeFailedStarts) {
  auto old_release = release("1.2.0");
  // Needs the permission to execute, since Running starts this file directly.
  must(write_file(file, as_bytes(old_release), 0755));
  std::vector<json::value> vaults;
  {
    Running old(file);
    for (int vault = 0; vault < 2; ++vault) {
      vaults.push_back(old.call("km_local_vault_create", {{"input", {{"password", ""}}}}).at("userId"));
      old.call("km_logout");
    }
    old.call("update_report_frontend_ready");
    update_to(old, "1.3.0");
    old.end();
  }
  service.publish("1.2.0", old_release);
  for (int start = 0; start < 3; ++start) {
    Running fresh(file);
    // The answer shows that the program really ran. It is then killed without having called
    // update_report_frontend_ready, unlike the old release above, so the start counts as failed.
    fresh.call("system_os_label");
    fresh.kill();
  }
  // The third failure alone changes nothing; restoring is left to the next start.
  EXPECT_EQ(as_text(must(read_file(file))), release("1.3.0"));

  Running fourth(file);
  // The answer shows that the program is up, so the file is compared only after it.
  auto state = fourth.call("store.get", {{"file", "update-state.local.json"}, {"key", "updateState"}});
  EXPECT_EQ(as_text(must(read_file(file))), old_release);
  EXPECT_EQ(state.at("currentVersion"), "1.2.0");
  EXPECT_EQ(state.at("installedHistory").at(0).at("rolledBackFromVersion"), "1.3.0");
  // The vaults that 1.2.0 created must still open after the update and the way back.
  for (auto& vault : vaults) {
    fourth.call("km_local_vault_unlock", {{"input", {{"userId", vault}, {"password", ""}}}});
    fourth.call("km_logout");
  }
  fourth.end();
}

}  // namespace
}  // namespace vostel
