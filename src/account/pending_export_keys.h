#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/result.h"
#include "base/secret.h"
#include "crypto/key32.h"

namespace vostel::account {

/// Keeps secrets of a sign-in flow until its next step: the export key from the password, and a data key that
/// was recovered with the recovery words. The front end chooses the flow's id.
///
/// Used on the back end's thread. No function suspends, so no lock is needed.
class PendingExportKeyStore {
 public:
  /// A flow's export key as the front end sent it, removed from the store while it is in use. Unless it is
  /// put back, it is wiped at the end, and the flow must begin again.
  class Lease {
   public:
    const SecureString& text() const { return text_; }
    /// Keeps the key for the flow's next step.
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
