#include "app/back_end.h"

#include <pthread.h>

#include <boost/asio/post.hpp>

#include "accounts/account_switch.h"
#include "accounts/commands.h"
#include "accounts/server_address.h"
#include "app/closing.h"
#include "app/commands.h"
#include "app/environment.h"
#include "app/links.h"
#include "cache/commands.h"
#include "desk/window_commands.h"
#include "hosts/commands.h"
#include "hosts/state.h"
#include "keys/commands.h"
#include "keys/pending_export_keys.h"
#include "keys/state.h"
#include "local_fs/commands.h"
#include "settings/commands.h"
#include "ssh/commands.h"
#include "ssh/connector.h"
#include "ssh/security_key_prompts.h"
#include "ssh/session.h"
#include "ssh/terminals.h"
#include "ssh/update_gate.h"
#include "teams/team_keys.h"
#include "update/mandatory_gate.h"
#include "vault/commands.h"
#include "vault/parked_copies.h"
#include "vault/state.h"

namespace vostel::app {
namespace {

accounts::Service service_of(std::string_view identifier) {
  if (auto environment = environment_of(identifier)) return {std::move(environment->apiUrl)};
  return {};
}

}  // namespace

/// The shared states, in the order in which they may know each other.
struct BackEnd::States {
  explicit States(Surroundings given, const rt::Executor& executor)
      : surroundings(std::move(given)),
        events(surroundings.deliver),
        closing(*surroundings.desk, executor, [] { return size_t{0}; }),
        links(events, surroundings.link_schemes),
        files(surroundings.folders.data, executor),
        service(service_of(surroundings.identifier)),
        https(surroundings.https),
        keychain(*surroundings.secrets, credential_name(surroundings.identifier)),
        device_keys(executor, keychain),
        cache(executor, surroundings.folders.data, device_keys, keychain),
        key_manager(executor),
        account_switch(pending_export_keys),
        vault(executor),
        connections(executor),
        known_hosts(surroundings.folders.data, device_keys, key_manager),
        ssh_sessions(executor),
        hid_worker(executor, surroundings.security_keys),
        security_key_prompts(events, hid_worker, executor),
        connector({
            .events = events,
            .settings = settings::Settings(files.settings()),
            .accounts = key_manager,
            .hosts = hosts,
            .vault = vault,
            .known_hosts = known_hosts,
            .sign = std::bind_front(ssh::webauthn_sign_challenge, std::ref(hid_worker),
                                    std::ref(security_key_prompts)),
        }),
        log_folders(surroundings.folders.data, device_keys),
        session_logs(executor, {events, settings::Settings(files.settings()), key_manager, log_folders}),
        terminals(executor, events, ssh_sessions, session_logs) {
    account_switch.add(vault);
    account_switch.add(hosts);
    account_switch.add(fingerprints);
    account_switch.add(teams);
    account_switch.add(known_hosts);
    account_switch.add(connections);
    account_switch.add(ssh_sessions);
    account_switch.add(terminals);
    hosts::add_parked_copies(parked_copies);
    update_gate.ask = std::bind_front(&update::MandatoryGate::check_mandatory_update_gate, &mandatory_gate);
    hosts.on_forget_host_key(std::bind_front(&ssh::KnownHostsStores::forget, &known_hosts));
    key_manager.on_account_switch(std::bind_front(&accounts::AccountSwitch::run, &account_switch));
    signed_in = {
        .lock = [this] { return key_manager.lock(); },
        .require_user = [this](auto& user_id) -> Result<void> {
          TRY(key_manager.require_user(user_id));
          return {};
        },
    };
  }

  Surroundings surroundings;
  desk::Events events;
  Closing closing;
  DeepLinks links;
  settings::StoreFiles files;
  accounts::Service service;
  net::HttpsClient https;
  cache::Keychain keychain;
  cache::CachedDeviceKeys device_keys;
  cache::Cache cache;
  keys::KeyManagerState key_manager;
  keys::PendingExportKeyStore pending_export_keys;
  accounts::AccountSwitch account_switch;
  cache::SignedInAccount signed_in;
  teams::TeamKeyManagerState teams;
  vault::VaultManagerState vault;
  vault::ParkedCopies parked_copies;
  hosts::HostManagerState hosts;
  hosts::FingerprintManagerState fingerprints;
  ssh::ConnectionManager connections;
  ssh::KnownHostsStores known_hosts;
  ssh::SshSessionManager ssh_sessions;
  platform::HidWorker hid_worker;
  ssh::SecurityKeyPrompts security_key_prompts;
  ssh::Connector connector;
  update::MandatoryGate mandatory_gate{surroundings.folders.data, surroundings.version};
  ssh::UpdateGate update_gate;
  ssh::LogFolders log_folders;
  ssh::SessionLogRegistry session_logs;
  ssh::Terminals terminals;

  void share_with(desk::Commands& commands) {
    auto share = [&](auto&... each) { (commands.share(each), ...); };
    share(*surroundings.desk, links, files, service, https, keychain, device_keys, cache, key_manager,
          pending_export_keys, signed_in, teams, vault, parked_copies, hosts, fingerprints, connections,
          known_hosts, ssh_sessions, hid_worker, security_key_prompts, connector, update_gate, log_folders,
          session_logs, terminals);
  }
};

BackEnd::BackEnd(Surroundings surroundings) {
  states_ = std::make_unique<States>(std::move(surroundings), loop_.executor());
  states_->share_with(commands_);
  for (auto add : {desk::add_window_commands, settings::add_commands, cache::add_commands, keys::add_commands,
                   accounts::add_commands, vault::add_commands, hosts::add_commands, ssh::add_commands,
                   local_fs::add_commands, app::add_commands, add_link_commands})
    add(commands_);

  states_->surroundings.desk->attach(
      loop_.executor(),
      {
          .call = std::bind_front(&BackEnd::call, this),
          .close_requested = [this](auto& window) { states_->closing.close_requested(window); },
          .destroyed = [this](auto&) { states_->closing.destroyed(); },
          .focused = {},
      });
  thread_ = std::thread([this] { loop_.run(); });
  pthread_setname_np(thread_.native_handle(), "back-end");
}

BackEnd::~BackEnd() {
  rt::spawn(loop_.executor(), end());
  thread_.join();
  // Tasks hold on to the states, so they go first. Work that can't be ended keeps both.
  if (!loop_.drop_tasks()) states_.release();
}

/// What must be done before the program ends.
Task<> BackEnd::end() {
  ending_.cancel();
  states_->vault.clear_all();  // no need to read any more keys
  states_->hid_worker.close();
  co_await states_->terminals.end_all();
  loop_.stop();
}

void BackEnd::started(std::vector<std::string> arguments) {
  boost::asio::post(loop_.executor(),
                    [this, arguments = std::move(arguments)] { states_->links.started(arguments); });
}

void BackEnd::call(desk::Caller caller, std::string name, SecureString arguments,
                   std::function<void(desk::Answer)> answer) {
  auto run = [](const desk::Commands& commands, rt::Cancel ending, desk::Caller caller, std::string name,
                SecureString arguments, std::function<void(desk::Answer)> answer) -> Task<> {
    auto payload = record::parse(arguments, record::wiped_storage());
    if (!payload) co_return answer(std::unexpected(payload.error().text));
    auto result = co_await ending.run(commands.call(std::move(caller), std::move(name), std::move(*payload)));
    if (result) answer(std::move(*result));
  };
  rt::spawn(loop_.executor(), run(commands_, ending_, std::move(caller), std::move(name),
                                  std::move(arguments), std::move(answer)));
}

}  // namespace vostel::app
