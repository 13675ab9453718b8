#include "platform/secret_store.h"

#include <libsecret/secret.h>

#include "base/log.h"

namespace vostel::platform {
namespace {

constexpr Log log{"vostel_lib::keychain::store"};

const SecretSchema schema{
    "com.corvane.vostel", SECRET_SCHEMA_NONE, {{"name", SECRET_SCHEMA_ATTRIBUTE_STRING}, {nullptr, {}}}};

SecretStoreError take(GError* error) {
  // A dismissed or failed unlock, a missing bus and a service that went away all leave the texts where they
  // are.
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

// Where a person dismisses the service's question, libsecret reports neither an error nor that nothing was
// done. Taken at its word, a locked store would look empty, and a new device's secrets would replace the old
// ones.
class ServiceStore final : public SecretStore {
 public:
  /// Whether a secret service answers on this desktop.
  static bool runs() {
    GError* error = nullptr;
    SecretService* service = secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, nullptr, &error);
    if (!service) {
      log.info("[Keychain] No secret service: {}", take(error).reason);
      return false;
    }
    g_object_unref(service);
    return true;
  }

  Result<std::optional<SecureString>> read(const std::string& name) override {
    GList* found = TRY(search(name));
    // Some services don't say what is in a collection before it is open.
    if (!found && TRY(unlock_collection())) found = TRY(search(name));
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
  /// The text's item in a list of one, or none; its secret is missing when it stayed locked.
  static Result<GList*> search(const std::string& name) {
    GError* error = nullptr;
    GHashTable* attributes = secret_attributes_build(&schema, "name", name.c_str(), nullptr);
    constexpr auto how = static_cast<SecretSearchFlags>(SECRET_SEARCH_UNLOCK | SECRET_SEARCH_LOAD_SECRETS);
    GList* found = secret_service_search_sync(nullptr, &schema, attributes, how, nullptr, &error);
    g_hash_table_unref(attributes);
    if (error) return std::unexpected(take(error));
    return found;
  }

  /// Whether the collection that new texts go to had to be unlocked; an error when it stayed locked.
  static Result<bool> unlock_collection() {
    GError* error = nullptr;
    SecretService* service = secret_service_get_sync(SECRET_SERVICE_NONE, nullptr, &error);
    if (!service) return std::unexpected(take(error));
    SecretCollection* collection = secret_collection_for_alias_sync(service, SECRET_COLLECTION_DEFAULT,
                                                                    SECRET_COLLECTION_NONE, nullptr, &error);
    g_object_unref(service);
    if (error) return std::unexpected(take(error));
    if (!collection) return false;  // the service makes one for the first text
    bool was_locked = secret_collection_get_locked(collection);
    GList only{collection, nullptr, nullptr};
    bool open = !was_locked || secret_service_unlock_sync(nullptr, &only, nullptr, nullptr, &error) > 0;
    g_object_unref(collection);
    if (error) return std::unexpected(take(error));
    if (!open) return std::unexpected(locked());
    return was_locked;
  }
};

SecretStoreError from_file(const FileError& error) {
  return {error.kind == FileError::Kind::forbidden ? SecretStoreError::Kind::refused
                                                   : SecretStoreError::Kind::unavailable,
          error.reason};
}

class FileStore final : public SecretStore {
 public:
  explicit FileStore(fs::path folder) : folder_(std::move(folder)) {}

  Result<std::optional<SecureString>> read(const std::string& name) override {
    auto content = read_file(folder_ / name);
    if (!content && content.error().kind == FileError::Kind::absent) return std::nullopt;
    if (!content) return std::unexpected(from_file(content.error()));
    return SecureString::copy_of(as_text(SecretBytes(std::move(*content))));
  }

  Result<void> write(const std::string& name, const SecureString& text) override {
    auto written = make_private_folder(folder_);
    if (written) written = write_file(folder_ / name, as_bytes(text));
    if (!written) return std::unexpected(from_file(written.error()));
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

}  // namespace

std::unique_ptr<SecretStore> open_secret_store(const fs::path& folder) {
  // This file says that the secrets of this device lie in the secret service. Without it a day on which the
  // service doesn't start would look like a new device, and the vaults of the old one could never be opened
  // again.
  const fs::path in_service = folder / "in-secret-service";
  std::error_code ignored;
  bool chosen =
      fs::exists(in_service, ignored) || (!fs::exists(folder, ignored) && ServiceStore::runs() &&
                                          make_private_folder(folder) && write_file(in_service, {}));
  if (chosen) return std::make_unique<ServiceStore>();
  return open_secret_files(folder);
}

std::unique_ptr<SecretStore> open_secret_files(const fs::path& folder) {
  remove_unfinished_files(folder);
  return std::make_unique<FileStore>(folder);
}

MemorySecretStore::Result<std::optional<SecureString>> MemorySecretStore::read(const std::string& name) {
  if (failure) return std::unexpected(*failure);
  auto found = texts_.find(name);
  if (found == texts_.end()) return std::nullopt;
  return found->second.clone();
}

MemorySecretStore::Result<void> MemorySecretStore::write(const std::string& name, const SecureString& text) {
  if (failure) return std::unexpected(*failure);
  texts_.insert_or_assign(name, text.clone());
  return {};
}

MemorySecretStore::Result<void> MemorySecretStore::remove(const std::string& name) {
  if (failure) return std::unexpected(*failure);
  texts_.erase(name);
  return {};
}

}  // namespace vostel::platform
