/*
 * Signs a user in over an open SSH connection and keeps the server's words for error texts. A loop
 * first asks the server what it offers, then runs the first suitable entry of an ordered method
 * table, and repeats this with the methods that remain after each answer. What was sent is
 * remembered as accepted or refused, so that a refused password isn't sent again by another
 * method. Keyboard-interactive questions and security key signatures are handled in callbacks
 * while the connection waits. The host's messages are collected by phase, which decides whether
 * they replace or only follow this side's own reason.
 */
#include "connect/authentication.h"

#include <algorithm>
#include <array>
#include <functional>
#include <set>

#include "base/clock.h"
#include "base/log.h"
#include "base/text.h"
#include "connect/host_words.h"
#include "rt/threads.h"
#include "wire/keys/key_file.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::auth"};

using SshError = wire::ssh::Error;
using wire::ssh::SignInAnswer;
using Prompts = wire::ssh::KeyboardInteractive::Request;
template <class T>
using Answered = wire::ssh::Result<T>;

constexpr int most_rounds = 5;  // a server could go on asking without end
constexpr size_t longest_message = 1000;

struct KeyEvent {
  std::string sessionId;
};
// Boost.Describe records the members under their own names, so renaming one also changes the name
// that reflection yields.
BOOST_DESCRIBE_STRUCT(KeyEvent, (), (sessionId))

struct TouchComplete {
  std::string sessionId;
  bool success;
  // Empty exactly if success is true, as SignIn::touch_complete() derives both from one value.
  std::optional<std::string> error;
};
BOOST_DESCRIBE_STRUCT(TouchComplete, (), (sessionId, success, error))

const bridge::EventOf<KeyEvent> decrypt_start("ssh-key-decrypt-start"),
    decrypt_complete("ssh-key-decrypt-complete");
// Both are sent for each completion: the first under a fixed name, the second for one session ID.
const bridge::EventOf<TouchComplete> touch_completed("fido2-touch-complete"),
    touch_complete_of("fido2-touch-complete-");

std::string describe_methods(const std::vector<std::string>& methods) {
  return methods.empty() ? "none" : fmt::format("{}", fmt::join(methods, ", "));
}

// Keyboard-interactive counts as well, because PasswordAnswers replies to its hidden prompt with
// the password.
bool takes_password(const std::vector<std::string>& methods) {
  return std::ranges::count(methods, "password") || std::ranges::count(methods, "keyboard-interactive");
}

// Makes an error that arose on this side. Its kind is neither closed nor disconnected, so run()
// doesn't take it for the host hanging up.
std::unexpected<SshError> sign_in_failed(std::string text) {
  return wire::ssh::fail(SshError::Kind::invalid, std::move(text));
}

/// Returns `: "words"`, or an empty text if there are no words.
std::string quoted(std::string words) {
  // Emptiness is tested after host_quote(), so words of which nothing is left give no empty pair
  // of quotes.
  words = host_quote(words);
  return words.empty() ? "" : fmt::format(": \"{}\"", words);
}

/// Whether a prompt belongs to changing a password, as in "Current password:". A host that only asks again
/// after a mistake, or for a code, words it otherwise.
bool asks_for_change(std::string_view prompt) {
  auto text = lower_case(prompt);
  // The space after "old" matters: "Old password:" matches, but "Password (threshold):" doesn't.
  return text.contains("password") && (text.contains("current") || text.contains("old "));
}

/// Whether a prompt is for a code that changes, as in "Verification code:" or "Passcode:".
bool asks_for_code(std::string_view prompt) {
  auto text = lower_case(prompt);
  auto is_in_text = [&](std::string_view word) { return text.contains(word); };
  // A prompt that mentions a password is treated as one even if it also names a code, as in
  // "Password or token:".
  return !is_in_text("password") && std::ranges::any_of(std::array{"code", "token", "otp"}, is_in_text);
}

