#include "connect/host_key.h"

#include "base/log.h"
#include "connect/page_asker.h"
#include "vault/host_text.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::host_key"}, fingerprint_log{"vostel_lib::ssh::fingerprint"};

using settings::HostKeyPolicy;

enum class HostKeyQuestionKind {
  firstUse,    ///< the host is connected to for the first time
  credential,  ///< the credentials of an identity would be sent to the host
};
BOOST_DESCRIBE_ENUM(HostKeyQuestionKind, firstUse, credential)

/// A question to pages about a host key. Without a kind, it's about a changed key.
struct HostKeyQuestion {
  std::optional<HostKeyQuestionKind> kind;
  std::string connectionId, hostId, hostname, hostName;
  uint16_t port;
  std::optional<std::string> identityId;
  std::optional<HostKeyCheck> reason;
  std::string storedFingerprint, actualFingerprint, actualHostKeyType;
  record::Nullable<HopPosition> hop;
  std::optional<bool> sendsPassword;
  std::string questionId;  ///< the answer contains it, so that it can't answer another question
};
BOOST_DESCRIBE_STRUCT(HostKeyQuestion, (),
                      (kind, connectionId, hostId, hostname, hostName, port, identityId, reason,
                       storedFingerprint, actualFingerprint, actualHostKeyType, hop, sendsPassword,
                       questionId))

struct FingerprintSaved {
  std::string hostId, hostname;
  uint16_t port;
  std::string fingerprint, hostName, username, hostKeyType, way;
  bool wasStored;  ///< the host's entry already had this key
};
BOOST_DESCRIBE_STRUCT(FingerprintSaved, (),
                      (hostId, hostname, port, fingerprint, hostName, username, hostKeyType, way, wasStored))

struct FingerprintUpdated {
  std::string hostId, fingerprint, hostKeyType, way;
};
BOOST_DESCRIBE_STRUCT(FingerprintUpdated, (), (hostId, fingerprint, hostKeyType, way))

const bridge::EventOf<HostKeyQuestion> host_key_question("ssh-fingerprint-mismatch-");
const bridge::EventOf<FingerprintSaved> fingerprint_saved("ssh-fingerprint-saved-");
const bridge::EventOf<FingerprintUpdated> fingerprint_updated("ssh-fingerprint-updated-");

/// How a question ends badly, for the user and for the log. {} is the number of seconds that it waited.
struct Refusals {
  std::string_view rejected, no_answer;
  std::string_view log_rejected = "User said no", log_no_answer = "No answer ({}s)";
};
constexpr std::string_view not_answered = "Not connected: no answer within {} seconds";
constexpr Refusals first_use{"Not connected: you did not trust this host's key", not_answered};
constexpr Refusals key_change{"Fingerprint verification failed: User rejected the new fingerprint",
                              "Fingerprint verification timeout: No user response within {} seconds",
                              "User REJECTED new fingerprint", "Fingerprint confirmation timeout ({}s)"};
constexpr Refusals credential{
    "Not connected: you did not approve sending your identity's credentials to this host", not_answered};

/// Logs how a server's key compares with the known one.
void log_comparison(const KeyVerdict& verdict, const std::string& actual) {
  if (verdict.kind == KeyVerdict::Kind::unseen) {
    fingerprint_log.info("[Fingerprint] compare_fingerprints: No stored fingerprint - first connection");
    fingerprint_log.debug("[Fingerprint] compare_fingerprints: Actual fingerprint: {}", actual);
  } else if (verdict.kind == KeyVerdict::Kind::known) {
    fingerprint_log.info("[Fingerprint] compare_fingerprints: Fingerprints MATCH - connection is safe");
    fingerprint_log.debug("[Fingerprint] compare_fingerprints: Fingerprint: {}", actual);
  } else {
    fingerprint_log.warn(
        "[Fingerprint] compare_fingerprints: MISMATCH DETECTED! This could indicate a security issue!");
    fingerprint_log.warn("[Fingerprint] compare_fingerprints: Stored:  {}", verdict.expected);
    fingerprint_log.warn("[Fingerprint] compare_fingerprints: Actual:  {}", actual);
  }
}

}  // namespace

/// Checks one server's key.
class PageAsker::Check {
 public:
  Check(PageAsker& asker, const HostKeyTarget& target, const wire::PublicKey& key)
      : asker_(asker),
        states_(asker.manager_.states_),
        policy_(states_.settings.host_key_policy()),
        target_(target),
        host_(*target.host),
        server_(target.server.with(key)),
        place_(target.hop ? fmt::format("jump host {}/{}", target.hop->index, target.hop->count) : "target") {
  }

