#pragma once

#include "crypto/password.h"
#include "record/record.h"

/// The file of a backup: a document, sealed so that the backup's password opens it on any computer. The
/// document's contents don't matter here.
namespace vostel::vault::backup {

/// Larger files aren't read, and none are written.
inline constexpr size_t max_file_size = 64 << 20;

/// The error for a backup whose file or contents make no sense.
inline const Error damaged_backup{"This backup is damaged"};

/// How a key is derived from the backup's password.
struct KdfHeader {
  std::string name;
  uint32_t memoryKiB, iterations, parallelism;
  std::string salt;
  bool operator==(const KdfHeader&) const = default;
};
BOOST_DESCRIBE_STRUCT(KdfHeader, (), (name, memoryKiB, iterations, parallelism, salt))

struct SealedKey {
  std::string nonce, data;
  bool operator==(const SealedKey&) const = default;
};
BOOST_DESCRIBE_STRUCT(SealedKey, (), (nonce, data))

/// The recipient of automatic backups: the owner of a key that the backup's password opens. So writing a
/// backup doesn't require the password.
struct Recipient {
  std::string publicKey;
  KdfHeader kdf;
  SealedKey sealedKey;
  bool operator==(const Recipient&) const = default;
};
BOOST_DESCRIBE_STRUCT(Recipient, (), (publicKey, kdf, sealedKey))

/// Whether a file is a backup and complete, as far as that can be told without the password.
bool is_backup_file(ByteView file);

/// Rejects a new password that is too short, before any expensive work.
Result<void> check_new_backup_password(std::string_view password);

// These three take a second or more, and need the memory that the cost says.

Result<std::string> seal_backup_file(ByteView document, std::string_view password,
                                     crypto::Argon2Cost cost = crypto::new_password_cost);
/// Creates the recipient for a new password. Only this device and the recipient know the authentication key,
/// so no one else can create a backup that opens with the recipient's key.
Result<Recipient> create_backup_recipient(std::string_view password, const crypto::Key32& authentication_key,
                                          crypto::Argon2Cost cost = crypto::new_password_cost);
Result<SecretBytes> open_backup_file(ByteView file, std::string_view password);

/// Needs no key derivation, so it is quick.
Result<std::string> seal_backup_for_recipient(ByteView document, const Recipient& recipient,
                                              const crypto::Key32& authentication_key);

}  // namespace vostel::vault::backup