/// Answers keyboard-interactive prompts, if the server asks for the password only once, and for nothing else
/// that isn't empty.
struct PasswordAnswers {
  std::shared_ptr<const SecureString> password;  ///< may be null
  // Held by reference, as is the connection, so both must outlive the keyboard-interactive step.
  const SignInContext& context;
  wire::ssh::Connection& connection;
  // Counts the server's requests, including those without prompts. If it is still 0 afterwards,
  // the server asked nothing, which keyboard_interactive() treats as a case of its own.
  int rounds = 0;
  // Set once a hidden prompt calls for the password, even if there is none to send.
  bool asked = false;
  bool gave_up = false;                         ///< this side ended the step with an error
  bool has_expired = false;                     ///< the password was right, but the user must change it
  bool wants_code = false, lacks_code = false;  ///< a one-time code

  Task<Answered<std::vector<SecureString>>> answer(Prompts request) {
    auto& messages = context.messages;
    // Assumed until the answers are about to be built, so each early return below counts as given
    // up by this side.
    gave_up = true;
    // The count rises before the comparison, so rounds 1 to 5 can be answered and the sixth ends
    // the step.
    if (++rounds > most_rounds)
      co_return sign_in_failed(
          fmt::format("Keyboard-interactive authentication did not finish within {} rounds", most_rounds));
    auto hidden = std::ranges::count(request.prompts, false, &wire::ssh::KeyboardInteractive::Prompt::shown);
    // The message collects what is only to be displayed; the question also has the name and the
    // full prompts, for asking the user and for error texts.
    auto message = request.instruction + "\n", question = request.name + "\n" + message;
    std::string_view wanted;
    for (auto& prompt : request.prompts) {
      auto text = trimmed(prompt.text);
      question.append(text) += '\n';
      // Without a line break, rfind() returns npos and adding 1 wraps to 0, so the whole text is
      // the prompt. "Account expires soon\nPassword:" gives 21: the first line joins the message,
      // and "Password:" is what is wanted.
      size_t last_line = text.rfind('\n') + 1;
      message += text.substr(0, last_line);  // PAM puts messages in front of the next prompt
      // With several hidden prompts the last one would win, but such a request is rejected below.
      if (!prompt.shown) wanted = text.substr(last_line);
    }
    // Built before the messages are moved on below, so that the notice still holds what the host
    // said ahead of this request.
    auto quote = quoted(messages.notice() + "\n" + question);
    // True if there are prompts and their answers are all visible, as when the host waits for
    // Enter. A request without prompts needs no decision and gets an empty list of answers.
    bool waits = !hidden && !request.prompts.empty();
    if (hidden > 1 || (waits && !co_await sends_enter(question)))
      co_return sign_in_failed(
          fmt::format("Keyboard-interactive authentication asks for {} hidden answers; only a single "
                      "password prompt is supported{}",
                      hidden, quote));
    // Applies only after the password was asked for. An optional prompt that comes first still
    // gets the password.
    bool skips = asked && lower_case(wanted).contains("(optional)");  // a second factor
    // exchange() returns the old value: the first hidden prompt sets the flag and passes, and a
    // second one that isn't optional ends the step. This way the password isn't given to an
    // unrelated question.
    if (hidden && !skips && std::exchange(asked, true)) {
      // A question for the current password after it was already given means that it was right but
      // must be changed. keyboard_interactive() then leaves it to the password method if the
      // server offers that.
      has_expired = asks_for_change(wanted);
      co_return sign_in_failed("vostel cannot answer what the host asks after the password" + quote);
    }

    if (waits) {
      // The user has already seen this question through sends_enter(), so it is only recorded and
      // not shown again.
      messages.begin_response(question);
    } else {
      // Must come before begin_response(), which turns it into a notice. Otherwise it would pass
      // for the host's response to the password that is sent next.
      messages.add(std::move(message));
      // It may be a one-time code, which users can type in place of the password.
      if (hidden) messages.begin_response(lower_case(wanted).contains("password") ? "" : wanted);
    }
    if (hidden && !skips && asks_for_code(wanted)) {
      wants_code = true;
      // Pointers are compared, not characters. On the first request nothing is spent, so the code
      // is lacking and the present password is marked as spent. A retry with a newly typed secret
      // has another pointer and is sent; a further retry with that same object is lacking again.
      lacks_code = !context.spent || context.spent == password;
      context.spent = password;
    }
    // The text can be empty because keyboard_interactive() replaces this error: with the request
    // for a code, or with a move to the next method if there is no password.
    if (hidden && (lacks_code || !password)) co_return sign_in_failed("");
    gave_up = false;
    std::vector<SecureString> answers;
    // The protocol wants one answer for each prompt, in the same order. The password is
    // dereferenced only for a hidden prompt, and for those the check above has ruled out null.
    for (auto& prompt : request.prompts)
      answers.push_back(prompt.shown || skips ? SecureString() : password->clone());
    co_return answers;
  }

