/*
 * Tells private key formats apart and hands each text to its reader. PuTTY's files are recognised
 * by their first words; other texts must have an armor, whose label decides between OpenSSH's
 * container and the PEM kinds. Importing chains the other steps: detect the format, read the key
 * with the passphrase, then return it in OpenSSH's format. The cost estimate reads headers alone,
 * so it can be asked before any derivation starts.
 */
#include "wire/keys/key_file.h"

#include <algorithm>
#include <charconv>

#include "base/text.h"
#include "wire/keys/blob.h"
#include "wire/keys/key_line.h"
#include "wire/keys/openssh_format.h"
#include "wire/keys/pem_format.h"
#include "wire/keys/ppk_format.h"
#include "wire/keys/private_key_parts.h"

namespace vostel::wire {
namespace {

using Kind = KeyError::Kind;

struct PemKind {
  std::string_view label;
  KeyFormat format;
  std::string_view algorithm;  ///< empty where it depends on the key
};
// OpenSSH's label isn't in this table: find_armor() and detect_format() compare it separately.
constexpr PemKind pem_kinds[] = {
    {"RSA PRIVATE KEY", KeyFormat::pem_rsa, "ssh-rsa"},
    {"DSA PRIVATE KEY", KeyFormat::pem_dsa, "ssh-dss"},
    {"EC PRIVATE KEY", KeyFormat::pem_ec, ""},
};

bool is_ppk(std::string_view text) { return trim(text).starts_with(PpkFile::magic); }

// After success the label is OpenSSH's or one in `pem_kinds`. detect_format() relies on this when
// it uses its search result untested.
Result<Armor, KeyError> find_armor(std::string_view text) {
  auto armor = read_armor(text);
  if (!armor) return fail(Kind::malformed, "This is not a private key in a known format.");
  bool known = armor->label == OpenSshContainer::label ||
               std::ranges::find(pem_kinds, armor->label, &PemKind::label) != std::end(pem_kinds);
  if (!known) return fail(Kind::unsupported, "Private keys in this format are not supported.");
  return std::move(*armor);
}

std::optional<uint64_t> whole_number(std::string_view text) {
  uint64_t number;
  // The number must fill the whole text: "12x", "-1", an empty text and a number above 64 bits all
  // give an empty result.
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return number;
}

Result<PrivateKey, KeyError> parse_ppk(std::string_view text, std::optional<std::string_view> passphrase) {
  return TRY(PpkFile::read(text)).open(passphrase);
}

uint64_t ppk_cost(std::string_view text) {
  auto lines = ppk_header_lines(text);
  auto value = [&](std::string_view name) -> std::optional<std::string_view> {
    // If a name occurs twice, its first line counts.
    auto line = std::ranges::find(lines, name, &std::pair<std::string_view, std::string_view>::first);
    if (line == lines.end()) return {};
    return line->second;
  };
  constexpr uint64_t least = 16, most = 512, memory_passes_a_round = 8192;
  auto memory = value("Argon2-Memory"), passes = value("Argon2-Passes");
  // Without Argon2 lines, an encrypted file counts as one round and an unencrypted one as none.
  if (!memory && !passes) return value("Encryption").value_or("none") != "none" ? 1 : 0;
  auto m = whole_number(memory.value_or("")), p = whole_number(passes.value_or(""));
  // One of the two lines is missing or isn't a number, so the cost is unknown and the highest
  // estimate is returned.
  if (!m || !p) return most;
  // Memory times passes can exceed 64 bits and would wrap to a small cost, hence 128 bits. With
  // 8192 KiB and 34 passes the cost is 34; with 13 passes it is 13, which is raised to 16.
  auto cost = static_cast<unsigned __int128>(*m) * *p / memory_passes_a_round;
  return uint64_t(std::clamp<unsigned __int128>(cost, least, most));
}

}  // namespace

std::string_view name_of(KeyFormat format) {
  // Indexed by the enumerator's value, so the order must be that of KeyFormat.
  constexpr std::string_view names[] = {"open_ssh", "ppk_v2", "ppk_v3", "pem_rsa", "pem_dsa", "pem_ec"};
  return names[size_t(format)];
}

Result<DetectedKey, KeyError> detect_format(std::string_view text) {
  if (is_ppk(text)) {
    PpkFile file = TRY(PpkFile::read(text));
    return DetectedKey{file.version == 2 ? KeyFormat::ppk_v2 : KeyFormat::ppk_v3, file.encrypted(),
                       std::string(file.algorithm)};
  }
  Armor armor = TRY(find_armor(text));
  if (armor.label == OpenSshContainer::label) {
    OpenSshContainer file = TRY(OpenSshContainer::read(armor.body));
    return DetectedKey{KeyFormat::open_ssh, file.encrypted(),
                       std::string(BlobReader(file.public_key).text())};
  }
  const PemKind& kind = *std::ranges::find(pem_kinds, armor.label, &PemKind::label);
  DetectedKey detected{kind.format, !armor.dek_info.empty(), {}};
  // The EC label doesn't tell the curve, so the key itself is read, without a passphrase. If that
  // fails, as it does for an encrypted key, the algorithm stays empty and detection still
  // succeeds.
  if (!kind.algorithm.empty())
    detected.algorithm = kind.algorithm;
  else if (auto key = read_pem_key(armor, {}))
    detected.algorithm = key->public_key().algorithm();
  return detected;
}

Result<PrivateKey, KeyError> parse_private_key(std::string_view text,
                                               std::optional<std::string_view> passphrase) {
  if (is_ppk(text)) {
    auto key = parse_ppk(text, passphrase);
    if (!key) key.error().text.insert(0, "Failed to parse PPK private key: ");
    return key;
  }
  Armor armor = TRY(find_armor(text));
  // The container's views point into `armor.body`, so `armor` must live until open() returns.
  if (armor.label == OpenSshContainer::label) return TRY(OpenSshContainer::read(armor.body)).open(passphrase);
  // Must come before read_pem_key(), which takes every label that doesn't start with "RSA" for an
  // EC key.
  if (armor.label.starts_with("DSA")) return fail(Kind::unsupported, "DSA keys are not supported.");
  return read_pem_key(armor, passphrase);
}

Result<PublicKey, KeyError> public_key_of_openssh(std::string_view text) {
  Armor armor = TRY(find_armor(text));
  if (armor.label != OpenSshContainer::label)
    return fail(Kind::malformed, "This is not an OpenSSH private key.");
  return TRY(OpenSshContainer::read(armor.body)).public_half();
}

uint64_t key_kdf_cost(std::string_view text, bool has_passphrase) {
  if (!has_passphrase) return 0;
  if (is_ppk(text)) return ppk_cost(text);
  auto armor = read_armor(text);
  // PEM keys count as free, since their derivation is a single pass of MD5. Unreadable texts also
  // give 0.
  if (!armor || armor->label != OpenSshContainer::label) return 0;
  auto file = OpenSshContainer::read(armor->body);
  return file ? file->rounds : 0;
}

std::vector<std::pair<std::string_view, std::string_view>> ppk_header_lines(std::string_view text) {
  std::vector<std::pair<std::string_view, std::string_view>> found;
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find('\n'));
    // The last line may lack a line end; the minimum keeps the cut inside the text.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    // The first ": " separates, so "Comment: a: b" gives "Comment" and "a: b". Lines of base64
    // contain no colon and drop out.
    size_t colon = line.find(": ");
    if (colon != line.npos) found.emplace_back(line.substr(0, colon), trim(line.substr(colon + 2)));
  }
  return found;
}

