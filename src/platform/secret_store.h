#pragma once

#include <future>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/file.h"
#include "base/result.h"
#include "base/secret.h"

namespace vostel::platform {

/// Why a call to the store failed. A missing secret isn't an error.
struct SecretStoreError {
  enum class Kind {
    unavailable,  ///< the secret service is locked or not running, but may still have the secrets
    refused,      ///< the call reached the store and was rejected
    damaged,      ///< the stored text was changed or truncated
  };
  Kind kind;
  std::string reason;
  operator Error() const;
};

/// Named secrets that the operating system stores for this user. All calls may wait until the user unlocks
/// the store: make them on the blocking pool.
class SecretStore {
 public:
  template <class T>
  using Result = std::expected<T, SecretStoreError>;

  virtual ~SecretStore() = default;
  virtual Result<std::optional<SecureString>> read(const std::string& name) = 0;
  virtual Result<void> write(const std::string& name, const SecureString& text) = 0;
  virtual Result<void> remove(const std::string& name) = 0;  ///< succeeds if the secret doesn't exist
};

/// Returns the desktop's secret service. If none is running, or the user declines to create a first keyring,
/// returns files in `folder` that only the owner can read. The first use decides, and may wait for the
/// service. A store that has saved a secret is always used from then on: if it is the service and that isn't
/// running, reads fail instead of finding nothing.
std::unique_ptr<SecretStore> open_secret_store(fs::path folder);

/// Always uses files in `folder`, even if a secret service is running.
std::unique_ptr<SecretStore> open_secret_files(fs::path folder);

/// Stores secrets in memory. Can simulate failures, and a store that takes long to respond.
class MemorySecretStore final : public SecretStore {
 public:
  Result<std::optional<SecureString>> read(const std::string& name) override;
  Result<void> write(const std::string& name, const SecureString& text) override;
  Result<void> remove(const std::string& name) override;

  std::optional<SecretStoreError> failure;  ///< if set, every call fails with it
  std::shared_future<void> response;        ///< if set, every call waits for it

 private:
  std::map<std::string, SecureString> texts_;
};

}  // namespace vostel::platform
