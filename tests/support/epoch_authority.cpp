/*
 * Builds a small certificate chain in memory with OpenSSL: a self-signed root, an intermediate
 * issuer, and short-lived leaves whose names carry an epoch's hash. The constructor creates the
 * certificate logs, the root and the issuer, and derives from them what a checker has to trust. A
 * test takes a valid plan(), changes the part that matters to it, and passes it to certify(),
 * which issues the leaf, lets the chosen logs stamp it, and signs it again.
 */
#include "support/epoch_authority.h"

#include <openssl/ct.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <ranges>
#include <stdexcept>

#include "base/encoding.h"

namespace vostel::test {
namespace {

constexpr int one_day = 86'400;

// OpenSSL's i2d functions only return the length when they get no buffer, so the first call sizes
// the vector. The second call moves `end` past the written bytes.
template <class Writer, class Object>
Bytes written_by(Writer* writer, Object* object) {
  Bytes der(static_cast<size_t>(writer(object, nullptr)));
  uint8_t* end = der.data();
  writer(object, &end);
  return der;
}

std::string to_pem(X509* certificate) {
  std::unique_ptr<BIO, wire::FreedBy<BIO_free>> text(BIO_new(BIO_s_mem()));
  PEM_write_bio_X509(text.get(), certificate);
  char* begin = nullptr;
  // The memory still belongs to the BIO, so the returned string copies it before the BIO is freed.
  long length = BIO_get_mem_data(text.get(), &begin);
  return {begin, static_cast<size_t>(length)};
}

// Higher bits that don't fit are dropped. big_endian(258, 3) shifts by 16, 8 and 0 bits and gives
// 0, 1, 2.
Bytes big_endian(uint64_t number, int bytes) {
  Bytes result;
  while (bytes-- > 0) result.push_back(static_cast<uint8_t>(number >> bytes * 8));
  return result;
}

void sign(X509* certificate, const wire::EvpKey& key, const EVP_MD* digest = EVP_sha256()) {
  if (X509_sign(certificate, key.get(), digest) == 0) throw std::runtime_error("no signature");
}

}  // namespace

wire::EvpKey EpochAuthority::new_key() { return wire::own(EVP_EC_gen("P-256")); }

// Without an issuer, the certificate is signed with its own new key. The digest is the one for the
// signature on this certificate, not for those it signs later.
EpochAuthority::Issued EpochAuthority::issue(const char* name, const Issued* issuer, uint64_t valid_from,
                                             int days, const Extensions& extensions, const EVP_MD* digest) {
  Issued issued{{X509_new(), X509_free}, new_key()};
  X509* certificate = issued.certificate.get();
  X509* signer = issuer ? issuer->certificate.get() : certificate;
  X509_set_version(certificate, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
  X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_UTF8,
                             reinterpret_cast<const uint8_t*>(name), -1, -1, 0);
  // A self-signed certificate copies its own subject here, so the subject has to be set before.
  X509_set_issuer_name(certificate, X509_get_subject_name(signer));
  ASN1_TIME_set(X509_getm_notBefore(certificate), static_cast<time_t>(valid_from));
  ASN1_TIME_set(X509_getm_notAfter(certificate), static_cast<time_t>(valid_from) + days * one_day);
  X509_set_pubkey(certificate, issued.key.get());
  for (auto& [kind, value] : extensions) {
    auto* extension = X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str());
    if (!extension) throw std::runtime_error("no extension: " + value);
    X509_add_ext(certificate, extension, -1);
    X509_EXTENSION_free(extension);
  }
  // The signature covers the fields and extensions set above, so it comes last.
  sign(certificate, issuer ? issuer->key : issued.key, digest);
  return issued;
}

people::EpochTrust EpochAuthority::trust_in(const Issued& root, const std::vector<Log>& logs) {
  std::vector<people::CtLog> known;
  for (auto& log : logs | std::views::take(logs.size() - 1))  // the last one is the unknown log
    known.push_back({log.operated_by, log.end, written_by(i2d_PUBKEY, log.key.get())});
  return {to_pem(root.certificate.get()), known};
}

