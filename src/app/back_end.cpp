/*
 * Runs the program's back end on a thread of its own. `BackEnd` builds the program-wide states,
 * shares them with the commands, attaches the desk and only then starts the loop, so work posted
 * during set-up waits until all is in place. A page's call enters through `call`, is parsed and
 * run on the loop, and is answered through a callback. An account's states live in a scope that is
 * filled by `make_account_states`, and code here asks `key_manager` for the current scope each
 * time. At the end, the destructor runs `end` on the loop and joins the thread before it destroys
 * the states.
 */
#include "app/back_end.h"

#include <pthread.h>

#include <boost/asio/post.hpp>

#include "account/commands.h"
#include "account/key_manager.h"
#include "account/pending_export_keys.h"
#include "account/proxies/commands.h"
#include "account/proxies/web_sockets.h"
#include "account/server/commands.h"
#include "account/server_address.h"
#include "agents/agents.h"
#include "agents/commands.h"
#include "app/commands.h"
#include "app/environment.h"
#include "app/links.h"
#include "app/shown_sessions.h"
#include "cache/commands.h"
#include "connect/commands.h"
#include "connect/connection_manager.h"
#include "connect/connector.h"
#include "connect/security_key_prompts.h"
#include "desk/path_commands.h"
#include "desk/window_commands.h"
#include "people/teams/commands.h"
#include "people/teams/person_check.h"
#include "people/teams/team_chains.h"
#include "people/teams/team_keys.h"
#include "people/transparency/commands.h"
#include "people/transparency/key_transparency.h"
#include "sessions/archives/commands.h"
#include "sessions/archives/local_archives.h"
#include "sessions/files/commands.h"
#include "sessions/files/file_session.h"
#include "sessions/files/local_work.h"
#include "sessions/files/watched_copies.h"
#include "sessions/forwards/tunnel_commands.h"
#include "sessions/forwards/tunnels.h"
#include "sessions/root/commands.h"
#include "sessions/root/files_for_root.h"
#include "sessions/terminal/terminal_commands.h"
#include "sessions/terminal/terminals.h"
#include "settings/commands.h"
#include "update/commands.h"
#include "update/mandatory_gate.h"
#include "update/run_records.h"
#include "vault/backup/commands.h"
#include "vault/commands.h"
#include "vault/fingerprint_manager.h"
#include "vault/host_manager.h"
#include "vault/openssh/commands.h"
#include "vault/sharing/commands.h"
#include "vault/vault_manager.h"
#include "workspace/commands.h"
#include "workspace/drag.h"

namespace vostel::app {
namespace {

/// Files of this computer that were dropped on the window from another program. The browser's own events
/// don't have their paths.
const bridge::EventOf<std::vector<sessions::PagePath>> files_dropped("files-dropped");

account::Service service_of(std::string_view identifier) {
  if (auto environment = environment_of(identifier)) return {std::move(environment->apiUrl)};
  return {};
}

}  // namespace

/// The states that live as long as the program, in the order of their dependencies.
struct BackEnd::States {
  // Members are initialised in the order of their declarations below, whatever the order here.
  // `workspace` comes before `key_manager`, so `shown_sessions` may only keep the reference for
  // later and not use it yet. The same holds for `unfinished`, which `windows` gets: it must not
  // be called until construction is over.
  explicit States(Surroundings given, const rt::Executor& executor)
      : surroundings(std::move(given)),
        events(surroundings.deliver),
        workspace(events, shown_sessions(key_manager)),
        spare_window(executor, *surroundings.desk),
        drags(executor, *surroundings.desk, events, workspace),
        windows(executor, *surroundings.desk, spare_window, workspace, surroundings.main_window,
                std::bind_front(&States::unfinished, this)),
        links(events, surroundings.link_schemes),
        files(surroundings.folders.data),
        service(service_of(surroundings.identifier)),
        https(surroundings.https),
        keychain(*surroundings.secrets, credential_name(surroundings.identifier)),
        device_keys(keychain, surroundings.folders.data),
        cache(surroundings.folders.data, account::device_of(device_keys, keychain)),
        network(executor),
        key_manager(executor),
        key_transparency(cache, keychain, surroundings.key_logs),
        hid_worker(surroundings.security_keys),
        security_key_prompts(events, hid_worker, executor),
        log_folders(surroundings.folders.data, device_keys),
        session_logs(executor, {events, settings::Settings(files.settings()), log_folders}),
        agent_port(executor) {
    key_manager.make_states_with(std::bind_front(&States::make_account_states, this));
    key_manager.remove_files_with(
        [copies = edit_copies(), data = surroundings.folders.data](auto& user_id) -> Result<void> {
          // The first result is held back so that a failure to remove the copies doesn't keep the
          // logs from being removed. If both fail, the error about the logs is the one returned.
          auto removed = sessions::remove_edit_copies(copies, user_id);
          TRY(sessions::remove_session_logs(data, user_id));
          return removed;
        });
    surroundings.notifications->on_chosen(
        [this, executor] { boost::asio::post(executor, [this] { windows.show_main_window(); }); });
  }

