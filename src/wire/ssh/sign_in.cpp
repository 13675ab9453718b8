/*
 * Carries out one sign-in attempt for each call of Connection::sign_in(). run() notes the caller's
 * executor and moves to the connection's strand, where run_step() awaits begin_sign_in() and then
 * the step() for the proof's type. A step sends its request with ask(), deals with replies
 * numbered 60 itself, and leaves the final reply to verdict(). The functions that the user
 * supplies run back on the caller's executor, while the strand's coroutine awaits them.
 */
#include "wire/ssh/sign_in.h"

#include "wire/ssh/connection_state.h"

namespace vostel::wire::ssh {
namespace {

constexpr std::string_view service = "ssh-connection";
constexpr uint32_t most_prompts = 64;  // servers ask one or two questions at a time

std::unexpected<Error> not_understood() {
  return fail(Error::Kind::protocol, "The server sent an invalid authentication reply");
}

/// Reads a refusal or a success. The caller must handle its method's own messages before.
Result<SignInAnswer> verdict(ConnectionState& connection, ByteView message) {
  BlobReader in(message);
  SignInAnswer answer;
  switch (in.u8()) {
    case SignInSuccess::number:
      answer.signed_in = true;
      connection.signed_in();
      break;
    case SignInFailure::number: {
      auto failure = read_members<SignInFailure>(in);
      answer.partial = failure.partial_success;
      answer.remaining = split_names(printable(failure.remaining_methods));
      break;
    }
    // A reply numbered 60 ends here too if the step didn't expect one, as after a request without
    // proof.
    default:
      return not_understood();
  }
  return answer;
}

// Three messages share this number, so the answer only has meaning together with the method that
// was requested. The message must not be empty.
bool is_question(const Bytes& message) { return message[0] == KeyAccepted::number; }

/// Calls the caller's function on the executor on which sign_in() was awaited.
template <class Function, class... Arguments>
auto call_back(const rt::Executor& caller, const Function& function, Arguments... arguments) {
  // The lambda captures nothing, because captures would be gone once call_back() returns, while
  // the coroutine may still be running. The arguments are moved into its frame. `function` stays a
  // reference, so the step must keep its proof alive until the call is done.
  auto call = [](const Function& function, Arguments... arguments) -> decltype(function(arguments...)) {
    co_return co_await function(std::move(arguments)...);
  };
  return rt::on(caller, call(function, std::move(arguments)...));
}

// One step for each kind of proof, on the connection's strand.

Task<Result<SignInAnswer>> step(ConnectionState& connection, std::string_view user, NoProof&,
                                const rt::Executor&) {
  co_return verdict(connection, CO_TRY(co_await connection.ask([&](BlobWriter& out) {
                      write(out, SignInRequest{user, service, "none"});
                    })));
}

Task<Result<SignInAnswer>> step(ConnectionState& connection, std::string_view user, Password& proof,
                                const rt::Executor&) {
  // The password is encrypted directly from its own memory, so that no copy is left.
  auto answer = CO_TRY(co_await connection.ask(
      [&](BlobWriter& out) {
        write(out, SignInRequest{user, service, "password"});
        // False means that this isn't a change of password. The length written here and the bytes
        // passed separately below form one string on the wire: for 8 characters, the number 8 and
        // then the 8 bytes.
        out.boolean(false).u32(uint32_t(proof.password.size()));
      },
      as_bytes(proof.password.view())));
  if (!is_question(answer)) co_return verdict(connection, answer);

  BlobReader in(answer);
  in.u8();
  auto request = read<PasswordChangeRequest>(in);
  if (!request) co_return not_understood();
  // The user isn't signed in yet, so the password method remains open and the server's prompt is
  // handed to the caller.
  co_return SignInAnswer{.remaining = {"password"}, .password_change = std::string(request->prompt)};
}

Result<KeyboardInteractive::Request> read_prompts(const Bytes& message) {
  BlobReader in(message);
  in.u8();
  auto request = read<PromptsRequest>(in);
  // The count comes from the server and could be as high as 4294967295, so it is limited before
  // the loop relies on it.
  if (!request || request->prompts > most_prompts) return not_understood();
  KeyboardInteractive::Request result{std::string(request->name), std::string(request->instruction), {}};
  for (uint32_t i = 0; i < request->prompts; ++i) {
    auto text = in.text();
    result.prompts.push_back({std::string(text), in.boolean()});
  }
  // One check after the loop is enough to notice prompts that are cut short, since the loop runs
  // 64 times at most.
  if (!in.ok()) return not_understood();
  return result;
}

Task<Result<SignInAnswer>> step(ConnectionState& connection, std::string_view user,
                                KeyboardInteractive& proof, const rt::Executor& caller) {
  auto message = CO_TRY(co_await connection.ask([&](BlobWriter& out) {
    write(out, SignInRequest{user, service, "keyboard-interactive"});
    out.string("").string("");  // no language, no submethods
  }));
  // The server may ask several times, for example for a password and then for a code. Even a
  // request without prompts needs a response, with zero answers, before the server goes on.
  while (is_question(message)) {
    auto request = CO_TRY(read_prompts(message));
    // Must be saved now: the next statement moves the request away.
    size_t expected = request.prompts.size();
    auto answers = CO_TRY(co_await call_back(caller, proof.answer, std::move(request)));
    if (answers.size() != expected)
      co_return fail(Error::Kind::invalid, "Each server prompt requires exactly one answer");

    size_t size = 0;
    // Each answer is preceded by its length in 4 bytes, so answers of 6 and 3 bytes need 10 + 7 =
    // 17.
    for (auto& answer : answers) size += 4 + answer.size();
    Bytes buffer;
    buffer.reserve(size);  // a growing buffer would leave copies of the answers
    for (auto& answer : answers) BlobWriter(buffer).string(answer.view());
    // ask() receives only a view, so this object has to stay alive until the reply is there.
    SecretBytes secret(std::move(buffer));
    message = CO_TRY(co_await connection.ask(
        [&](BlobWriter& out) { write(out, PromptsResponse{uint32_t(answers.size())}); }, secret.view()));
  }
  co_return verdict(connection, message);
}

/// The first part of a request with a key. The signature covers it, after the session's id.
Bytes key_request(std::string_view user, bool is_signed, std::string_view algorithm, ByteView key) {
  Bytes request;
  BlobWriter out(request);
  write(out, SignInRequest{user, service, "publickey"});
  out.boolean(is_signed).string(algorithm).string(key);
  return request;
}

// The session's id ties the signature to this connection, so it is of no use in another one. The
// id is preceded by its length, the request isn't.
Bytes to_sign(const ConnectionState& connection, ByteView request) {
  Bytes data;
  BlobWriter(data).string(connection.session_id).bytes(request);
  return data;
}

// `request` must be the very bytes that were signed, or the server's check of the signature fails.
Task<Result<SignInAnswer>> send_signed(ConnectionState& connection, const Bytes& request,
                                       const Bytes& signature) {
  co_return verdict(
      connection,
      CO_TRY(co_await connection.ask([&](BlobWriter& out) { out.bytes(request).string(signature); })));
}

// The key is at hand and signing needs no user, so the signed request goes out at once, without
// first asking whether the key is accepted.
Task<Result<SignInAnswer>> step(ConnectionState& connection, std::string_view user, Key& proof,
                                const rt::Executor&) {
  auto& key = proof.key.public_key();
  std::string signature_algorithm = connection.signature_algorithm(key), algorithm = signature_algorithm;
  if (proof.certificate) {
    if (proof.certificate->key != key)
      co_return fail(Error::Kind::invalid, "The certificate belongs to another key");
    // An RSA key's certificate keeps its type, and the request names the hash:
    // "rsa-sha2-512-cert-v01@openssh.com".
    algorithm = key.type() == KeyType::rsa ? signature_algorithm + "-cert-v01@openssh.com"
                                           : proof.certificate->algorithm;
  }
  Bytes request =
      key_request(user, true, algorithm, proof.certificate ? proof.certificate->blob : key.blob());
  // The signature names the plain algorithm, even if the request names the certificate's:
  // "rsa-sha2-512" here for the example above.
  auto signature = proof.key.sign(signature_algorithm, to_sign(connection, request));
  if (!signature) co_return fail(Error::Kind::invalid, std::move(signature).error().text);
  co_return co_await send_signed(connection, request, *signature);
}

Task<Result<SignInAnswer>> step(ConnectionState& connection, std::string_view user, ForeignKey& proof,
                                const rt::Executor& caller) {
  std::string algorithm = connection.signature_algorithm(proof.key);
  auto answer = CO_TRY(co_await connection.ask(
      [&](BlobWriter& out) { out.bytes(key_request(user, false, algorithm, proof.key.blob())); }));
  if (!is_question(answer)) co_return verdict(connection, answer);

  // The request is built again because the signature covers the boolean, which was false in the
  // question and must now be true.
  Bytes request = key_request(user, true, algorithm, proof.key.blob());
  auto signature = CO_TRY(co_await call_back(caller, proof.sign, algorithm, to_sign(connection, request)));
  co_return co_await send_signed(connection, request, signature);
}

// Takes user and proof by value: they live in this coroutine's frame, and step() only refers to
// them.
template <class Proof>
Task<Result<SignInAnswer>> run_step(ConnectionState& connection, std::string user, Proof proof,
                                    rt::Executor caller) {
  CO_TRY(co_await connection.begin_sign_in());
  co_return co_await step(connection, user, proof, caller);
}

template <class Proof>
Task<Result<SignInAnswer>> run(std::shared_ptr<ConnectionState> connection, std::string user, Proof proof) {
  // Has to be read before the switch to the strand; afterwards it would name the strand, and the
  // user's functions would run there. The shared pointer in this frame keeps the connection's
  // state alive meanwhile.
  auto caller = co_await rt::asio::this_coro::executor;
  co_return co_await rt::on(connection->strand,
                            run_step(*connection, std::move(user), std::move(proof), caller));
}

}  // namespace

// The overloads differ only in the type of the proof, which selects the step() that is run.
Task<Result<SignInAnswer>> Connection::sign_in(std::string user, NoProof proof) {
  return run(state_, std::move(user), std::move(proof));
}
Task<Result<SignInAnswer>> Connection::sign_in(std::string user, Password proof) {
  return run(state_, std::move(user), std::move(proof));
}
Task<Result<SignInAnswer>> Connection::sign_in(std::string user, KeyboardInteractive proof) {
  return run(state_, std::move(user), std::move(proof));
}
Task<Result<SignInAnswer>> Connection::sign_in(std::string user, Key proof) {
  return run(state_, std::move(user), std::move(proof));
}
Task<Result<SignInAnswer>> Connection::sign_in(std::string user, ForeignKey proof) {
  return run(state_, std::move(user), std::move(proof));
}

}  // namespace vostel::wire::ssh