 private:
  Task<bool> sends_enter(std::string question) {
    // Stops waiting if the connection ends, so that an unanswered question doesn't hold up the
    // sign-in.
    auto enter = co_await rt::unless(connection.ended(),
                                     context.sends_enter(host_message(std::move(question), longest_message)));
    co_return enter.value_or(true);  // without a connection, sending fails with the reason
  }
};

// A free coroutine keeps its parameters in its own frame, so the shared pointer keeps the answers
// alive while it is suspended.
Task<Answered<std::vector<SecureString>>> answer_prompts(std::shared_ptr<PasswordAnswers> answers,
                                                         Prompts request) {
  co_return co_await answers->answer(std::move(request));
}

Task<Answered<Bytes>> sign_with_security_key(wire::ssh::Connection* connection, SignWithSecurityKey sign,
                                             SecurityKeyRequest request, std::string algorithm, Bytes data) {
  log.info("[SSH Auth] [FIDO2] Signing {} bytes with a {} key", data.size(), algorithm);
  // What the server wants signed is known only now, so the rest of the request was prepared
  // without it.
  request.challenge = std::move(data);
  // The server may not wait as long as the user takes.
  auto signature = co_await rt::unless(connection->ended(), sign(std::move(request)));
  // The outer value is missing if the connection ended first, and only then is there an end reason
  // to read. A failure of the security key itself is the inner error.
  if (!signature) co_return std::unexpected(*connection->end_reason());
  if (!*signature) co_return wire::ssh::fail(SshError::Kind::signer, std::move(signature->error().text));
  auto blob = convert_sk_signature(algorithm, **signature);
  if (!blob) co_return wire::ssh::fail(SshError::Kind::signer, std::move(blob.error().text));
  co_return std::move(*blob);
}

/// Describes a certificate by the reason why it can't be used with a key, as far as this side can tell.
std::string_view describe_certificate(const Result<wire::Certificate, wire::KeyError>& certificate,
                                      const wire::PublicKey& key) {
  // Comes first because the later checks read the certificate. The result is only wording for the
  // user: offer() also sends a certificate that is described as expired, so that the server
  // decides.
  if (!certificate) return "a certificate that cannot be read";
  // Validity times in SSH certificates are in seconds, while the clock gives milliseconds.
  auto now = static_cast<uint64_t>(now_ms() / 1000);
  if (certificate->key != key) return "a certificate for another key";
  if (certificate->role != wire::Certificate::Role::user) return "a certificate for hosts";
  if (certificate->expired_at(now)) return "an expired certificate";
  if (certificate->not_yet_valid_at(now)) return "a certificate that is not valid yet";
  if (certificate->principals.empty()) return "a certificate without principals";
  return "its certificate";
}