  workspace::Windows::Unfinished unfinished() {
    // The counts come from two lifetimes: tunnels and agents belong to the open account, archives
    // and deletions to the program. The scope is used without a check and so must exist whenever
    // this runs, but the session may be null, and then no recovery key is reported.
    auto& account = *key_manager.scope();
    auto* session = key_manager.session();
    return {.tunnels = account.get<sessions::Tunnels>().count(),
            .archives = archives.count(),
            .deletions = deletions.running.size(),
            .agents_hosts = account.get<agents::Agents>().hosts_in_use(),
            .shows_recovery_key = session && session->unsaved_recovery_key};
  }

  // Both `WatchedCopies` and the removal of an account's files use this path. If they differed,
  // copies would be left behind after the removal.
  fs::path edit_copies() const { return surroundings.folders.local_data / "vostel-edit"; }

  /// Creates the states that live as long as the account is open, in the order in which they will be closed.
  void make_account_states(account::Scope& scope) {
    // A state is made after those it is given: `connector` needs `vault`, `hosts` and
    // `known_hosts`, and `tunnels` needs `connector` and `attempts`. As the order here is also the
    // order of closing, moving a line changes both.
    settings::Settings settings(files.settings());
    auto& sessions = scope.make<sessions::Sessions>(scope);
    auto& terminals = scope.make<sessions::Terminals>(scope, events, sessions, session_logs, network);
    scope.make<ShownAccount>(scope, key_manager, terminals, workspace, windows);
    auto& transfers =
        scope.make<sessions::TransferQueue>(sessions::around_transfers(scope, events, sessions));
    auto& server_sessions = scope.make<account::ServerSessions>(
        scope, account::ServerSessions::States{cache, keychain, settings, service});
    scope.make<account::WebSockets>(scope, events, server_sessions, https);
    scope.make<people::TeamKeyManagerState>();
    scope.make<people::TeamChains>(cache);
    auto& vault = scope.make<vault::VaultManagerState>(scope, kdf_budget);
    auto& hosts = scope.make<vault::HostManagerState>(scope);
    scope.make<vault::FingerprintManagerState>(scope);
    auto& known_hosts = scope.make<connect::KnownHostsStore>(scope, surroundings.folders.data, device_keys);
    auto& attempts = scope.make<connect::ConnectionManager>(
        scope.back_end(), connect::ConnectionManager::States{events, settings, hosts, known_hosts});
    // `std::ref` is needed below, as `bind_front` would otherwise store its own copies of the
    // worker and the prompts.
    auto& connector = scope.make<connect::Connector>(
        scope,
        connect::Connector::States{settings, hosts, vault, known_hosts,
                                   std::bind_front(connect::webauthn_sign_challenge, std::ref(hid_worker),
                                                   std::ref(security_key_prompts))});
    auto& shown_files = scope.make<sessions::FileSessions>(scope, sessions, connector, network, transfers,
                                                           sessions::files_for_root);
    show_files(shown_files, workspace);
    scope.make<sessions::WatchedCopies>(scope, events, transfers, sessions::files_of(sessions),
                                        edit_copies());
    scope.make<agents::Agents>(
        scope, agents::Agents::States{events, *surroundings.desk, surroundings.notifications, agent_port,
                                      surroundings.folders.data, device_keys, settings, hosts, known_hosts,
                                      connector, sessions, terminals, surroundings.longest_agent_call});
    auto& tunnels = scope.make<sessions::Tunnels>(sessions::Tunnels::States{
        events, sessions, attempts, {scope, settings, hosts, known_hosts, connector, network}});
    // `terminals` is made before `tunnels` and can't be given them, so the link is added here. It
    // holds a bare reference, so no session may be reported as ended after `tunnels` is gone.
    terminals.watch({.ended = [&tunnels](auto& session, auto&) { tunnels.session_ended(session); }});
    scope.make<vault::backup::Backups>(surroundings.folders.data);
  }

