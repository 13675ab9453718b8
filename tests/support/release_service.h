#pragma once

#include "base/encoding.h"
#include "crypto/hash.h"
#include "crypto/key_pairs.h"
#include "record/record.h"
#include "support/sshd.h"
#include "support/web_server.h"
#include "update/program.h"

namespace vostel::test {

/// A publisher of releases: its keys, and the service for downloads. Programs are signed with minisign
/// itself.
class ReleaseService {
 public:
  ReleaseService() {
    run_program({"minisign", "-G", "-W", "-p", folder_ / "key.pub", "-s", folder_ / "key"});
    run_program({"minisign", "-G", "-W", "-p", folder_ / "other.pub", "-s", folder_ / "other"});
  }

  update::Publisher publisher() const {
    return {server_.url(), to_base64(read_file(folder_ / "key.pub").value()),
            "release-manifest-v1:" + to_base64(manifest_key_.public_key())};
  }
  const std::string& certificate() const { return server_.certificate(); }

  /// Publishes a program as this version, with a signature that names the version.
  void publish(std::string version, std::string program) {
    std::lock_guard lock(guard_);
    announced_ = {{"version", version},
                  {"url", server_.url() + "/files/vostel%20" + version},
                  {"signature", sign(program, "version:" + version)}};
    program_ = {200, std::move(program)};
  }

  /// Signs with the publisher's key, or with another one.
  std::string sign(std::string_view program, std::string comment, std::string key = "key") {
    (void)write_file(folder_ / "file", as_bytes(program));
    run_program({"minisign", "-S", "-s", folder_ / key, "-m", folder_ / "file", "-t", std::move(comment)});
    return to_base64(read_file(folder_ / "file.minisig").value());
  }

  /// The signed manifest of a release, in the form that a page sends.
  json::object manifest(std::string_view version, std::string_view program, json::object release = {}) const {
    release["version"] = version;
    auto message = json::serialize(json::object{
        {"release", release}, {"artifacts", {{{"sha256", crypto::sha256_hex(as_bytes(program))}}}}});
    return {{"message", message},
            {"signature", to_base64(manifest_key_.sign(as_bytes(message)))},
            {"keyId", "release-manifest-v1"}};
  }

  /// Changes the service's description of the release from now on.
  void announce(json::object changes) {
    std::lock_guard lock(guard_);
    for (auto& [key, value] : changes) announced_[key] = value;
  }
  void serve(WebServer::Answer program) {
    std::lock_guard lock(guard_);
    program_ = std::move(program);
  }

  /// The targets of all requests so far, each followed by its body.
  std::vector<std::string> requests() {
    std::lock_guard lock(guard_);
    return requests_;
  }

 private:
  WebServer::Answer answer(const WebServer::Request& request) {
    std::lock_guard lock(guard_);
    requests_.push_back(std::string(request.target) + request.body);
    if (request.target.starts_with("/files/")) return program_;
    return {announced_.empty() ? 204u : 200u, announced_.empty() ? "" : json::serialize(announced_)};
  }

  TempFolder folder_;
  crypto::SigningKey manifest_key_{crypto::Key32::random()};
  std::mutex guard_;
  json::object announced_;
  WebServer::Answer program_;
  std::vector<std::string> requests_;
  WebServer server_{[this](auto& request) { return answer(request); }};
};

}  // namespace vostel::test
