/*
 * Parses OpenSSH certificates and checks their authority's signature. A text line is split and its
 * blob is then parsed like one from an SSH message: the type name selects the kind of the
 * certified key, which decides how many fields to copy before the common ones follow. Nested lists
 * and both public keys are parsed only once the outer structure has proved complete. The signature
 * is checked by a separate call over the stored blob, so blob and signature must stay as they were
 * read.
 */
#include "wire/keys/certificate.h"

#include "wire/keys/blob.h"
#include "wire/keys/key_kind.h"
#include "wire/keys/key_line.h"

namespace vostel::wire {
namespace {

using Kind = KeyError::Kind;

auto damaged_certificate() { return fail(Kind::malformed, "The certificate is damaged."); }

/// "sk-ssh-ed25519-cert-v01@openssh.com" certifies a "sk-ssh-ed25519@openssh.com" key. Names without "sk-"
/// have no domain: "ssh-ed25519-cert-v01@openssh.com" certifies "ssh-ed25519".
const KeyKind* certified_kind(std::string_view algorithm) {
  constexpr std::string_view suffix = "-cert-v01@openssh.com", domain = "@openssh.com";
  if (!algorithm.ends_with(suffix)) return nullptr;
  std::string name(algorithm.substr(0, algorithm.size() - suffix.size()));
  const KeyKind* kind = find_key_kind(name);
  return kind ? kind : find_key_kind(name.append(domain));
}

/// Every part of a public key has its length in front, so the key can be copied without parsing it.
Bytes take_key(BlobReader& reader, const KeyKind& kind) {
  // DSA has four numbers (p, q, g, y), Ed25519 one point, RSA an exponent and a modulus, ECDSA a
  // curve name and a point. A security key adds its application string, so an ECDSA key on one
  // takes 2 + 1 = 3 fields.
  int parts = kind.type == KeyType::dsa ? 4 : kind.is_ed25519() ? 1 : 2;
  Bytes blob;
  BlobWriter writer(blob);
  writer.string(kind.algorithm);
  for (int i = 0; i < parts + kind.on_security_key(); ++i) writer.string(reader.string());
  return blob;
}

// An option's value is a string inside the data string, so "ls" is stored as 00 00 00 06 00 00 00
// 02 6c 73. A flag has empty data and gets an empty value. Bytes after the inner string make the
// certificate damaged.
Result<std::vector<Certificate::Option>, KeyError> read_options(BlobReader reader) {
  std::vector<Certificate::Option> options;
  while (reader.left() > 0) {
    std::string name(reader.text());
    BlobReader data(reader.string());
    std::string value(data.left() > 0 ? data.text() : "");
    if (!reader.ok() || !data.at_end()) return damaged_certificate();
    options.push_back({std::move(name), std::move(value)});
  }
  return options;
}

// A name that runs past the end empties the reader, which ends the loop, so one check afterwards
// is enough. An empty list is valid and gives no names.
Result<std::vector<std::string>, KeyError> read_names(BlobReader reader) {
  std::vector<std::string> names;
  while (reader.left() > 0) names.emplace_back(reader.text());
  if (!reader.ok()) return damaged_certificate();
  return names;
}

}  // namespace

Result<Certificate, KeyError> Certificate::from_blob(ByteView blob, std::string comment) {
  BlobReader reader(blob);
  std::string_view algorithm = reader.text();
  const KeyKind* kind = certified_kind(algorithm);
  if (!kind) return fail(Kind::unsupported, "This is not an OpenSSH certificate of a known type.");

  reader.string();  // a random number, so that nobody else determines all of what the authority signs
  Bytes key = take_key(reader, *kind);
  uint64_t serial = reader.u64();
  uint32_t role = reader.u32();
  std::string_view key_id = reader.text();
  ByteView principals = reader.string();
  uint64_t valid_after = reader.u64(), valid_before = reader.u64();
  ByteView critical_options = reader.string(), extensions = reader.string();
  reader.string();  // reserved
  ByteView authority = reader.string(), signature = reader.string();
  // This one check covers all the reads above, including those in `take_key`, and also refuses
  // bytes after the signature. The role must be tested before the cast to `Role` below.
  if (!reader.at_end() || (role != uint32_t(Role::user) && role != uint32_t(Role::host)))
    return damaged_certificate();

  return Certificate{
      .algorithm = std::string(algorithm),
      .blob = to_bytes(blob),
      .comment = std::move(comment),
      .key = TRY(PublicKey::from_blob(key)),
      .serial = serial,
      .role = Role(role),
      .key_id = std::string(key_id),
      .principals = TRY(read_names(BlobReader(principals))),
      .valid_after = valid_after,
      .valid_before = valid_before,
      .critical_options = TRY(read_options(BlobReader(critical_options))),
      .extensions = TRY(read_options(BlobReader(extensions))),
      .authority = TRY(PublicKey::from_blob(authority)),
      .signature = to_bytes(signature),
  };
}

Result<Certificate, KeyError> Certificate::from_line(std::string_view line) {
  KeyLine parts = TRY(split_key_line(line));
  Certificate certificate = TRY(from_blob(parts.blob, std::move(parts.comment)));
  // The type is given twice, in the line's text and inside the blob, and the two must agree.
  if (certificate.algorithm != parts.algorithm) return damaged_certificate();
  return certificate;
}

bool Certificate::signed_by_authority() const {
  std::string_view by = BlobReader(signature).text();
  if (by == "ssh-rsa") return false;  // SHA-1: two certificates can share one signature
  // The signed part ends before the signature's own 4-byte length. An Ed25519 signature takes 4 +
  // 11 + 4 + 64 = 83 bytes, so the last 87 bytes of the blob are left out.
  return authority.verify(by, ByteView(blob).first(blob.size() - signature.size() - 4), signature);
}

}  // namespace vostel::wire
