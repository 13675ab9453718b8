#include "platform/secret_store.h"

#include <libsecret/secret.h>

#include "base/log.h"
#include "platform/gobject.h"

namespace vostel::platform {
namespace {

constexpr Log log{"vostel_lib::keychain::store"};

const SecretSchema schema{
    "com.corvane.vostel", SECRET_SCHEMA_NONE, {{"name", SECRET_SCHEMA_ATTRIBUTE_STRING}, {nullptr, {}}}};

SecretStoreError take(GError* error) {
  // If the user dismissed or failed the unlock, or the bus or the service isn't running, the secrets still
  // exist.
  bool refused = error->domain == SECRET_ERROR && error->code != SECRET_ERROR_IS_LOCKED;
  SecretStoreError taken{refused ? SecretStoreError::Kind::refused : SecretStoreError::Kind::unavailable,
                         error->message};
  g_error_free(error);
  return taken;
}

SecretStoreError unavailable(std::string reason) {
  return {SecretStoreError::Kind::unavailable, std::move(reason)};
}
SecretStoreError locked() { return unavailable("The secret service is still locked."); }

// If the user dismisses the service's prompt, libsecret often reports neither an error nor that nothing was
// done. Don't rely on its result alone: a locked store would look empty, and the secrets of a new device
// would replace the old ones.
class ServiceStore final : public SecretStore {
 public:
  /// Whether a secret service is running on this desktop.
  static bool runs() {
    auto service = find_service(SECRET_SERVICE_OPEN_SESSION);
    if (!service) log.info("[Keychain] No secret service: {}", service.error().reason);
    return service.has_value();
  }

  /// Whether there is a collection for new secrets.
  static Result<bool> has_collection() { return TRY(find_collection()) != nullptr; }

  /// Asks the user to create that collection. Returns false if the user declines.
  static Result<bool> create_collection() {
    auto service = TRY(find_service());
    GError* error = nullptr;
    GObjectRef<SecretCollection> created(secret_collection_create_sync(
        service.get(), "Login", SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_CREATE_NONE, nullptr, &error));
    // A dismissed prompt can't be distinguished from other failures.
    if (error) log.info("[Keychain] No keyring was created: {}", take(error).reason);
    return has_collection();
  }

  Result<std::optional<SecureString>> read(const std::string& name) override {
    GList* found = TRY(search(name));
    // Some services don't list the contents of a locked collection, and one may have been unlocked only now.
    if (!found) {
      TRY(unlock_collection());
      found = TRY(search(name));
    }
    if (!found) return std::nullopt;

    SecretValue* value = secret_item_get_secret(SECRET_ITEM(found->data));
    g_list_free_full(found, g_object_unref);
    if (!value) return std::unexpected(locked());
    gsize size = 0;
    const char* text = secret_value_get(value, &size);
    auto copy = SecureString::copy_of({text, size});
    secret_value_unref(value);
    return copy;
  }

  Result<void> write(const std::string& name, const SecureString& text) override {
    GError* error = nullptr;
    SecretValue* value = secret_value_new(text.view().data(), static_cast<gssize>(text.size()), "text/plain");
    GHashTable* attributes = secret_attributes_build(&schema, "name", name.c_str(), nullptr);
    secret_service_store_sync(nullptr, &schema, attributes, SECRET_COLLECTION_DEFAULT, "vostel", value,
                              nullptr, &error);
    g_hash_table_unref(attributes);
    secret_value_unref(value);
    if (error) return std::unexpected(take(error));

    auto kept = read(name);
    if (!kept) return std::unexpected(std::move(kept.error()));
    if (*kept != text) return std::unexpected(unavailable("The secret service did not save the secret."));
    return {};
  }

  Result<void> remove(const std::string& name) override {
    GError* error = nullptr;
    secret_password_clear_sync(&schema, nullptr, &error, "name", name.c_str(), nullptr);
    if (error) return std::unexpected(take(error));
    return {};
  }

 private:
  /// Returns a list with the secret's item, or an empty one. If the item is still locked, it has no value.
  static Result<GList*> search(const std::string& name) {
    GError* error = nullptr;
    GHashTable* attributes = secret_attributes_build(&schema, "name", name.c_str(), nullptr);
    constexpr auto how = static_cast<SecretSearchFlags>(SECRET_SEARCH_UNLOCK | SECRET_SEARCH_LOAD_SECRETS);
    GList* found = secret_service_search_sync(nullptr, &schema, attributes, how, nullptr, &error);
    g_hash_table_unref(attributes);
    if (error) return std::unexpected(take(error));
    return found;
  }

  static Result<GObjectRef<SecretService>> find_service(SecretServiceFlags ready = SECRET_SERVICE_NONE) {
    GError* error = nullptr;
    GObjectRef<SecretService> service(secret_service_get_sync(ready, nullptr, &error));
    if (!service) return std::unexpected(take(error));
    return service;
  }

  /// Returns the collection for new secrets, or null if there is none.
  static Result<GObjectRef<SecretCollection>> find_collection() {
    auto service = TRY(find_service());
    GError* error = nullptr;
    GObjectRef<SecretCollection> collection(secret_collection_for_alias_sync(
        service.get(), SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, nullptr, &error));
    if (error) return std::unexpected(take(error));
    return collection;
  }

