/*
 * Finds the private key files that belong to a host and reads them. The IdentityFile lines of a
 * resolved host are taken in order and turned into absolute paths by replacing first the home
 * folder, then environment variables, then `%` tokens. When a configuration names no files, a
 * fixed list of names in ~/.ssh is tried instead. Looking at a file needs no passphrase and
 * reports what is known about it, while importing it may need one; both read the file through the
 * same size-limited helper.
 */
#include "vault/openssh/identity_file.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <openssl/sha.h>
#include <pwd.h>
#include <unistd.h>

#include <array>
#include <cstdlib>
#include <cstring>

#include "base/encoding.h"
#include "vault/host_text.h"

namespace vostel::vault::openssh {
namespace {

constexpr size_t max_key_file = 1 << 20;
constexpr size_t max_identity_files = 100;  // of a host, as in OpenSSH

constexpr std::string_view default_names[] = {"id_rsa",     "id_ecdsa",      "id_ecdsa_sk",
                                              "id_ed25519", "id_ed25519_sk", "id_dsa"};

/// Replaces `${NAME}` by the environment's value. A name that isn't set stays as it is.
std::string with_environment(std::string text) {
  // The search goes on behind the inserted value, so a value that contains "${NAME}" isn't
  // expanded again and the loop ends. With HOME=/home/a, "${HOME}/k" becomes "/home/a/k" and `at`
  // moves to 7. For a name that isn't set, it moves on by one character.
  for (size_t at = 0; (at = text.find("${", at)) != text.npos;) {
    size_t end = text.find('}', at);
    if (end == text.npos) break;
    std::string name = text.substr(at + 2, end - at - 2);
    auto* value = std::getenv(name.c_str());
    if (value) text.replace(at, end + 1 - at, value);
    at += value ? std::strlen(value) : 1;  // the value may contain its own name
  }
  return text;
}

/// Replaces "~/" and "~alice/" at the beginning by the user's home folder. With an unknown user, the text
/// stays as it is.
std::string with_home(const std::string& text, const fs::path& home) {
  if (!text.starts_with('~')) return text;
  // Without a slash, `rest` is the whole length, so "~alice" gives the user "alice" and nothing to
  // append. For "~alice/k" it is 6.
  auto rest = std::min(text.find('/'), text.size());
  auto user = text.substr(1, rest - 1);
  if (user.empty()) return home.native() + text.substr(rest);
  passwd account, *found = nullptr;
  std::array<char, 16 * 1024> buffer;
  // `pw_dir` points into `buffer`, so the folder has to be copied into the result before this
  // function returns. `found` stays null for an unknown user and when the lookup fails.
  getpwnam_r(user.c_str(), &account, buffer.data(), buffer.size(), &found);
  return found ? found->pw_dir + text.substr(rest) : text;
}

std::string computer_name() {
  // A name that is cut off may lack its terminating zero. The array starts zeroed and its last
  // byte is never offered, so the text always ends.
  std::array<char, 256> name{};
  gethostname(name.data(), name.size() - 1);
  return name.data();
}

/// The address of the last jump host, or an empty text.
std::string jump_host(const ResolvedHost& host) {
  // The first of the two keywords decides, as only one of them can apply. A ProxyCommand has no
  // jump host to name.
  auto found = std::ranges::find_if(host.lines(), [](auto* line) {
    return line->keyword == "proxyjump" || line->keyword == "proxycommand";
  });
  if (found == host.lines().end() || (*found)->keyword == "proxycommand") return {};
  auto route = fmt::format("{}", fmt::join((*found)->words, ""));
  // Without a comma, `rfind` returns `npos`, and adding 1 wraps to 0, which takes the whole route.
  // "a,bob@b:22" gives "b".
  auto last = Destination::parse(std::string_view(route).substr(route.rfind(',') + 1));
  return last && normalized(route) != "none" ? last->host : "";
}

std::string sha1_hex(std::string_view text) {
  std::array<uint8_t, SHA_DIGEST_LENGTH> digest;
  SHA1(as_bytes(text).data(), text.size(), digest.data());
  return to_hex(digest);
}

Result<SecretBytes, FileError> read_key(const fs::path& path) {
  return SecretBytes(TRY(read_file(path, max_key_file)));
}

}  // namespace

std::vector<std::string> identity_files(const ResolvedHost& host, const std::string& name,
                                        const fs::path& home, const std::string& local_user) {
  std::vector<std::string> paths;
  auto hostname = host.hostname().value_or(name), user = host.user();
  auto port = std::to_string(host.port().value_or(22)), user_id = std::to_string(getuid());
  auto computer = computer_name(), short_computer = computer.substr(0, computer.find('.'));
  auto* alias = host.first("hostkeyalias");
  // The hash covers %l, %h, %p, %r and %j in just this order, as `ssh` does for %C. Another order
  // would lead to other file names.
  auto jump = jump_host(host), connection = sha1_hex(computer + hostname + port + user + jump);
  std::initializer_list<std::pair<char, std::string_view>> tokens{
      {'d', home.native()},  {'h', hostname},   {'i', user_id},    {'k', alias ? alias->words[0] : name},
      {'L', short_computer}, {'l', computer},   {'n', name},       {'p', port},
      {'r', user},           {'u', local_user}, {'C', connection}, {'j', jump},
  };
  for (auto* line : host.lines()) {
    if (paths.size() == max_identity_files) break;
    if (line->keyword != "identityfile" || normalized(line->words[0]) == "none") continue;
    auto text = with_environment(with_home(line->words[0], home));
    // An absolute path replaces `home` here, and a relative one is put below it. If a token is
    // unknown, the text is used unexpanded. Normalizing lets the search for duplicates see that
    // ".ssh/./id" and ".ssh/id" are the same file.
    auto path = (home / expand(text, tokens).value_or(text)).lexically_normal().string();
    if (std::ranges::find(paths, path) == paths.end()) paths.push_back(std::move(path));
  }
  return paths;
}

std::vector<std::string> default_identity_files(const fs::path& home) {
  std::vector<std::string> paths;
  for (auto default_name : default_names)
    if (auto path = home / ".ssh" / default_name; look_at_identity_file(path)) paths.push_back(path);
  return paths;
}

std::optional<IdentityFile> look_at_identity_file(const fs::path& path) {
  auto text = read_key(path);
  if (!text) return std::nullopt;
  auto found = wire::detect_format(as_text(*text));
  if (!found) return std::nullopt;
  IdentityFile file{.encrypted = found->encrypted};
  // Where the format has a readable public half, even an encrypted key gets a fingerprint.
  auto half = wire::public_key_of_openssh(as_text(*text));
  if (half) file.fingerprint = half->fingerprint();
  // Only an unencrypted key can be parsed completely here, to find out whether it is usable. For
  // an encrypted one, an empty `refusal` doesn't promise that the import will succeed.
  if (half && !half->application().empty())
    file.refusal = "This key is on a security key. Its file alone cannot sign in.";
  else if (!found->encrypted)
    if (auto key = wire::parse_private_key(as_text(*text)); !key) file.refusal = key.error().text;
  return file;
}

Result<wire::ImportedKey> read_identity_file(const fs::path& path,
                                             const std::optional<SecureString>& passphrase) {
  auto text = read_key(path);
  if (!text) return fail("The key file could not be read: " + text.error().reason);
  // A missing passphrase is passed on as nothing, not as an empty text.
  return TRY(wire::import_key(as_text(*text), passphrase ? std::optional(passphrase->view()) : std::nullopt));
}

}  // namespace vostel::vault::openssh
