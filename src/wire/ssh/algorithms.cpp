/*
 * Negotiates the algorithms of an SSH connection. The names in Algorithms, checked by check(),
 * become a KeyExchangeInit through offering(), which write() turns into a message; read() does the
 * reverse for the server's message. agree() then compares both sides and picks one algorithm for
 * each purpose, with the client's order deciding. Apart from the host key, which stays a name, the
 * result points to rows of the algorithm tables.
 */
#include "wire/ssh/algorithms.h"

#include <ranges>

#include "base/random.h"
#include "wire/keys/blob.h"

namespace vostel::wire::ssh {
namespace {

constexpr size_t cookie_size = 16;

// Needs only a name, but is a struct so that names_of() and find() can treat this table like the
// others.
struct HostKeyAlgorithm {
  std::string_view name;
};

// The order is the default preference: choose() takes the first match, so moving a row can change
// which host key a server is asked for.
constexpr HostKeyAlgorithm host_key_algorithms[] = {
    {"ssh-ed25519"},
    {"ecdsa-sha2-nistp256"},
    {"ecdsa-sha2-nistp384"},
    {"ecdsa-sha2-nistp521"},
    {"rsa-sha2-512"},
    {"rsa-sha2-256"},
    {"ssh-rsa"},
};

std::vector<std::string> names_of(const auto& table) {
  std::vector<std::string> names;
  for (const auto& row : table) names.emplace_back(row.name);
  return names;
}

// The result points into the table itself and is null for an unknown name.
const auto* find(const auto& table, std::string_view name) {
  auto row = std::ranges::find(table, name, [](const auto& row) { return row.name; });
  return row == std::end(table) ? nullptr : &*row;
}

Result<> check_list(std::string_view what, const std::vector<std::string>& names, const auto& table) {
  if (names.empty()) return fail(Error::Kind::invalid, fmt::format("There is no {} to offer", what));
  for (const std::string& name : names)
    if (!find(table, name))
      return fail(Error::Kind::invalid, fmt::format("The {} {} is not supported", what, name));
  return {};
}

/// Whether an algorithm has been given up for its weakness. Only old servers offer nothing else.
bool is_outdated(std::string_view name) {
  // These are parts of names: "cbc" matches "aes256-cbc", and "sha1" matches "hmac-sha1-96" but
  // not "hmac-sha2-256".
  constexpr std::string_view signs[] = {"sha1", "md5", "ripemd160", "umac-64", "cbc", "arcfour", "ssh-dss"};
  return std::ranges::any_of(signs, [&](auto sign) { return name.contains(sign); });
}

/// Describes what a server offers, without the names that only announce extensions.
std::string describe(std::vector<std::string> names) {
  std::erase_if(names,
                [](auto& name) { return name.starts_with("ext-info-") || name.starts_with("kex-strict-"); });
  // Must come before all_of() below, which is true for an empty list and would report it as
  // outdated.
  if (names.empty()) return "none";
  // The names come from the server and end up in an error message, so they go through printable().
  auto list = printable(fmt::format("{}", fmt::join(names, ", ")));
  return std::ranges::all_of(names, is_outdated) ? "only outdated ones: " + list : list;
}

/// The first of the client's names that the server supports too.
template <class Table>
auto choose(std::string_view what, const std::vector<std::string>& client,
            const std::vector<std::string>& server, const Table& table) -> Result<decltype(find(table, ""))> {
  // The client's order wins, as RFC 4253 requires: if the client has "a,b" and the server "b,a",
  // the result is a.
  for (const std::string& name : client)
    if (std::ranges::count(server, name) > 0)
      if (auto* row = find(table, name)) return row;
  return fail(Error::Kind::no_common_algorithm,
              fmt::format("The server and this client have no {} in common; the server offers {}", what,
                          describe(server)));
}

// The order is that of the lists in the message. read() and write() both go through this table, so
// a swap here would still let them understand each other, but not a server.
constexpr KeyExchangeInit::Names KeyExchangeInit::* lists[] = {
    &KeyExchangeInit::key_exchanges,    &KeyExchangeInit::host_keys,       &KeyExchangeInit::ciphers_out,
    &KeyExchangeInit::ciphers_in,       &KeyExchangeInit::macs_out,        &KeyExchangeInit::macs_in,
    &KeyExchangeInit::compressions_out, &KeyExchangeInit::compressions_in,
};

}  // namespace

Algorithms::Algorithms()
    : key_exchanges(names_of(key_exchange_algorithms())),
      host_keys(names_of(host_key_algorithms)),
      ciphers(names_of(cipher_algorithms())),
      macs(names_of(mac_algorithms())),
      compressions(names_of(compression_algorithms())) {}

Result<> Algorithms::check() const {
  TRY(check_list("key exchange", key_exchanges, key_exchange_algorithms()));
  TRY(check_list("host key algorithm", host_keys, host_key_algorithms));
  TRY(check_list("cipher", ciphers, cipher_algorithms()));
  TRY(check_list("MAC", macs, mac_algorithms()));
  return check_list("compression", compressions, compression_algorithms());
}

KeyExchangeInit KeyExchangeInit::offering(const Algorithms& algorithms) {
  return {.key_exchanges = algorithms.key_exchanges,
          .host_keys = algorithms.host_keys,
          .ciphers_out = algorithms.ciphers,
          .ciphers_in = algorithms.ciphers,
          .macs_out = algorithms.macs,
          .macs_in = algorithms.macs,
          .compressions_out = algorithms.compressions,
          .compressions_in = algorithms.compressions};
}

Result<KeyExchangeInit> KeyExchangeInit::read(ByteView message) {
  BlobReader in(message);
  KeyExchangeInit init;
  // The message number and the random cookie are only read past, to get to the lists.
  in.u8();
  in.bytes(cookie_size);
  for (auto list : lists) init.*list = split_names(in.text());
  in.string();  // languages, which aren't used
  in.string();
  init.guess_follows = in.boolean();
  in.u32();
  // One check after the last field covers all the reads above, so init must not be used before it.
  if (!in.ok()) return fail(Error::Kind::protocol, "The server sent an invalid list of algorithms");
  return init;
}

Bytes KeyExchangeInit::write() const {
  Bytes message;
  BlobWriter out(message);
  out.u8(number).bytes(random_array<cookie_size>());
  for (auto list : lists) out.string(join_names(this->*list));
  // Two empty language lists, the flag for a guessed packet and the reserved number, which is
  // zero, in the order in which read() takes them.
  out.string("").string("").boolean(guess_follows).u32(0);
  return message;
}

Result<Agreement> agree(const KeyExchangeInit& client, const KeyExchangeInit& server) {
  Agreement agreed;
  agreed.key_exchange =
      TRY(choose("key exchange", client.key_exchanges, server.key_exchanges, key_exchange_algorithms()));
  // Keeps just the name, since the row's type is private to this file.
  agreed.host_key =
      TRY(choose("host key algorithm", client.host_keys, server.host_keys, host_key_algorithms))->name;

  // Runs once for each direction with the matching members, so the two directions may end up with
  // different algorithms.
  auto one_way = [&](KeyExchangeInit::Names KeyExchangeInit::* ciphers,
                     KeyExchangeInit::Names KeyExchangeInit::* macs,
                     KeyExchangeInit::Names KeyExchangeInit::* compressions) -> Result<Agreement::OneWay> {
    Agreement::OneWay way{};
    way.cipher = TRY(choose("cipher", client.*ciphers, server.*ciphers, cipher_algorithms()));
    // A cipher with built-in authentication leaves mac null from the initialization above. The MAC
    // lists then needn't have a name in common, and the agreement still succeeds.
    if (way.cipher->needs_mac) way.mac = TRY(choose("MAC", client.*macs, server.*macs, mac_algorithms()));
    way.compression =
        TRY(choose("compression", client.*compressions, server.*compressions, compression_algorithms()));
    return way;
  };
  agreed.out = TRY(
      one_way(&KeyExchangeInit::ciphers_out, &KeyExchangeInit::macs_out, &KeyExchangeInit::compressions_out));
  agreed.in = TRY(
      one_way(&KeyExchangeInit::ciphers_in, &KeyExchangeInit::macs_in, &KeyExchangeInit::compressions_in));

  // A guess counts as wrong if either first name differs, even when both sides support the same
  // algorithms: "a,b" against "b,a" is wrong although a is agreed on. front() has an element to
  // return because choose() has already found a common name in each of these lists.
  agreed.server_guessed_wrong =
      server.guess_follows && (client.key_exchanges.front() != server.key_exchanges.front() ||
                               client.host_keys.front() != server.host_keys.front());
  return agreed;
}

std::vector<std::string> split_names(std::string_view text) {
  std::vector<std::string> names;
  // "a,b" gives two names, "a,,b" three with an empty one in the middle, and an empty text gives
  // none.
  for (auto name : std::views::split(text, ',')) names.emplace_back(name.begin(), name.end());
  return names;
}

std::string join_names(const std::vector<std::string>& names) {
  return fmt::format("{}", fmt::join(names, ","));
}

}  // namespace vostel::wire::ssh