/// One sign-in to one server.
class SignIn {
 public:
  // Keeps references only, so all three arguments must outlive the task of run().
  SignIn(wire::ssh::Connection& connection, const Credential& credential, const SignInContext& context)
      : connection_(connection), credential_(credential), context_(context) {}

  Task<Answered<void>> run() {
    // A request without proof makes the server list its methods, unless it signs the user in at
    // once.
    auto answer = co_await send(wire::ssh::NoProof(), "Failed to initiate authentication");
    std::vector<std::string> attempted;
    std::set<std::string> refused, accepted;  // two methods may send the same password
    // What the host said up to here is a greeting and not a response to a proof.
    if (answer) context_.messages.end_banner();
    while (answer && !answer->signed_in) {
      auto& offered = answer->remaining;
      log.info("[SSH Auth] Server offers authentication methods: {}", describe_methods(offered));
      auto next = std::ranges::find_if(methods, [&](auto& method) {
        // After a key, the server may only want the user to open a link, or to confirm on another device.
        bool may_need_no_secret = !accepted.empty() && method.run == &SignIn::keyboard_interactive;
        // The order protects the last check: proof() may dereference the security key, which is
        // certain to exist only after suits() held. Attempts are compared by name, so the two
        // "publickey" entries don't both run.
        return std::ranges::count(offered, method.name) && !std::ranges::count(attempted, method.name) &&
               (method.suits(credential_) || may_need_no_secret) &&
               !refused.contains((this->*method.proof)());
      });
      if (next == methods.end()) {
        log.error(
            "[SSH Auth] Server does not offer a supported authentication method. Offered: {}, Attempted: {}",
            describe_methods(offered), describe_methods(attempted));
        // Tells the asker what could help next time, before the failure itself is returned.
        if (takes_password(offered)) want_secret();
        if (needs_key(offered)) context_.lacks(SecretKind::key, {});
        std::string reason =
            !refused.empty() ? fmt::format("The server refused {}", fmt::join(refused, " and "))
            : !accepted.empty()
                ? fmt::format("The server accepted {} but requires another authentication method",
                              fmt::join(accepted, " and "))
                : "Server does not offer a supported authentication method";
        // Without an attempt the host's words can't be about a refusal, so they then follow the
        // reason instead of replacing it.
        co_return sign_in_failed(context_.messages.explain(reason + ". Offered: " + describe_methods(offered),
                                                           !attempted.empty()));
      }
      log.info("[SSH Auth] Trying authentication method: {}", next->name);
      // Recorded before the method runs, so a name is tried at most once. With three distinct
      // names in the table, the loop ends after at most three methods.
      attempted.emplace_back(next->name);
      context_.messages.begin_response();
      // Assumed for each method; keyboard_interactive() corrects it if the password wasn't sent.
      has_sent_ = true;
      // Copied because "offered" refers into the answer that the next line replaces.
      offered_ = offered;
      answer = co_await (this->*next->run)();
      // The proof is described only after the run, when the names of the offered keys are known.
      // If the password was refused in keyboard-interactive, "the password" is stored here, and
      // the password method, which has the same description, is skipped.
      if (answer && !answer->signed_in && has_sent_)
        (answer->partial ? accepted : refused).insert((this->*next->proof)());
    }
    // Once the connection is gone, the host's last words may explain it. They replace the reason
    // only if the host closed it; after another failure they are appended.
    if (!answer && !connection_.is_open()) {
      auto kind = answer.error().kind;
      bool closed_by_host = kind == SshError::Kind::closed || kind == SshError::Kind::disconnected;
      co_return wire::ssh::fail(kind,
                                context_.messages.explain(answer.error().with_causes(), closed_by_host));
    }
    if (!answer) co_return std::unexpected(std::move(answer.error()));
    log.info("[SSH Auth] Authentication successful!");
    co_return Answered<void>();
  }