// between_ is signed by root_, and trust_ is made from root_ and logs_, so the members must stay
// declared in this order. The root's own signature doesn't use `digest`.
EpochAuthority::EpochAuthority(uint64_t now, const EVP_MD* digest)
    : logs_{{"One A", "One", {}},
            {"One B", "One", {}},
            {"Two", "Two", {}},
            {"Ending A", "Three", (now + 10) * 1000},
            {"Ending B", "Four", (now + 10) * 1000},
            {"Stranger", "Five", {}}},
      root_(issue("Root", nullptr, now - one_day, 3650, {{NID_basic_constraints, "critical,CA:TRUE"}})),
      between_(
          issue("Issuer", &root_, now - one_day, 365, {{NID_basic_constraints, "critical,CA:TRUE"}}, digest)),
      trust_(trust_in(root_, logs_)) {}

// A DNS label holds at most 63 characters, so the 64 hex digits of a SHA-256 hash are split into
// two labels of 32. For epoch 5 of log.example.org, the first name is epoch.5.1.log.example.org.
EpochAuthority::Plan EpochAuthority::plan(const people::EpochBinding& epoch,
                                          const std::string& domain) const {
  auto base = fmt::format("{}.1.{}", epoch.id, domain);
  auto hash = to_hex(epoch.chain_hash);
  return {.names = {"DNS:epoch." + base, fmt::format("DNS:{}.{}.{}.{}", hash.substr(0, 32), hash.substr(32),
                                                     epoch.issuance_time, base)},
          .valid_from = epoch.issuance_time,
          .stamps = {{"One A", epoch.issuance_time * 1000}, {"Two", epoch.issuance_time * 1000 + 5}}};
}

std::string EpochAuthority::certify(const Plan& plan) const {
  Extensions extensions{{NID_basic_constraints, plan.constraints}, {NID_ext_key_usage, plan.usage}};
  if (!plan.names.empty())
    extensions.emplace_back(NID_subject_alt_name, fmt::format("{}", fmt::join(plan.names, ",")));
  auto leaf = issue("Epoch", &between_, plan.valid_from, 2, extensions);
  // The stamps cover the leaf's content without them. Adding them changes that content, so the
  // leaf needs a second signature. It must use the same digest as the first, because the stamped
  // content names the signature algorithm.
  stamp(leaf.certificate.get(), plan.stamps);
  sign(leaf.certificate.get(), between_.key);
  return to_pem(leaf.certificate.get()) + to_pem(between_.certificate.get());
}

void EpochAuthority::stamp(X509* leaf, const std::vector<TimeStamp>& stamps) const {
  auto content = written_by(i2d_re_X509_tbs, leaf);
  auto issuer_key = crypto::sha256(written_by(i2d_PUBKEY, between_.key.get()));
  auto* list = sk_SCT_new_null();
  for (auto& [by, time] : stamps) {
    // The name must be one of those in logs_, as the result of the search is used without a check.
    auto& log = *std::ranges::find(logs_, by, &Log::name);
    Bytes message{0, 0};
    for (ByteView part : {big_endian(time, 8), big_endian(1, 2), to_bytes(issuer_key),
                          big_endian(content.size(), 3), content, big_endian(0, 2)})
      append(message, part);
    wire::DigestContext context(EVP_MD_CTX_new());
    EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, log.key.get());
    // An ECDSA signature in DER varies in length, up to 72 bytes for P-256. The call replaces the
    // buffer's size in `length` with the real length.
    Bytes signature(100);
    size_t length = signature.size();
    EVP_DigestSign(context.get(), signature.data(), &length, message.data(), message.size());

    auto id = crypto::sha256(written_by(i2d_PUBKEY, log.key.get()));
    SCT* sct = SCT_new();
    SCT_set_version(sct, SCT_VERSION_V1);
    SCT_set1_log_id(sct, id.data(), id.size());
    SCT_set_timestamp(sct, time);
    SCT_set_signature_nid(sct, NID_ecdsa_with_SHA256);
    SCT_set1_signature(sct, signature.data(), length);
    sk_SCT_push(list, sct);
  }
  // Without stamps, the extension is left out instead of holding an empty list. The certificate
  // gets an encoded copy, so the list is freed in both cases.
  if (!stamps.empty()) X509_add1_ext_i2d(leaf, NID_ct_precert_scts, list, 0, 0);
  SCT_LIST_free(list);
}

}  // namespace vostel::test
