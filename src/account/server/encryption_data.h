#pragma once

#include "account/key_manager.h"
#include "crypto/data_key.h"
#include "record/record.h"

/// An account's data key as the server stores it: sealed under a key that is derived from the password. The
/// export key takes the place of the password here; the back end never gets the password.
namespace vostel::account {

struct Argon2Params {
  uint32_t memoryKb = 0, iterations = 0, parallelism = 0;
};
BOOST_DESCRIBE_STRUCT(Argon2Params, (), (memoryKb, iterations, parallelism))

/// As the server sends it; the texts are standard base64.
struct UserEncryptionData {
  std::string encryptedDek, dekNonce, argon2Salt;
  Argon2Params argon2Params;
  int32_t dekVersion;
  std::optional<std::string> encryptedSigningKey, signingKeyNonce;
};
BOOST_DESCRIBE_STRUCT(UserEncryptionData, (),
                      (encryptedDek, dekNonce, argon2Salt, argon2Params, dekVersion, encryptedSigningKey,
                       signingKeyNonce))

/// As the server receives it, with all bytes as numbers. Salt and costs stay zero, as no password is
/// stretched.
struct WrappedDekRecord {
  Bytes encryptedDek;
  crypto::Nonce dekNonce;
  crypto::Salt argon2Salt{};
  Argon2Params argon2Params;
};
BOOST_DESCRIBE_STRUCT(WrappedDekRecord, (), (encryptedDek, dekNonce, argon2Salt, argon2Params))

Result<WrappedDekRecord> wrap_dek_with_export_key(const crypto::Key32& data_key, ByteView export_key,
                                                  std::string_view user_id, int32_t version);

Result<crypto::Key32> open_data_key(const UserEncryptionData& data, ByteView export_key,
                                    std::string_view user_id);

/// How pages prove that the user has just typed the password of the signed-in account.
struct CurrentSecretProof {
  SecureString exportKey;
};
BOOST_DESCRIBE_STRUCT(CurrentSecretProof, (), (exportKey))

/// The sealed data key that the account's server has now, so that a password changed on another device no
/// longer counts.
struct ServerDekWrap {
  std::string encryptedDek, dekNonce;
};
BOOST_DESCRIBE_STRUCT(ServerDekWrap, (), (encryptedDek, dekNonce))

/// Checks that this export key opens the server's sealed key, and that it is the session's data key.
Result<void> verify_current_secret(const Session& session, std::string_view export_key,
                                   const ServerDekWrap& server);

}  // namespace vostel::account
