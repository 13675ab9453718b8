#include "agents/tools/root_files.h"

#include "base/log.h"
#include "connect/programs/root_access.h"

namespace vostel::agents {
namespace {

constexpr Log log{"vostel_lib::agents::connection"};

using Kind = connect::ElevationError::Kind;

constexpr int most_refusals = 3;  // as many as sudo allows

/// Asks about the host's key if the user hasn't confirmed it yet, before a password is sent there.
Task<Result<void>> confirm_key(AgentConnection& connection, const Errand& errand, const Errands& errands) {
  if (CO_TRY(co_await connection.key_is_confirmed())) co_return Result<void>();
  auto question = errand.question(ApprovalKind::hostKey);
  question.action = errand.kind;
  question.detail = connection.ssh().host_key().fingerprint();
  auto outcome = CO_TRY(co_await errands.ask(errand, std::move(question)));
  if (outcome.kind != Outcome::Kind::once && outcome.kind != Outcome::Kind::always)
    co_return fail(errands.why_not(
        errand, outcome.kind, "The user did not confirm the server's host key; nothing was done as root."));
  co_return co_await connection.confirm_key();
}

Task<Result<SecureString>> ask_for_password(const AgentConnection& connection, const Errand& errand,
                                            const Errands& errands, const std::string& account,
                                            bool last_was_wrong) {
  auto question = errand.question(ApprovalKind::sudoPassword);
  question.action = errand.kind;
  question.username = account.empty() ? connection.username() : account;
  if (last_was_wrong) question.wrongPassword = true;
  auto outcome = CO_TRY(co_await errands.ask(errand, std::move(question)));
  if (outcome.kind == Outcome::Kind::password) co_return std::move(outcome.password);
  co_return fail(errands.why_not(errand, outcome.kind,
                                 "The user did not give vostel sudo's password; nothing was done as root."));
}

}  // namespace

Task<Result<SftpClient>> open_root_files(AgentConnection& connection, const Errand& errand,
                                         const Errands& errands) {
  CO_TRY(errands.may_still(errand));
  connection.touch();
  auto& channel = connection.root_files;
  auto lock = co_await channel.taken.lock();
  if (channel.client) co_return channel.client;

  std::optional<connect::RootTools> tools;
  std::optional<connect::SudoPassword> password;
  auto open = [&](std::shared_ptr<connect::Connection> own)
      -> Task<Result<connect::RootFiles, connect::ElevationError>> {
    if (!tools) tools = CO_TRY(co_await connect::find_root_tools(own->ssh()));
    auto root =
        CO_TRY(co_await connect::open_root_files(own->ssh(), *tools, password ? &*password : nullptr));
    root.client = with_connection(std::move(root.client), std::move(own));
    co_return root;
  };
  for (int refusals = 0;;) {
    auto opened = co_await connection.programs().run_at_once(open);
    if (opened) {
      log.info("[Agents] Files as root through {}", opened->access.tool);
      co_return channel.client = std::move(opened->client);
    }
    auto& error = opened.error();
    bool is_wrong = error.kind == Kind::wrong_password && ++refusals < most_refusals;
    bool is_others = !error.account.empty() && ++refusals < most_refusals;
    bool is_missing = error.kind == Kind::password_required && (!password || is_others);
    if (!is_wrong && !is_missing) {
      bool is_told = password && !password->text.empty() && error.text.contains(password->text.view());
      co_return fail(
          is_told ? "sudo did not run the command. Its output contained the password, so it is not shown."
                  : std::move(error.text));
    }
    auto account = password && error.account.empty() ? std::move(password->account) : error.account;
    password.reset();
    CO_TRY(errands.may_still(errand));
    CO_TRY(co_await confirm_key(connection, errand, errands));
    CO_TRY(errands.may_still(errand));
    auto text = co_await ask_for_password(connection, errand, errands, account, is_wrong);
    password = {CO_TRY(std::move(text)), std::move(account)};
    CO_TRY(errands.may_still(errand));
    connection.touch();
  }
}

}  // namespace vostel::agents
