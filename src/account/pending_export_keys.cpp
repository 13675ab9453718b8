/*
 * Holds the secrets of sign-in flows in two maps by flow id, one for export keys and one for
 * recovered data keys. Taking a secret extracts it, so a second take for the flow fails unless a
 * secret was put in again. A second put replaces the first.
 */
#include "account/pending_export_keys.h"

namespace vostel::account {
namespace {

std::unexpected<Error> nothing_recovered(const std::string& flow_id) {
  return fail("No recovered vault key for flow " + flow_id);
}

}  // namespace

void PendingExportKeyStore::put(std::string flow_id, SecureString export_key) {
  export_keys_.insert_or_assign(std::move(flow_id), std::move(export_key));
}

Result<PendingExportKeyStore::Lease> PendingExportKeyStore::take(const std::string& flow_id) {
  auto found = export_keys_.extract(flow_id);
  if (!found) return fail("Pending exportKey not found for flow " + flow_id);
  return Lease(*this, flow_id, std::move(found.mapped()));
}

void PendingExportKeyStore::put_recovered(std::string flow_id, crypto::Key32 data_key) {
  recovered_.insert_or_assign(std::move(flow_id), std::move(data_key));
}

// The pointer leads into the map: it is valid only until the flow's entry is taken or cleared, and
// put_recovered changes the key behind it.
Result<const crypto::Key32*> PendingExportKeyStore::recovered(const std::string& flow_id) const {
  auto found = recovered_.find(flow_id);
  if (found == recovered_.end()) return nothing_recovered(flow_id);
  return &found->second;
}

Result<crypto::Key32> PendingExportKeyStore::take_recovered(const std::string& flow_id) {
  auto found = recovered_.extract(flow_id);
  if (!found) return nothing_recovered(flow_id);
  return std::move(found.mapped());
}

void PendingExportKeyStore::clear(const std::string& flow_id) {
  export_keys_.erase(flow_id);
  recovered_.erase(flow_id);
}

// Without a flow id both maps are emptied, as no key equals an empty optional.
void PendingExportKeyStore::clear_all_except(const std::optional<std::string>& flow_id) {
  auto is_other = [&](auto& item) { return item.first != flow_id; };
  std::erase_if(export_keys_, is_other);
  std::erase_if(recovered_, is_other);
}

}  // namespace vostel::account