  Surroundings surroundings;
  bridge::Events events;
  workspace::Workspace workspace;
  desk::SpareWindow spare_window;
  workspace::Drags drags;
  sessions::ArchiveWork archives;
  sessions::LocalDeletions deletions;
  workspace::Windows windows;
  DeepLinks links;
  settings::StoreFiles files;
  account::Service service;
  wire::web::HttpsClient https;
  account::Keychain keychain;
  account::CachedDeviceKeys device_keys;
  cache::Cache cache;
  platform::NetworkWatch network;
  account::KeyManagerState key_manager;
  people::KeyTransparency key_transparency;
  people::PersonCheck person_check{
      std::bind_front(&people::KeyTransparency::confirm_person_keys, &key_transparency)};
  // Belongs to the program, so the vault states of each account opened in turn get the same one.
  vault::KdfBudget kdf_budget;
  platform::HidWorker hid_worker;
  connect::SecurityKeyPrompts security_key_prompts;
  update::Program program{surroundings.version, surroundings.program, surroundings.folders.data,
                          surroundings.publisher};
  update::RunConfirmation run_confirmation{program};
  update::MandatoryGate mandatory_gate{program};
  sessions::LogFolders log_folders;
  sessions::SessionLogRegistry session_logs;
  agents::AgentPort agent_port;

