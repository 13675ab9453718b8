#include "base/log.h"
#include "vault/fingerprint.h"
#include "vault/folder.h"
#include "vault/host_info.h"
#include "vault/parked_copies.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::inspect"};

Result<InspectedPayload> inspect_host(const EncryptedEntry& copy, const EntryCipher& cipher) {
  auto host = TRY(decrypt_host_entry(copy, cipher));
  auto summary = build_host_summary(host, copy.id);
  std::vector<WithheldField> withheld;
  if (summary.passwordLength.value_or(0) > 0)
    withheld.push_back({"Password", "not shown here", summary.passwordLength});
  if (host.notes && !host.notes->empty()) withheld.push_back(WithheldField::kept("Notes"));
  return InspectedPayload{InspectedKind::host, {record::to_json(summary), std::move(withheld)}};
}

Result<InspectedPayload> inspect_folder(const EncryptedEntry& copy, const EntryCipher& cipher) {
  FolderSummary summary(copy.id, TRY(decrypt_folder_entry(copy, cipher)));
  return InspectedPayload{InspectedKind::folder, {record::to_json(summary), {}}};
}

Result<InspectedPayload> inspect_fingerprint(const EncryptedEntry& copy, const EntryCipher& cipher) {
  EncryptedFingerprintRecord record{copy, copy.id, {}, copy.teamId};
  auto fingerprint = decrypt_fingerprint(record, cipher);
  if (fingerprint) return InspectedPayload{InspectedKind::fingerprint, {fingerprint->to_json(), {}}};
  log.error("[ParkedInspect] inspect_fingerprint: Could not read parked fingerprint: {}",
            fingerprint.error().text);
  return std::unexpected(VaultError{VaultError::Kind::Crypto, std::move(fingerprint.error().text)});
}

}  // namespace

void add_parked_copies(ParkedCopies& copies) {
  copies.add("host", inspect_host);
  copies.add("folder", inspect_folder);
  copies.add("fingerprint", inspect_fingerprint);
}

}  // namespace vostel::vault