  Task<Result<void>> run() {
    log.info("[SSH] Verifying host key of {} ({}) for connection {}", target_.host_id, place_, asker_.id());
    fingerprint_log.debug("[Fingerprint] calculate_fingerprint: Key type: {}", server_.key_type);
    fingerprint_log.info("[Fingerprint] calculate_fingerprint: Successfully calculated fingerprint: {}",
                         server_.key);
    known_ = CO_TRY(co_await states_.known_hosts.load());
    auto verdict = known_.judge(server_, host_);
    confirmed_ = verdict.confirmed;
    log_comparison(verdict, server_.key);

    if (verdict.kind == KeyVerdict::Kind::unseen)
      CO_TRY(co_await meet());
    else if (verdict.kind == KeyVerdict::Kind::known)
      CO_TRY(co_await recognise(verdict.only_in_vault));
    else
      CO_TRY(co_await accept_change(std::move(verdict.expected)));
    CO_TRY(co_await keep([server = server_, confirmed = confirmed_](KnownHosts& known) {
      return confirmed ? known.pin_confirmed(server) : known.pin_seen(server);
    }));
    co_return co_await approve_identity();
  }

 private:
  /// Handles the key of a server for which none is known.
  Task<Result<void>> meet() {
    if (policy_ == HostKeyPolicy::refuse) {
      log.warn("[SSH] Refusing host {} ({}): its key is not known and the policy refuses unknown keys",
               target_.host_id, place_);
      co_return unknown_key_refused(host_, server_.key);
    }
    // The user may take the server for the one whose key the host's entry has, or whose key was lost.
    bool seems_known = host_.serverFingerprint || host_.createdAt < known_.complete_since;
    if (must_be_confirmed(policy_, target_) || seems_known) CO_TRY(co_await ask_to_trust());
    log.info("[SSH] No stored fingerprint - saving new fingerprint: {}", server_.key);
    CO_TRY(save_in_host());
    tell_saved();
    co_return Result<void>();
  }

  /// Handles the known key, which the user may not have confirmed on this device yet.
  Task<Result<void>> recognise(bool only_in_vault) {
    // A key that was seen here before may come from a first connection whose key nobody has checked.
    if (!confirmed_ && must_be_confirmed(policy_, target_))
      CO_TRY(co_await ask_to_trust(only_in_vault ? server_.key : ""));
    log.info("[SSH] Fingerprint matches - proceeding with connection");
    if (!is_stored()) CO_TRY(save_in_host());
    tell_saved();
    co_return Result<void>();
  }

  Task<Result<void>> accept_change(std::string stored) {
    log.warn("[SSH] FINGERPRINT MISMATCH for host {} ({})! Stored: {}, Actual: {}", target_.host_id, place_,
             stored, server_.key);
    auto question = about_key();
    question.storedFingerprint = std::move(stored);
    if (target_.sends_saved_password) question.sendsPassword = true;
    CO_TRY(co_await ask(std::move(question), key_change));
    log.info("[SSH] User ACCEPTED new fingerprint");
    states_.hosts.withdraw_passwords(target_.host_id);
    CO_TRY(save_in_host());
    if (!has_moved())
      states_.events.emit(fingerprint_updated(target_.host_id),
                          FingerprintUpdated{target_.host_id, server_.key, server_.key_type, server_.way});
    confirmed_ = change_accepted_ = true;
    co_return Result<void>();
  }

  /// `stored` is the vault's fingerprint for this host, if it has one.
  Task<Result<void>> ask_to_trust(std::string stored = {}) {
    log.info(
        "[SSH] Host {} ({}) has a key not confirmed on this device (stored password: {}, policy: {}) - "
        "asking the user",
        target_.host_id, place_, target_.has_stored_password, log_text(policy_));
    auto question = about_key();
    question.kind = HostKeyQuestionKind::firstUse;
    question.storedFingerprint = std::move(stored);
    question.sendsPassword = target_.has_stored_password;
    CO_TRY(co_await ask(std::move(question), first_use));
    log.info("[SSH] User trusted the first-use host key");
    confirmed_ = true;
    co_return Result<void>();
  }

  /// An identity's credentials are only sent to a host after the user has approved exactly this address and
  /// key.
  Task<Result<void>> approve_identity() {
    auto identity = asker_.chosen_.identity_for(target_.host_id, target_.hop.has_value());
    if (!identity) co_return Result<void>();
    auto reason = known_.check_approval(target_.host_id, *identity, server_);
    if (reason == HostKeyCheck::approved) co_return Result<void>();

    // A user who has just accepted the changed key isn't asked again.
    if (reason != HostKeyCheck::hostKeyChanged || !change_accepted_) {
      log.warn("[SSH] Connect-as identity for host {} ({}) needs approval: {}", target_.host_id, place_,
               boost::describe::enum_to_string(reason, ""));
      auto question = about_key();
      question.kind = HostKeyQuestionKind::credential;
      question.identityId = identity;
      question.reason = reason;
      CO_TRY(co_await ask(std::move(question), credential));
      log.info("[SSH] User approved the connect-as identity");
    }
    co_return co_await keep(
        [host_id = target_.host_id, identity = *identity, server = server_](KnownHosts& known) {
          return known.record_approval(host_id, identity, server);
        });
  }