Result<KeyPair, KeyError> generate_keypair(std::string_view type, std::string comment,
                                           std::string_view passphrase) {
  // Only `type` is lowered, so the names compared with it must be in lower case.
  auto is = [&](std::string_view name) { return std::ranges::equal(type, name, {}, ascii_lower); };
  auto write = [&](const PrivateKey& key) { return KeyPair{key.to_openssh(passphrase), key.public_key()}; };
  if (is("ed25519")) return write(PrivateKey::generate_ed25519(std::move(comment)));
  if (is("rsa")) return write(PrivateKey::generate_rsa(4096, std::move(comment)));
  return fail(Kind::unsupported, fmt::format("Key type '{}' is not supported.", type));
}

Result<ImportedKey, KeyError> import_key(std::string_view text, std::optional<std::string_view> passphrase) {
  DetectedKey detected = TRY(detect_format(text));
  if (detected.encrypted && !passphrase) return needs_passphrase();
  PrivateKey key = TRY(parse_private_key(text, passphrase));

  // Reading the key above has tested the passphrase. The original body is wrapped again as it was,
  // which keeps its cipher, salt and rounds. read_armor() can't fail here, as detect_format() has
  // already read the same text.
  if (detected.format == KeyFormat::open_ssh)
    return ImportedKey{{write_armor(OpenSshContainer::label, read_armor(text)->body), key.public_key()}, {}};
  // An unencrypted key is written without encryption even if a passphrase was given. The test
  // above ensures that `passphrase` is set where it is dereferenced.
  return ImportedKey{{key.to_openssh(detected.encrypted ? *passphrase : ""), key.public_key()},
                     ImportedKey::Original{SecureString::copy_of(text), detected.format}};
}

}  // namespace vostel::wire