 private:
  struct Method {
    std::string_view name;
    // Guards what the method dereferences. Only keyboard_interactive() may run without it, so it
    // must cope with a null password.
    bool (*suits)(const Credential&);
    Task<Answered<SignInAnswer>> (SignIn::*run)();
    std::string (SignIn::*proof)() const;  ///< describes for the user what it sends
  };
  // An empty password counts as one; only a null pointer means that there is none.
  static bool has_password(const Credential& credential) { return credential.password != nullptr; }
  static const std::array<Method, 4> methods;  ///< in the order in which they are tried

  // Both password methods must share this text, as run() recognizes a refused proof by it.
  std::string the_password() const { return "the password"; }
  std::string the_key() const { return fmt::format("{}", fmt::join(offered_keys_, " and ")); }
  std::string the_security_key() const {
    return fmt::format("the security key {}", credential_.security_key->key.fingerprint());
  }

  // Sends one proof and puts the given text around an error as its outermost context.
  template <class Proof>
  Task<Answered<SignInAnswer>> send(Proof proof, std::string error) {
    auto answer = co_await connection_.sign_in(credential_.username, std::move(proof));
    if (answer) co_return answer;
    log.error("[SSH Auth] {}", error);
    co_return std::unexpected(std::move(answer.error()).within(std::move(error)));
  }

  Task<Answered<SignInAnswer>> password() {
    log.info("[SSH Auth] Attempting password authentication");
    auto answer = CO_TRY(
        co_await send(wire::ssh::Password{credential_.password->clone()}, "Password authentication failed"));
    log.info("[SSH Auth] Password authentication result: success={}", answer.signed_in);
    // Returned as an error rather than a refusal, so that run() stops and the user reads what to
    // do.
    if (answer.password_change)
      co_return std::unexpected(
          SshError(SshError::Kind::refused_request,
                   "The server requires you to change your password first" + quoted(*answer.password_change))
              .within("Password authentication failed"));
    co_return answer;
  }

  Task<Answered<SignInAnswer>> keyboard_interactive() {
    auto& password = credential_.password;
    // Shared with the callback, which fills in the flags that are read below once the step has
    // ended.
    auto answers = std::make_shared<PasswordAnswers>(password, context_, connection_);
    auto answer = co_await connection_.sign_in(
        credential_.username, wire::ssh::KeyboardInteractive{std::bind_front(answer_prompts, answers)});
    // Stays set for the rest of the sign-in, so a later want_secret() also asks for a code.
    if (answers->wants_code) wanted_ = SecretKind::code;
    if (!answer && answers->lacks_code) {
      want_secret();
      co_return sign_in_failed(context_.messages.explain("The server requires a one-time code", false));
    }
    // Sent by the other method, an expired password is accepted, and the terminal lets the user change it.
    bool is_for_other = answers->has_expired && std::ranges::count(offered_, "password");
    // In both cases the next method should get its chance: the password method for an expired
    // password, or whatever else is offered if there is no password. Clearing has_sent_ keeps "the
    // password" out of the refused proofs, which would block that method.
    if (!answer && (is_for_other || (answers->asked && !password))) {
      has_sent_ = false;
      co_return SignInAnswer{.remaining = offered_};
    }
    if (!answer && answers->gave_up) co_return answer;
    // Only errors of the connection or the server get this far, and the number of rounds tells
    // whether they came before the first question.
    if (!answer)
      co_return std::unexpected(std::move(answer.error())
                                    .within(answers->rounds
                                                ? "Failed to respond to keyboard-interactive prompts"
                                                : "Failed to start keyboard-interactive authentication"));
    has_sent_ = answers->asked;
    // Without this method in the list, needs_key() can see that only "publickey" is left and the
    // user can be told to choose a key.
    if (!answers->rounds && !answer->partial && std::ranges::count(answer->remaining, "publickey")) {
      // It has no questions, as on a server that accepts only keys and has no PAM.
      std::erase(answer->remaining, "keyboard-interactive");
      co_return answer;
    }
    bool is_last = !std::ranges::count(answer->remaining, "password");
    // Ends here so that the host's own words are reported. If "password" remains, run() decides
    // whether it is still worth trying.
    if (!answer->signed_in && !answer->partial && is_last) {
      // Not if the host asked only for something else.
      if (answers->asked || !answers->rounds) want_secret();
      co_return sign_in_failed(context_.messages.explain("Keyboard-interactive authentication failed", true));
    }
    co_return answer;
  }