  HostKeyQuestion about_key() const {
    return {.connectionId = asker_.id(),
            .hostId = target_.host_id,
            .hostname = host_.host,
            .hostName = host_.name,
            .port = host_.port,
            .actualFingerprint = server_.key,
            .actualHostKeyType = server_.key_type,
            .hop = target_.hop};
  }

  Task<Result<void>> ask(HostKeyQuestion question, Refusals refusals) {
    auto limit = asker_.manager_.answer_limit_;
    log.info("[SSH] Waiting for fingerprint confirmation from user ({}s timeout)...", limit.count());
    bridge::Events::Standing standing;
    auto accepted = co_await rt::within(limit, asker_.ask(target_.host_id, [&](const std::string& id) {
      question.questionId = id;
      standing = states_.events.emit_standing(host_key_question(asker_.id()), question);
    }));
    standing.reset();
    if (accepted == true) co_return Result<void>();
    auto fill = [seconds = limit.count()](std::string_view text) {
      return fmt::vformat(text, fmt::make_format_args(seconds));
    };
    log.warn("[SSH] {}", fill(accepted ? refusals.log_rejected : refusals.log_no_answer));
    co_return fail(fill(accepted ? refusals.rejected : refusals.no_answer));
  }

  /// Whether the host's address was changed in the meantime. If so, this key must not be saved for it.
  bool has_moved() const {
    auto now = states_.hosts.find(target_.host_id);
    return now && Server(now->host, now->port).address != server_.address;
  }

  /// Whether the host's entry has this key, with the way on which it was seen.
  bool is_stored() const {
    return host_.serverFingerprint == server_.key &&
           host_.fingerprintWay.value_or(server_.way) == server_.way;
  }

  Result<void> save_in_host() {
    if (has_moved()) return {};
    auto saved = states_.hosts.update_host_fingerprint(target_.host_id, server_.key, server_.way);
    if (saved) return {};
    return fail("Failed to update fingerprint in cache: " + saved.error().detail);
  }

  void tell_saved() {
    if (has_moved()) return;
    states_.events.emit(fingerprint_saved(target_.host_id),
                        FingerprintSaved{target_.host_id, host_.host, host_.port, server_.key, host_.name,
                                         target_.username(), server_.key_type, server_.way, is_stored()});
  }

  /// Changes the known hosts. Connecting continues even if the file can't be saved. `change` may outlive this
  /// check.
  Task<Result<void>> keep(std::move_only_function<bool(KnownHosts&)> change) {
    auto kept = co_await states_.known_hosts.change(std::move(change));
    if (!kept && kept.error().kind == KnownHostsStore::ChangeError::Kind::account_changed)
      co_return fail(std::move(kept.error().text));
    co_return Result<void>();
  }

  PageAsker& asker_;
  const ConnectionManager::States& states_;
  HostKeyPolicy policy_;
  const HostKeyTarget& target_;
  const vault::SshHost& host_;
  Server server_;
  std::string place_;
  KnownHosts known_;
  bool confirmed_ = false;        ///< the user has confirmed the key on this device
  bool change_accepted_ = false;  ///< during this check
};

std::unexpected<Error> unknown_key_refused(const vault::SshHost& host, std::string_view fingerprint) {
  return fail(fmt::format(
      "Not connected: vostel does not know the host key of \"{}\" yet, and Settings › SSH › New host keys "
      "refuses unknown keys. Its fingerprint is {}. To trust it, choose another option there and connect "
      "again.",
      host.name, fingerprint));
}

bool must_be_confirmed(HostKeyPolicy policy, const HostKeyTarget& target) {
  return policy != HostKeyPolicy::password || target.has_stored_password;
}

std::string_view log_text(HostKeyPolicy policy) {
  switch (policy) {
    case HostKeyPolicy::password:
      return "ask before a password";
    case HostKeyPolicy::always:
      return "always ask";
    case HostKeyPolicy::refuse:
      return "refuse unknown keys";
  }
  return {};
}

Task<std::optional<Pin>> PageAsker::known_key(const HostKeyTarget& target) {
  auto known = co_await manager_.states_.known_hosts.load();
  co_return known ? known->expected_key(target.server, *target.host) : std::nullopt;
}

Task<Result<void>> PageAsker::trust(const HostKeyTarget& target, const wire::PublicKey& key) {
  Check check(*this, target, key);
  co_return co_await check.run();
}

}  // namespace vostel::connect
