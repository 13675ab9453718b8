#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/file.h"
#include "base/result.h"
#include "base/secret.h"

namespace vostel::platform {

/// Why a call to the store failed. That a text doesn't exist isn't an error.
struct SecretStoreError {
  enum class Kind {
    unavailable,  ///< the secret service is locked or not reachable now: what lies in it may still be there
    refused,      ///< reached, but it won't do this
  };
  Kind kind;
  std::string reason;
  operator Error() const;
};

/// Named secret texts that the operating system stores for this user. All calls may wait until the user
/// unlocks the store: make them on the blocking pool.
class SecretStore {
 public:
  template <class T>
  using Result = std::expected<T, SecretStoreError>;

  virtual ~SecretStore() = default;
  virtual Result<std::optional<SecureString>> read(const std::string& name) = 0;
  virtual Result<void> write(const std::string& name, const SecureString& text) = 0;
  virtual Result<void> remove(const std::string& name) = 0;  ///< succeeds if the text doesn't exist
};

/// The desktop's secret service, or, where none runs or the user declines to create a first keyring, files in
/// `folder` that only the owner can read. Decides at its first use, which may wait for the service. What has
/// kept a text once is used from then on: when the service that held the secrets is away, reads fail rather
/// than find nothing.
std::unique_ptr<SecretStore> open_secret_store(fs::path folder);

/// Files in `folder`, whatever else the desktop has.
std::unique_ptr<SecretStore> open_secret_files(fs::path folder);

/// Keeps texts in memory, and can simulate failures.
class MemorySecretStore final : public SecretStore {
 public:
  Result<std::optional<SecureString>> read(const std::string& name) override;
  Result<void> write(const std::string& name, const SecureString& text) override;
  Result<void> remove(const std::string& name) override;

  std::optional<SecretStoreError> failure;  ///< if set, every call fails with it

 private:
  std::map<std::string, SecureString> texts_;
};

}  // namespace vostel::platform
