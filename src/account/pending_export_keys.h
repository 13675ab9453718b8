#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/result.h"
#include "base/secret.h"
#include "crypto/key32.h"

namespace vostel::account {

/// Where secrets of a sign-in flow wait until its next step: the export key that the password gave, and a
/// data key that came back with the recovery words. A flow is a text that the front end chose.
///
/// Used on the back end's thread. Its steps have no waits in them, so there is nothing to lock.
class PendingExportKeyStore {
 public:
  /// A flow's export key as the front end sent it, out of the store while somebody works with it. Dropped, it
  /// is wiped, and the flow must begin again.
  class Lease {
   public:
    const SecureString& text() const { return text_; }
    /// For the flow's next step.
    void put_back() && { store_->put(std::move(flow_id_), std::move(text_)); }

   private:
    friend PendingExportKeyStore;
    Lease(PendingExportKeyStore& store, std::string flow_id, SecureString text)
        : store_(&store), flow_id_(std::move(flow_id)), text_(std::move(text)) {}
    PendingExportKeyStore* store_;
    std::string flow_id_;
    SecureString text_;
  };

  void put(std::string flow_id, SecureString export_key);
  Result<Lease> take(const std::string& flow_id);

  void put_recovered(std::string flow_id, crypto::Key32 data_key);
  Result<const crypto::Key32*> recovered(const std::string& flow_id) const;
  Result<crypto::Key32> take_recovered(const std::string& flow_id);

  bool empty() const { return export_keys_.empty() && recovered_.empty(); }
  void clear(const std::string& flow_id);
  void clear_all_except(const std::optional<std::string>& flow_id);

 private:
  std::map<std::string, SecureString> export_keys_;
  std::map<std::string, crypto::Key32> recovered_;
};

}  // namespace vostel::account