  /// Offers one key after the other. A key that can't be used doesn't keep the others from being tried.
  Task<Answered<SignInAnswer>> public_key() {
    // The refusal is the server's latest answer, with its current list of methods; of the unusable
    // keys the first error is kept.
    std::optional<Answered<SignInAnswer>> refusal, unusable;
    for (auto& key : credential_.keys) {
      auto answer = co_await offer(key);
      if (answer && (answer->signed_in || answer->partial)) {
        context_.found_key(key.entry_id);
        // Drops the keys that were refused before, so that a later text names only the accepted
        // one.
        offered_keys_ = {offered_keys_.back()};
        co_return answer;
      }
      if (!answer && !connection_.is_open()) co_return answer;
      auto& kept = answer ? refusal : unusable;
      if (answer || !kept) kept = std::move(answer);
    }
    // The refusal is set here, since this method runs only with at least one key. An unusable key
    // outweighs refusals: its error ends run(), and the user learns about a missing passphrase.
    if (!unusable) co_return std::move(*refusal);
    if (locked_key_) context_.lacks(SecretKind::passphrase, *locked_key_);
    co_return std::move(*unusable);
  }

  Task<Answered<SignInAnswer>> offer(const Credential::Key& from) {
    auto read = co_await private_key(from);
    if (!read) co_return co_await offer_unread(from, std::move(read.error()));
    auto& key = *read;
    // Must come before the certificate part, which extends the last name.
    name_key(from, key.public_key());
    if (auto& text = from.payload().certificate) {
      log.info("[SSH Auth] Certificate present, attempting certificate authentication");
      auto certificate = wire::Certificate::from_line(*text);
      if (auto fault = describe_certificate(certificate, key.public_key()); !fault.empty())
        offered_keys_.back().append(" with ").append(fault);
      if (certificate) {
        auto answer =
            co_await connection_.sign_in(credential_.username, wire::ssh::Key{key, std::move(*certificate)});
        if (answer && (answer->signed_in || answer->partial)) {
          log.info("[SSH Auth] Certificate authentication succeeded");
          co_return answer;
        }
        // A certificate that fails doesn't end the offer, as the server may know the plain key
        // too.
        if (answer)
          log.warn("[SSH Auth] Certificate auth did not fully succeed, falling back to public key");
        else
          log.warn("[SSH Auth] Certificate auth failed, falling back to public key: {}",
                   answer.error().with_causes());
      } else {
        log.warn("[SSH Auth] Failed to parse certificate, falling back to public key: {}",
                 certificate.error().text);
      }
    }
    log.info("[SSH Auth] Authenticating with public key...");
    auto answer = CO_TRY(co_await send(wire::ssh::Key{key}, "Public key authentication failed"));
    log.info("[SSH Auth] Public key authentication result: success={}", answer.signed_in);
    co_return answer;
  }

  /// Offers a key whose private half can't be read. The error matters only if the server accepts the key.
  Task<Answered<SignInAnswer>> offer_unread(const Credential::Key& from, wire::KeyError error) {
    using enum wire::KeyError::Kind;
    // Notes the locked key only when called. As the signing callback below, it runs only if the
    // server accepts the key, so the user isn't asked for the passphrase of a key that would be
    // refused.
    auto fail = [&] {
      if (!locked_key_ && (error.kind == passphrase_needed || error.kind == wrong_passphrase))
        locked_key_ = from.entry_id;
      return sign_in_failed(error.text);
    };
    auto key = wire::PublicKey::from_line(from.payload().public_key);
    if (!key || from.payload().certificate) co_return fail();
    // Captures locals by reference, which live in this coroutine's frame until sign_in() has
    // finished.
    auto sign = [&](std::string, Bytes) -> Task<Answered<Bytes>> { co_return fail(); };
    name_key(from, *key);
    co_return co_await connection_.sign_in(credential_.username, wire::ssh::ForeignKey{*key, sign});
  }

