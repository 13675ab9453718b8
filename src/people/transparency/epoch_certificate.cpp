/*
 * Checks that a publicly trusted certificate vouches for one epoch of a log. The chain must lead
 * to a trusted root, and the leaf must carry exactly the DNS names that names_of derives from the
 * epoch's id, chain hash and issuance time. Its start date and its embedded time stamps must fit
 * the issuance time too. The first check that fails ends the work and gives the reason.
 */
#include "people/transparency/epoch_certificate.h"

#include <fmt/format.h>
#include <openssl/x509v3.h>

#include <set>

#include "base/encoding.h"
#include "base/text.h"
#include "people/transparency/ct_proofs.h"

namespace vostel::people {
namespace {

constexpr uint64_t one_day = 86'400;

std::unexpected<Error> not_decoded(std::string_view part) {
  return fail(fmt::format("the certificate does not decode: {}", part));
}

std::unexpected<Error> untrusted(std::string_view reason) {
  return fail(fmt::format("the certificate's chain does not lead to a trusted root: {}", reason));
}

/// Checks that the other certificates connect the first one to a trusted root.
Result<void> verify_path(const std::vector<Certificate>& chain, uint64_t now, X509_STORE& roots) {
  // The stack borrows the certificates from `chain`, so its deleter frees the stack but not what
  // is in it.
  std::unique_ptr<STACK_OF(X509), wire::FreedBy<[](STACK_OF(X509) * stack) { sk_X509_free(stack); }>> between(
      sk_X509_new_null());
  for (auto& certificate : std::span(chain).subspan(1)) sk_X509_push(between.get(), certificate.get());

  std::unique_ptr<X509_STORE_CTX, wire::FreedBy<X509_STORE_CTX_free>> context(X509_STORE_CTX_new());
  if (X509_STORE_CTX_init(context.get(), &roots, chain[0].get(), between.get()) != 1) return untrusted("");
  X509_STORE_CTX_set_purpose(context.get(), X509_PURPOSE_SSL_SERVER);
  // The validity dates are compared with the caller's `now` rather than the system clock.
  X509_STORE_CTX_set_time(context.get(), 0, static_cast<time_t>(now));
  X509_VERIFY_PARAM_set_auth_level(X509_STORE_CTX_get0_param(context.get()), 2);
  if (X509_verify_cert(context.get()) != 1)
    return untrusted(X509_verify_cert_error_string(X509_STORE_CTX_get_error(context.get())));

  // X509_verify_cert also accepts a CA certificate in the first place, so this needs a check of
  // its own.
  if (X509_check_ca(chain[0].get()) != 0)
    return untrusted("a CA certificate cannot be used as a leaf certificate");
  return {};
}

/// Returns the names in lower case. Empty when the certificate has none, nothing when they can't be decoded.
std::optional<std::vector<std::string>> dns_names(X509* leaf) {
  int found = 0;
  std::unique_ptr<GENERAL_NAMES, wire::FreedBy<GENERAL_NAMES_free>> alternatives(
      static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(leaf, NID_subject_alt_name, &found, nullptr)));
  constexpr int absent = -1;
  // OpenSSL sets `found` to -1 when the extension is absent. Other failures, such as a repeated
  // extension, are errors and not an empty list.
  if (!alternatives && found != absent) return {};
  std::vector<std::string> names;
  for (int i = 0; i < sk_GENERAL_NAME_num(alternatives.get()); ++i) {
    auto* name = sk_GENERAL_NAME_value(alternatives.get(), i);
    if (name->type != GEN_DNS) continue;
    auto* text = ASN1_STRING_get0_data(name->d.dNSName);
    names.push_back(lower_case(as_text({text, size_t(ASN1_STRING_length(name->d.dNSName))})));
  }
  return names;
}

// For epoch 7 and the domain log.example, the first name is epoch.7.1.log.example. The hash has 64
// hex digits, but a DNS label holds at most 63 characters, so it is split into two labels of 32.
std::set<std::string> names_of(const EpochBinding& epoch, std::string_view domain) {
  auto hash = to_hex(epoch.chain_hash);
  auto base = fmt::format("{}.1.{}", epoch.id, domain);
  return {fmt::format("epoch.{}", base),
          fmt::format("{}.{}.{}.{}", hash.substr(0, 32), hash.substr(32), epoch.issuance_time, base)};
}

int64_t valid_from(X509* certificate) {
  tm time{};
  ASN1_TIME_to_tm(X509_get0_notBefore(certificate), &time);
  // Certificate times are in UTC, so timegm is used; mktime would apply the local time zone.
  return timegm(&time);
}

}  // namespace

Result<void> verify_epoch_certificate_chain(const EpochBinding& epoch, std::string_view certificate,
                                            std::string_view domain, uint64_t now, const EpochTrust& trust) {
  auto chain = read_certificates(certificate);
  if (!chain) return not_decoded("PEM");
  // The issuer is needed below, where `(*chain)[1]` is read.
  if (chain->size() < 2) return not_decoded("a chain needs the leaf and its issuer");
  TRY(verify_path(*chain, now, *trust.roots));

  auto& leaf = chain->front();
  auto names = dns_names(leaf.get());
  if (!names) return not_decoded("SAN");
  // The count is compared as well as the set, because the set alone would hide a repeated name.
  if (names->size() != 2 || std::set(names->begin(), names->end()) != names_of(epoch, domain))
    return fail("the certificate is not for this epoch's names");

  // The difference is signed before abs, so a start date on either side of the issuance time
  // counts; exactly a day is accepted.
  if (uint64_t(std::abs(valid_from(leaf.get()) - int64_t(epoch.issuance_time))) > one_day)
    return fail("the certificate's notBefore is not within a day of the issuance time");

  auto proofs = verify_embedded_scts(leaf, (*chain)[1], epoch.issuance_time, trust.logs);
  if (!proofs) return not_decoded("TBS");
  // Two different operators must have signed, so one alone can't vouch for an epoch, and at least
  // one log must have no end date.
  if (proofs->operators < 2 || !proofs->lasting)
    return fail(fmt::format("only {} SCTs from different operators verify",
                            proofs->operators < 2 ? proofs->operators : 0));
  return {};
}

}  // namespace vostel::people