  // Shares references, so the states must outlive the commands' use of them. The account's scope
  // is shared as a function instead, since another scope may take its place while the program
  // runs. `network`, `kdf_budget` and `agent_port` are left out: they reach only the states that
  // are given them.
  void share_with(bridge::Commands& commands) {
    auto share = [&](auto&... each) { (commands.share(each), ...); };
    share(*surroundings.desk, events, workspace, spare_window, drags, archives, deletions, windows, links,
          files, service, https, keychain, device_keys, cache, key_manager, key_manager.pending_export_keys(),
          key_transparency, person_check, hid_worker, security_key_prompts, program, run_confirmation,
          mandatory_gate, log_folders, session_logs);
    commands.share_current([this] { return key_manager.scope(); });
  }
};

BackEnd::BackEnd(Surroundings surroundings) {
  states_ = std::make_unique<States>(std::move(surroundings), loop_.executor());
  states_->share_with(commands_);
  for (auto add : {desk::add_window_commands,
                   desk::add_path_commands,
                   settings::add_commands,
                   update::add_commands,
                   cache::add_commands,
                   account::add_commands,
                   account::add_server_commands,
                   account::add_proxy_commands,
                   people::add_transparency_commands,
                   people::add_team_commands,
                   vault::add_commands,
                   vault::add_sharing_commands,
                   vault::openssh::add_commands,
                   vault::backup::add_commands,
                   connect::add_commands,
                   sessions::add_terminal_commands,
                   sessions::add_tunnel_commands,
                   sessions::add_file_commands,
                   sessions::add_root_commands,
                   sessions::add_archive_commands,
                   workspace::add_commands,
                   agents::add_commands,
                   app::add_commands,
                   add_link_commands})
    add(commands_);

  // Unlike `call`, which spawns its work on the loop, the callbacks for closing, destroying and
  // dropping touch the states directly and don't change threads themselves. They depend on being
  // run on the executor given first.
  states_->surroundings.desk->attach(
      loop_.executor(),
      {
          .may_call = std::bind_front(&bridge::Commands::may_call, &commands_),
          .call = std::bind_front(&BackEnd::call, this),
          .close_requested = [this](auto& window) { states_->windows.close_requested(window); },
          .session_ends = std::bind_front(&workspace::Windows::session_ends, &states_->windows),
          .destroyed =
              [this](auto& window) {
                states_->key_manager.scope()->get<account::WebSockets>().window_gone(window);
                states_->windows.destroyed(window);
              },
          .dropped =
              [this](auto& window, auto paths) {
                std::vector<sessions::PagePath> files;
                for (auto& path : paths) files.push_back({std::move(path)});
                states_->events.emit_to(window, files_dropped(), files);
              },
      });
  thread_ = std::thread([this] { loop_.run(); });
  // Linux refuses a thread name of more than 15 characters.
  pthread_setname_np(thread_.native_handle(), "back-end");
}

BackEnd::~BackEnd() {
  // `end` stops the loop as its last step, which lets `join` return. The destructor must not run
  // on the back-end thread, as that thread would then wait for itself.
  rt::spawn(loop_.executor(), end());
  thread_.join();
  // Tasks use the states, so they are destroyed first. If some work can't be ended, the states are never
  // destroyed.
  if (!loop_.drop_tasks()) states_.release();
}

/// Completes what must be done before the program ends.
Task<> BackEnd::end() {
  ending_.cancel();
  states_->archives.stop();
  states_->hid_worker.close();
  // The two seconds cover the account and the logs together. If the account takes 0.4 seconds, the
  // logs get 1.6; if it uses up its limit of 1 second, they still get 1. The confirmation then has
  // up to 1 second of its own, so the whole can take about 3.
  constexpr auto limit = std::chrono::seconds(2);
  auto deadline = std::chrono::steady_clock::now() + limit;
  co_await rt::within(limit / 2, [](States& states) -> Task<bool> {
    co_await states.key_manager.end();
    co_return true;
  }(*states_));
  // Comes after the account's end, as its terminals use these logs.
  co_await states_->session_logs.close_session_logs_on_quit(deadline - std::chrono::steady_clock::now());
  co_await rt::within(limit / 2, states_->run_confirmation.confirm_at_exit());
  // Must come last: once the loop stops, nothing awaited here would resume.
  loop_.stop();
}

void BackEnd::started(std::vector<std::string> arguments) {
  boost::asio::post(loop_.executor(),
                    [this, arguments = std::move(arguments)] { states_->links.started(arguments); });
}

void BackEnd::call(bridge::Caller caller, std::string name, SecureString arguments,
                   std::function<void(bridge::Answer)> answer) {
  // Everything goes in as a parameter, because `run` is gone when `call` returns, while its
  // coroutine still has work to do on the loop. Parameters live on in the coroutine's frame;
  // captures would dangle. `commands` is only a reference, so `commands_` has to outlive the task.
  auto run = [](const bridge::Commands& commands, rt::Cancel ending, bridge::Caller caller, std::string name,
                SecureString arguments, std::function<void(bridge::Answer)> answer) -> Task<> {
    // Arguments can hold passwords, so the parsed form also goes into storage that is wiped, to
    // match the SecureString it comes from.
    auto payload = record::parse(arguments, record::wiped_storage());
    if (!payload) co_return answer(std::unexpected(payload.error()));
    auto result = co_await ending.run(commands.call(std::move(caller), std::move(name), std::move(*payload)));
    // No result means that `end` has cancelled `ending_`, and the page then gets no answer. A
    // command's own failure is inside the result and is answered like any other.
    if (result) answer(std::move(*result));
  };
  rt::spawn(loop_.executor(), run(commands_, ending_, std::move(caller), std::move(name),
                                  std::move(arguments), std::move(answer)));
}

}  // namespace vostel::app