  void name_key(const Credential::Key& from, const wire::PublicKey& key) {
    auto& label = from.payload().label;
    auto fingerprint = key.fingerprint();
    offered_keys_.push_back(label.empty() ? "the key " + fingerprint
                                          : fmt::format("the key \"{}\" ({})", label, fingerprint));
  }

  /// Returns a private key of the credential, and reads it if that hasn't been done yet.
  Task<Result<wire::PrivateKey, wire::KeyError>> private_key(const Credential::Key& key) {
    log.info("[SSH Auth] Attempting public key authentication (pre_parsed: {})", key.parsed.has_value());
    if (key.parsed) {
      log.info("[SSH Auth] Using pre-parsed key from cache");
      co_return *key.parsed;
    }
    auto& passphrase = key.payload().passphrase;
    // An empty passphrase of an identity means that there is none.
    bool takes_time =
        passphrase && (credential_.from == vault::SshHostAuthType::publicKey || !passphrase->empty());
    log.info("[SSH Auth] No pre-parsed key, parsing on-demand");
    log.info("[SSH Auth] {} auth - has_passphrase: {}",
             credential_.from == vault::SshHostAuthType::publicKey ? "PublicKey" : "Identity", takes_time);
    // The flag affects only events and log lines; the key is read in the same way without it.
    if (takes_time) emit(decrypt_start);
    auto parsed = co_await context_.vault.read_private_key(key.entry_id, key.entry);
    if (!parsed) co_return parsed;
    log.info("[SSH Auth] Private key extracted successfully (has_passphrase: {})", takes_time);
    if (takes_time) emit(decrypt_complete);
    co_return parsed;
  }

  Task<Answered<SignInAnswer>> security_key() {
    auto& key = *credential_.security_key;
    log.info("[SSH Auth] [FIDO2] Starting FIDO2 authentication");
    log.info("[SSH Auth] [FIDO2] Parameters: app_id={}, has_device_path=false, verify_required={}",
             key.key.application(), key.verify_required);
    // The challenge is still missing; sign_with_security_key() adds it when the server asks for a
    // signature.
    SecurityKeyRequest request{.key_handle = key.handle,
                               .application = key.key.application(),
                               .verify_required = key.verify_required,
                               .session_id = context_.listener.session_id};
    auto answer = co_await connection_.sign_in(
        credential_.username,
        wire::ssh::ForeignKey{key.key, std::bind_front(sign_with_security_key, &connection_, context_.sign,
                                                       std::move(request))});
    if (!answer) {
      auto text = answer.error().with_causes();
      log.error("[SSH Auth] [FIDO2] Authentication failed: {}", text);
      touch_complete(text);
      co_return sign_in_failed("FIDO2 authentication failed: " + text);
    }
    log.info("[SSH Auth] [FIDO2] Authentication result: success={}", answer->signed_in);
    // Partial success also means that the key was right, even though another method must follow.
    bool accepted = answer->signed_in || answer->partial;
    touch_complete(accepted ? std::nullopt
                            : std::optional<std::string>("The server did not accept this security key."));
    co_return answer;
  }

  bool needs_key(const std::vector<std::string>& offered) const {
    // The list must hold nothing else: with "publickey" and "password" a password could still do.
    return offered == std::vector<std::string>{"publickey"} && credential_.keys.empty() &&
           !credential_.security_key;
  }

