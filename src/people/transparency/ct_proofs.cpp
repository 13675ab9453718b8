/*
 * Counts how many independent log operators have signed a certificate, using the time stamps
 * embedded in it. The signed data isn't in the certificate as such, so it is rebuilt:
 * precertificate removes the time stamps, signed_by_log puts the log's fields around the rest, and
 * has_signed checks the signature with the log's key. verify_embedded_scts runs these steps for
 * each time stamp and skips those that don't pass.
 */
#include "people/transparency/ct_proofs.h"

#include <openssl/ct.h>
#include <openssl/x509v3.h>

#include <set>

#include "crypto/fields.h"

namespace vostel::people {
namespace {

using TimeStamps = std::unique_ptr<STACK_OF(SCT), wire::FreedBy<SCT_LIST_free>>;

/// Calls one of OpenSSL's encoding functions (i2d_…). Returns an empty result when it fails.
template <class Writer, class Object>
Bytes written_by(Writer* writer, Object* object) {
  // With a null pointer, OpenSSL allocates the buffer itself, and the caller must free it with
  // OPENSSL_free.
  uint8_t* der = nullptr;
  int length = writer(object, &der);
  std::unique_ptr<uint8_t, wire::FreedBy<[](uint8_t* der) { OPENSSL_free(der); }>> owned(der);
  return length > 0 ? Bytes(der, der + length) : Bytes();
}

/// Returns the certificate's content before the time stamps of the logs were added.
Bytes precertificate(const Certificate& leaf) {
  // Works on a copy, because removing the extension would otherwise change the caller's
  // certificate.
  Certificate copy(X509_dup(leaf.get()), X509_free);
  int place = X509_get_ext_by_NID(copy.get(), NID_ct_precert_scts, -1);
  if (place >= 0) X509_EXTENSION_free(X509_delete_ext(copy.get(), place));
  // The `re` variant encodes the content anew. A cached encoding would still contain the removed
  // extension.
  return written_by(i2d_re_X509_tbs, copy.get());
}

/// Returns the data that a log signs for a precertificate, as RFC 6962 defines it.
Bytes signed_by_log(SCT* stamp, const crypto::Digest& issuer_key, ByteView precertificate) {
  using LogFields = crypto::Fields<std::endian::big, uint32_t>;
  constexpr uint8_t version = 0, certificate_timestamp = 0;
  constexpr uint16_t precertificate_entry = 1;
  Bytes message =
      LogFields().add(version, certificate_timestamp, SCT_get_timestamp(stamp), precertificate_entry).bytes();
  append(message, issuer_key);
  auto length = static_cast<uint32_t>(precertificate.size());
  // The length takes three bytes, written as one and two. For 70,000, which is 0x011170, these are
  // 01 and 11 70.
  append(message, LogFields().add(static_cast<uint8_t>(length >> 16), static_cast<uint16_t>(length)).bytes());
  append(message, precertificate);
  uint8_t* extensions = nullptr;
  size_t extensions_length = SCT_get0_extensions(stamp, &extensions);
  append(message, LogFields().add(static_cast<uint16_t>(extensions_length)).bytes());
  append(message, {extensions, extensions_length});
  return message;
}

bool has_signed(const CtLog& log, SCT* stamp, ByteView message) {
  int algorithm = SCT_get_signature_nid(stamp);
  if (algorithm != NID_ecdsa_with_SHA256 && algorithm != NID_sha256WithRSAEncryption) return false;
  // d2i_PUBKEY moves the pointer it is given, so it gets a local one.
  const uint8_t* der = log.key.data();
  auto key = wire::own(d2i_PUBKEY(nullptr, &der, static_cast<long>(log.key.size())));
  uint8_t* signature = nullptr;
  size_t length = SCT_get0_signature(stamp, &signature);
  wire::DigestContext context(EVP_MD_CTX_new());
  return key && EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) == 1 &&
         EVP_DigestVerify(context.get(), signature, length, message.data(), message.size()) == 1;
}

}  // namespace

std::optional<EmbeddedSctTally> verify_embedded_scts(const Certificate& leaf, const Certificate& issuer,
                                                     uint64_t issuance_time,
                                                     const std::map<crypto::Digest, CtLog>& logs) {
  auto content = precertificate(leaf);
  if (content.empty()) return {};
  // The hash of the issuer's key is part of the signed data. With a wrong issuer certificate, no
  // signature verifies.
  auto issuer_key = crypto::sha256(written_by(i2d_X509_PUBKEY, X509_get_X509_PUBKEY(issuer.get())));
  // Time stamps are in milliseconds. An issuance time of 1,000 allows 1,000,000 to 4,600,000, both
  // included.
  const uint64_t first = issuance_time * 1000, last = first + 3'600'000;

  TimeStamps stamps(
      static_cast<STACK_OF(SCT)*>(X509_get_ext_d2i(leaf.get(), NID_ct_precert_scts, nullptr, nullptr)));
  std::set<std::string_view> operators;
  EmbeddedSctTally tally;
  for (int i = 0; i < sk_SCT_num(stamps.get()); ++i) {  // -1 when there are none
    SCT* stamp = sk_SCT_value(stamps.get(), i);
    uint8_t* id = nullptr;
    size_t id_length = SCT_get0_log_id(stamp, &id);
    auto log_id = exactly<32>({id, id_length});
    auto log = log_id ? logs.find(*log_id) : logs.end();
    // A time stamp that doesn't count is skipped without failing the certificate, as the caller
    // decides how many are enough.
    if (log == logs.end()) continue;
    uint64_t time = SCT_get_timestamp(stamp);
    auto& [operated_by, end, key] = log->second;
    if (time < first || time > last || (end && time >= *end)) continue;
    if (!has_signed(log->second, stamp, signed_by_log(stamp, issuer_key, content))) continue;
    // The set holds names of operators, so two logs of one operator count once. Its views point
    // into `logs`, which outlives it.
    operators.insert(operated_by);
    tally.lasting |= !end;
  }
  tally.operators = operators.size();
  return tally;
}

}  // namespace vostel::people