  static Result<void> unlock_collection() {
    auto collection = TRY(find_collection());
    if (!collection || !secret_collection_get_locked(collection.get())) return {};
    GError* error = nullptr;
    GList only{collection.get(), nullptr, nullptr};
    bool open = secret_service_unlock_sync(nullptr, &only, nullptr, nullptr, &error) > 0;
    if (error) return std::unexpected(take(error));
    if (!open) return std::unexpected(locked());
    return {};
  }
};

SecretStoreError from_file(const fs::path& file, const FileError& error) {
  return {SecretStoreError::Kind::refused, file.native() + ": " + error.reason};
}

class FileStore final : public SecretStore {
 public:
  explicit FileStore(fs::path folder) : folder_(std::move(folder)) {}

  Result<std::optional<SecureString>> read(const std::string& name) override {
    auto content = read_file(folder_ / name);
    if (!content && content.error().kind == FileError::Kind::absent) return std::nullopt;
    if (!content) return std::unexpected(from_file(folder_ / name, content.error()));
    return SecureString::copy_of(as_text(SecretBytes(std::move(*content))));
  }

  Result<void> write(const std::string& name, const SecureString& text) override {
    auto written = make_private_folder(folder_);
    if (written) written = write_file(folder_ / name, as_bytes(text));
    if (!written) return std::unexpected(from_file(folder_ / name, written.error()));
    return {};
  }

  Result<void> remove(const std::string& name) override {
    std::error_code error;
    fs::remove(folder_ / name, error);
    if (error) return std::unexpected(SecretStoreError{SecretStoreError::Kind::refused, error.message()});
    return {};
  }

 private:
  fs::path folder_;
};

/// Uses the secret service or files, depending on where this device stores its secrets.
class DesktopStore final : public SecretStore {
 public:
  explicit DesktopStore(fs::path folder) : folder_(std::move(folder)), files_(folder_) {}

  Result<std::optional<SecureString>> read(const std::string& name) override {
    auto found = store().read(name);
    if (found || &store() == &files_ || kept_in_service()) return found;
    log.info("[Keychain] The keyring stays locked and has nothing of this device; secrets are kept in files");
    uses_service_ = false;
    return files_.read(name);
  }
  Result<void> remove(const std::string& name) override { return store().remove(name); }

  Result<void> write(const std::string& name, const SecureString& text) override {
    if (&store() == &files_) return files_.write(name, text);
    if (!TRY(ServiceStore::has_collection())) {
      if (!TRY(ServiceStore::create_collection())) {
        if (kept_in_service()) return std::unexpected(unavailable("The user declined to create a keyring."));
        log.info("[Keychain] The user declined to create a keyring; secrets are kept in files");
        uses_service_ = false;
        return files_.write(name, text);
      }
      // Instead of creating a collection, some services unlock an old one. Its contents must not be replaced.
      if (TRY(service_.read(name)))
        return std::unexpected(unavailable("The secret service was just opened."));
    }
    TRY(service_.write(name, text));
    if (kept_in_service()) return {};
    auto noted = make_private_folder(folder_);
    if (noted) noted = write_file(in_service_, {});
    if (!noted) return std::unexpected(from_file(in_service_, noted.error()));
    return {};
  }

 private:
  bool kept_in_service() const {
    std::error_code ignored;
    return fs::exists(in_service_, ignored);
  }

  SecretStore& store() {
    std::error_code ignored;
    if (!uses_service_) {
      // The folder is also empty if the first start was killed before it noted that it uses the service.
      bool is_new = !fs::exists(folder_, ignored) || fs::is_empty(folder_, ignored);
      uses_service_ = kept_in_service() || (is_new && ServiceStore::runs());
    }
    if (*uses_service_) return service_;
    return files_;
  }

  const fs::path folder_;
  /// If this file exists, this device's secrets are in the secret service. Otherwise, a start without the
  /// service would look like a new device.
  const fs::path in_service_ = folder_ / "in-secret-service";
  std::optional<bool> uses_service_;  ///< unknown until the first use
  ServiceStore service_;
  FileStore files_;
};

}  // namespace

SecretStoreError::operator Error() const {
  return {kind == Kind::unavailable ? "Your desktop's keyring is locked, not running or has denied access."
                                    : reason,
          reason};
}

std::unique_ptr<SecretStore> open_secret_store(fs::path folder) {
  remove_unfinished_files(folder);
  return std::make_unique<DesktopStore>(std::move(folder));
}

std::unique_ptr<SecretStore> open_secret_files(fs::path folder) {
  remove_unfinished_files(folder);
  return std::make_unique<FileStore>(std::move(folder));
}

MemorySecretStore::Result<std::optional<SecureString>> MemorySecretStore::read(const std::string& name) {
  if (response.valid()) response.wait();
  if (failure) return std::unexpected(*failure);
  auto found = texts_.find(name);
  if (found == texts_.end()) return std::nullopt;
  return found->second.clone();
}

MemorySecretStore::Result<void> MemorySecretStore::write(const std::string& name, const SecureString& text) {
  if (response.valid()) response.wait();
  if (failure) return std::unexpected(*failure);
  texts_.insert_or_assign(name, text.clone());
  return {};
}

MemorySecretStore::Result<void> MemorySecretStore::remove(const std::string& name) {
  if (response.valid()) response.wait();
  if (failure) return std::unexpected(*failure);
  texts_.erase(name);
  return {};
}

}  // namespace vostel::platform