  /// Reports that another password or code could help. Hosts with a security key never use one.
  void want_secret() const {
    if (!credential_.security_key) context_.lacks(wanted_, {});
  }

  void emit(const bridge::EventOf<KeyEvent>& event) const {
    if (!context_.listener.events) return;
    log.info("[SSH Auth] Emitting {} event for session: {}", event.name(), context_.listener.session_id);
    context_.listener.events->emit(event(), KeyEvent{context_.listener.session_id});
  }

  void touch_complete(std::optional<std::string> error) const {
    if (!context_.listener.events) return;
    // Braced initializers are evaluated from left to right, so the error is tested before it is
    // moved away.
    TouchComplete complete{context_.listener.session_id, !error, std::move(error)};
    context_.listener.events->emit(touch_complete_of(context_.listener.session_id), complete);
    context_.listener.events->emit(touch_completed(), complete);
  }

  wire::ssh::Connection& connection_;
  const Credential& credential_;
  const SignInContext& context_;
  std::vector<std::string> offered_keys_;  ///< as the user is told
  std::optional<std::string> locked_key_;  ///< the first one that needs its passphrase
  bool has_sent_ = false;                  ///< whether the last method sent its proof
  std::vector<std::string> offered_;       ///< when the method that is being tried began
  // Becomes a code once keyboard_interactive() has met a prompt for one.
  SecretKind wanted_ = SecretKind::password;
};

// Keys come first, so a password is sent only if they are absent, refused or not enough.
const std::array<SignIn::Method, 4> SignIn::methods{{
    {"publickey", [](const Credential& credential) { return !credential.keys.empty(); }, &SignIn::public_key,
     &SignIn::the_key},
    {"publickey", [](const Credential& credential) { return credential.security_key.has_value(); },
     &SignIn::security_key, &SignIn::the_security_key},
    // PAM's messages to the user come only with the first of these.
    {"keyboard-interactive", has_password, &SignIn::keyboard_interactive, &SignIn::the_password},
    {"password", has_password, &SignIn::password, &SignIn::the_password},
}};

}  // namespace

void HostMessages::add(std::string text) {
  auto words = host_message(std::move(text), longest_message);
  // Keeps the response empty if nothing can be displayed, so that explain() can fall back to
  // earlier words.
  if (words.empty()) return;
  response_ += " " + words;
  show_(std::move(words));
}

void HostMessages::begin_response(std::string_view question) {
  // Starts a new phase. With the response " Hello" and the question "Code:", the notice becomes "
  // Hello Code:", the same text is appended to before_, and the response is empty.
  notice_ = std::exchange(response_, {});
  if (!question.empty()) notice_.append(" ").append(question);
  before_ += notice_;
}

void HostMessages::end_banner() {
  begin_response();
  // The greeting stays in before_, where explain() can still find it, but later notices don't
  // repeat it.
  notice_.clear();
}

std::string HostMessages::response() const { return host_message(response_, longest_message); }

std::string HostMessages::notice() const { return host_message(notice_, longest_message); }

std::string HostMessages::explain(std::string reason, bool is_refusal) const {
  // Earlier words are used only if the host has said nothing since the last begin_response().
  auto& words = response_.empty() ? before_ : response_;
  if (words.empty()) return reason;
  log.info("[SSH Auth] {}", reason);
  // Words from before the response may have another cause, so the reason stays in front of them.
  // Only a refusal with a fresh response is told in the host's words alone, and the reason then
  // goes to the log.
  if (!is_refusal || response_.empty()) return reason + ". The host says" + quoted(words);
  return "The host says" + quoted(words);
}

// The arguments are references held across suspensions, so the caller must keep them alive until
// the task ends.
Task<wire::ssh::Result<void>> authenticate_user(wire::ssh::Connection& connection,
                                                const Credential& credential, const SignInContext& context) {
  SignIn sign_in(connection, credential, context);
  co_return co_await sign_in.run();
}

}  // namespace vostel::connect
