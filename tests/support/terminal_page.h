#pragma once

#include <fstream>
#include <map>

#include "support/backend.h"
#include "support/sshd.h"

namespace vostel::test {

/// A page that uses terminals on one server, with a vault of its own that contains the host "box".
class TerminalPage {
 public:
  explicit TerminalPage(std::string sshd_config = {}) : TerminalPage(SshdOptions{std::move(sshd_config)}) {}
  explicit TerminalPage(SshdOptions options) : server(std::move(options)) {
    // Until the user has saved it or put that off, the program asks before it ends.
    backend.call("vault.forget_recovery_key", {{"userId", user_id}});
    std::ifstream file(server.key());
    auto key = backend.call("ssh_import_key", {{"content", std::string(std::istreambuf_iterator(file), {})}});
    key_entry = backend.seal(user_id, "key",
                             {{"type", "ssh-key"},
                              {"label", "key"},
                              {"keyType", key.at("key_type")},
                              {"publicKey", key.at("public_key")},
                              {"fingerprint", key.at("fingerprint")},
                              {"privateKey", key.at("private_key")},
                              {"createdAt", 1}});
    backend.call("vm_load_key_entry", {{"encryptedEntry", key_entry}});
    add_host("box", server.port());
  }

  /// Adds a host with this id and name on this computer, which accepts the page's key.
  void add_host(const std::string& id, uint16_t port, json::object more = {}) {
    more.insert({{"name", id},
                 {"host", "127.0.0.1"},
                 {"port", port},
                 {"username", Sshd::user},
                 {"authType", "publicKey"},
                 {"sshKeyId", "key"},
                 {"createdAt", 1}});
    backend.call("host_load", {{"encryptedHost", backend.seal(user_id, id, more)}});
  }

  Sshd server;
  Backend backend;
  const std::string user_id{
      backend.call("km_local_vault_create", {{"input", {{"password", ""}}}}).at("userId").as_string()};

  json::value key_entry;  ///< the entry of the key "key", as the page stores it

  /// The arguments that open a terminal with this session id.
  static json::object to_box(const std::string& session, json::object more = {}) {
    more.insert({{"hostEntryId", "box"}});
    more["sessionId"] = session;
    more["connectionId"] = "c-" + session;
    return {{"input", more}};
  }

  /// Opens a terminal. Throws if that fails.
  json::value connect(const std::string& session, json::object more = {}) {
    auto answer =
        backend.wait(backend.begin("ssh_connect_with_vault_entry", to_box(session, std::move(more))));
    if (!answer) throw std::runtime_error(answer.error().text);
    return json::parse(json::parse(*answer).as_string());
  }

  auto type(const std::string& session, std::string_view text) {
    return backend.begin("ssh_send_data",
                         {{"sessionId", session}, {"data", json::array(text.begin(), text.end())}});
  }

  /// Returns the terminal's output since the last call, up to and including `end`.
  std::string read_until(const std::string& session, std::string_view end) {
    std::string& text = printed_[session];
    while (!text.contains(end)) {
      auto event = backend.next_event("ssh-data-" + session);
      if (event.name.empty()) return std::exchange(text, {});
      text += as_text(std::get<Bytes>(event.payload));
    }
    auto read = text.substr(0, text.find(end) + end.size());
    text.erase(0, read.size());
    return read;
  }

  /// Waits for the event that a page gets when the terminal ends, and returns its payload.
  json::value end_of(const std::string& session) {
    return backend.next_payload("ssh-disconnected-" + session);
  }

 private:
  std::map<std::string, std::string> printed_;
};

}  // namespace vostel::test
