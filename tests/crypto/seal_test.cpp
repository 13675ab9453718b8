/*
 * Tests the seals for entries, vaults, account keys, rows and documents, mostly by opening them
 * with one thing changed: the key, the bound text, the version or a byte. Fixed keys from filled()
 * stand for right and wrong ones. Many cases compare the exact error, because it tells a caller
 * which layer failed: the key, the encoding, the length or the contents. Two tests go further: one
 * takes away the memory that a password hash needs, and one pins the derived device keys to a
 * known hash.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "base/encoding.h"
#include "crypto/account_keys.h"
#include "crypto/data_key.h"
#include "crypto/device_keys.h"
#include "crypto/entry_seal.h"
#include "crypto/hash.h"
#include "crypto/recovery.h"
#include "crypto/row_seal.h"
#include "crypto/sealed_document.h"
#include "filled.h"

/// Without it, the address sanitizer ends the program when memory runs out.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }

namespace vostel::crypto {
namespace {

using testing::StartsWith;

constexpr std::string_view does_not_open = "Decryption failed: Authentication tag invalid or wrong key";

TEST(Seal, OpensOnlyWithTheSameKeyAndText) {
  auto sealed = seal(as_bytes("secret"), filled(1), "purpose");
  EXPECT_EQ(as_text(open(sealed, filled(1), "purpose").value()), "secret");
  // Each seal draws a new nonce, so equal input must not give an equal one.
  EXPECT_NE(sealed.nonce, seal(as_bytes("secret"), filled(1), "purpose").nonce);

  auto changed = sealed;
  changed.bytes[0] ^= 1;
  // Fifteen bytes are one less than the 16-byte tag, so there is nothing that could be checked. It
  // must give the same error as a wrong key, not read past the end.
  Sealed cut{Bytes(15), sealed.nonce};
  for (auto& opened : {open(sealed, filled(2), "purpose"), open(sealed, filled(1), "purposf"),
                       open(changed, filled(1), "purpose"), open(cut, filled(1), "purpose")})
    EXPECT_EQ(opened.error().description(), does_not_open);

  // An empty text is valid: the seal then holds just its tag.
  EXPECT_EQ(open(seal({}, filled(1), ""), filled(1), "").value().size(), 0);
}

TEST(Seal, RejectsKeysOfTheWrongLength) {
  // The seal opens here, as key and purpose are right. Only then does the length of what was
  // inside count.
  auto error = open_key(seal(Bytes(31), filled(1), ""), filled(1), "").error();
  EXPECT_EQ(error.description(), "Invalid key length: expected 32, got 31");
  EXPECT_EQ(error.user_text(), "Invalid key length: expected 32 bytes, got 31.");
}

TEST(EntrySeal, BindsAPersonalEntryKeyToItsEntry) {
  auto data_key = filled(1);
  auto entry = seal_entry(as_bytes("{}"), "aad", EntryOwner::personal(data_key, "e1")).value();
  EXPECT_EQ(as_text(open_entry(entry, "aad", EntryOwner::personal(data_key, "e1")).value().payload), "{}");
  // An entry has a key of its own, sealed for its owner. A wrong entry id or a team owner fails at
  // that key, before the payload is tried; a changed "aad" leaves the key intact and fails at the
  // payload.
  EXPECT_EQ(open_entry(entry, "aad", EntryOwner::personal(data_key, "e2")).error().at, EntryError::At::key);
  EXPECT_EQ(open_entry(entry, "aad", EntryOwner::team(data_key)).error().at, EntryError::At::key);
  EXPECT_EQ(open_entry(entry, "AAD", EntryOwner::personal(data_key, "e1")).error().at,
            EntryError::At::payload);
  EXPECT_EQ(seal_entry({}, "aad", EntryOwner::personal(data_key, "")).error().user_text(),
            "Invalid key: A personal entry key needs its entry id");
}

TEST(DataKey, IsBoundToAccountAndVersion) {
  auto export_key = Bytes(32, 9);
  auto wrapped = wrap_data_key(filled(1), export_key, "u1", 2).value();
  EXPECT_EQ(unwrap_data_key(wrapped, export_key, "u1", 2), filled(1));
  EXPECT_EQ(unwrap_data_key(wrapped, export_key, "u1", 3).error().description(), does_not_open);
  EXPECT_EQ(unwrap_data_key(wrapped, export_key, "u2", 2).error().description(), does_not_open);
  // The first row breaks both rules and gets the error about the account, so that check comes
  // first.
  for (auto [user, version, detail] : {std::tuple{"", 0, "A vault key is bound to a plain account id"},
                                       {"a:b", 1, "A vault key is bound to a plain account id"},
                                       {"a", 0, "A vault key is bound to a positive version"}})
    EXPECT_EQ(wrap_data_key(filled(1), export_key, user, version).error().detail, detail);
  EXPECT_EQ(unwrap_data_key(wrapped, {}, "u1", 2).error().detail, "exportKey must not be empty");
}

TEST(DataKey, ReadsExportKeys) {
  // Bytes of 0xfb give "-" and "_" in the URL alphabet but "+" and "/" in the standard one, and 32
  // bytes need one "=". So all four forms differ, and only the unpadded URL form may pass.
  Bytes key(32, 0xfb);
  EXPECT_EQ(to_hex(read_export_key(to_base64(key, Base64::url_unpadded)).value()), to_hex(key));
  for (auto form : {Base64::standard, Base64::standard_unpadded, Base64::url})
    EXPECT_THAT(read_export_key(to_base64(key, form)).error().text, StartsWith("Base64 decoding failed: "));
  EXPECT_EQ(read_export_key(to_base64(Bytes(31), Base64::url_unpadded)).error().text,
            "exportKey too short (got 31 bytes, expected >= 32)");
}

TEST(VaultLock, ReportsWhyItDoesntOpen) {
  // Argon2 needs 8 KiB for each lane, so 16 is the least for two. A low cost keeps the test quick.
  constexpr Argon2Cost cheap{.memory_kib = 16, .passes = 1, .lanes = 2};
  auto password = [](std::string_view text) { return std::optional(SecureString::copy_of(text)); };
  auto locked = lock_vault(filled(1), password("pässwört"), "u1", filled(2), cheap).value();
  auto open_to_device = lock_vault(filled(1), {}, "u1", filled(2)).value();

  // The device key differs from the one used for locking: with a password lock the password alone
  // decides. Without a password, the device key does.
  EXPECT_EQ(unlock_vault(locked, password("pässwört"), "u1", filled(3)).value(), filled(1));
  EXPECT_EQ(unlock_vault(open_to_device, {}, "u1", filled(2)).value(), filled(1));

  EXPECT_EQ(unlock_vault(locked, password("passwort"), "u1", filled(2)).error().text, "Wrong password");
  EXPECT_EQ(unlock_vault(locked, {}, "u1", filled(2)).error().text, "This vault is protected by a password");
  // A password for a vault that has none is refused, not ignored.
  EXPECT_EQ(unlock_vault(open_to_device, password("x"), "u1", filled(2)).error().text, "Wrong password");
  EXPECT_EQ(unlock_vault(open_to_device, {}, "u2", filled(2)).error().text,
            "This vault does not open on this device");
  // Seven characters are too few, even though the two umlauts bring them to nine bytes: the limit
  // counts characters.
  EXPECT_EQ(lock_vault(filled(1), password("pässwör"), "u1", filled(2), cheap).error().text,
            "A password needs at least 8 characters");
}

TEST(VaultLock, DoesntCallAPasswordWrongWhenMemoryRunsOut) {
  constexpr Argon2Cost cheap{.memory_kib = 16, .passes = 1, .lanes = 1};
  auto password = SecureString::copy_of("password");
  auto locked = lock_vault(filled(1), password.clone(), "u1", filled(2), cheap).value();
  // The lock carries its own cost, so raising it here makes unlocking ask for 256 MiB. With enough
  // memory the result would be another key, and so the answer "Wrong password".
  std::get<PasswordLock>(locked).cost.memory_kib = 256 << 10;
  rlimit before;
  getrlimit(RLIMIT_AS, &before);
  // Lowers only the soft limit. Without special rights a process can't raise its hard limit again,
  // so that one has to stay.
  rlimit none{0, before.rlim_max};
  setrlimit(RLIMIT_AS, &none);
  auto opened = unlock_vault(locked, password.clone(), "u1", filled(2));
  // Restore the limit before anything else: the expectation below allocates memory too.
  setrlimit(RLIMIT_AS, &before);
  EXPECT_THAT(opened.error().text, StartsWith("There is not enough free memory"));
}

TEST(Password, RejectsCostsOutsideTheStandard) {
  // Each cost breaks one limit: 7 KiB are below the least of 8, 15 KiB are short of 16 for two
  // lanes, then no passes and no lanes. The last has 2^24 lanes, one more than Argon2 permits,
  // with memory enough for them.
  for (Argon2Cost cost :
       {Argon2Cost{7, 1, 1}, {15, 1, 2}, {8, 0, 1}, {8, 1, 0}, {UINT32_MAX, 1, 0x1000000}}) {
    auto error = derive_from_password("password", {}, cost).error();
    EXPECT_EQ(error.kind, Kind::argon2);
    EXPECT_THAT(error.detail, StartsWith("Invalid Argon2 parameters: "));
  }
}

TEST(Recovery, SignsProofsOnlyForKnownPurposes) {
  // 32 bytes take 43 characters in unpadded base64. "=" makes it too long, and "+" is not in the
  // URL alphabet.
  auto challenge = std::string(43, 'a');
  // The first row has a bad account and a bad purpose, and the account is reported. A line break
  // in it would blur the message, whose parts are divided by line breaks.
  for (auto [user, purpose, challenge, text] :
       {std::tuple{"a\nb", "?", challenge, "Invalid account id"},
        {"u1", "complete-recovery ", challenge, "Unknown recovery proof purpose: complete-recovery "},
        {"u1", "complete-recovery", challenge + "=", "Invalid recovery proof challenge"},
        {"u1", "complete-recovery", std::string(43, '+'), "Invalid recovery proof challenge"}})
    EXPECT_EQ(sign_recovery_proof(filled(1), user, purpose, challenge).error().text, text);

  auto proof = sign_recovery_proof(filled(1), "u1", "complete-recovery", challenge).value();
  auto message = "vostel-recovery-proof-v1\nu1\ncomplete-recovery\n" + challenge;
  // The message is put together by hand, so the test also fixes its layout.
  EXPECT_TRUE(verify(proof, as_bytes(message), recovery_proof_key(filled(1), "u1").public_key()));
}

TEST(AccountKeys, OpenOnlyWithTheirDataKey) {
  auto signing = generate_signing_key(filled(1));
  SealedText stored{signing.encrypted_private_key, signing.private_key_nonce};
  EXPECT_EQ(to_base64(open_signing_key(stored, filled(1)).value().public_key()), signing.public_key);
  EXPECT_EQ(open_signing_key(stored, filled(2)).error().description(), does_not_open);
  // The data key is right here, but a signing key must not open as an exchange key.
  EXPECT_EQ(open_exchange_key(stored, filled(1)).error().description(), does_not_open);
  // A nonce has 12 bytes. With 11 the length is reported, before any opening is tried.
  EXPECT_EQ(open_signing_key({stored.ciphertext, to_base64(Bytes(11))}, filled(1)).error().detail,
            "Invalid nonce length");
}

TEST(AccountKeys, AgreeOnOneSecret) {
  ExchangeKey a(Key32::random()), b(Key32::random());
  EXPECT_EQ(a.agree(b.public_key()), b.agree(a.public_key()).value());
  EXPECT_EQ(a.agree({}).error().detail, "Peer public key is not contributory (small-order point)");
}

TEST(RowSeal, RejectsRowsWithAnyChangedField) {
  auto fields = [](std::optional<int64_t> expires, bool remembered) {
    return RowFields().add("u", expires, remembered);
  };
  auto mac = row_mac(filled(1), "row-v1", fields({}, true));
  EXPECT_TRUE(verify_row_mac(filled(1), "row-v1", fields({}, true), mac));
  // No expiry and an expiry of 0 are different values and must not share a MAC.
  EXPECT_EQ(verify_row_mac(filled(1), "row-v1", fields(0, true), mac).error().detail,
            "MAC verification failed for row-v1");
  EXPECT_FALSE(verify_row_mac(filled(1), "row-v1", fields({}, false), mac));
  EXPECT_FALSE(verify_row_mac(filled(1), "row-v2", fields({}, true), mac));
  EXPECT_FALSE(verify_row_mac(filled(1), "row-v1", fields({}, true), to_base64(Bytes(31))));
  // 32 bytes make 44 characters with one "=" at the end. Cutting it off is an error of encoding,
  // not a mismatch.
  EXPECT_THAT(verify_row_mac(filled(1), "row-v1", fields({}, true), mac.substr(0, 43)).error().detail,
              StartsWith("Invalid MAC encoding for row-v1: "));
}

TEST(RowSeal, RejectsColumnsThatAreNotText) {
  auto column = seal_column("näme", filled(1), "name:u1");
  EXPECT_EQ(open_column(column, filled(1), "name:u1").value().view(), "näme");
  EXPECT_EQ(open_column(column, filled(1), "name:u2").error().detail, does_not_open);
  // The column opens correctly, but the byte 0xff can't occur in UTF-8.
  EXPECT_THAT(open_column(seal_column("\xff", filled(1), ""), filled(1), "").error().detail,
              StartsWith("Invalid UTF-8 payload: "));
}

TEST(DeviceKeys, StayTheSameForTheSameSeed) {
  auto keys = derive_device_keys(filled(1));
  std::string all;
  // The hash depends on the order of this list, with the device id last. Moving a line changes the
  // result even if no key has changed.
  for (auto* key : {&keys.cache, &keys.device_state_mac, &keys.column_seal, &keys.offline_session_mac,
                    &keys.remembered_session_mac, &keys.local_accounts, &keys.local_vault, &keys.known_hosts,
                    &keys.agent_access, &keys.session_log_folder})
    all += to_hex(*key);
  // If this value changes, no device can open its database after the update.
  EXPECT_EQ(sha256_hex(as_bytes(all + keys.device_id)),
            "8d8a74cddcf7706d9f8d60c735aab9e59a485ee8ef1d74852dc31c0bd037245e");
}

TEST(DeviceKeys, DifferForEachServerAndAccount) {
  auto here = attest_device(filled(1), "https://a", "u1", "challenge").value();
  EXPECT_TRUE(verify(here.signature, as_bytes("vostel-device-attest/v1\nchallenge"), here.public_key));
  // The same seed and account give another key for another server.
  EXPECT_NE(here.public_key, attest_device(filled(1), "https://b", "u1", "challenge").value().public_key);
  EXPECT_EQ(attest_device(filled(1), "https://a", "u1", std::string(201, 'x')).error().text,
            "Not a device challenge");
  // "|" is not allowed in a server name, nor an over-long challenge above.
  EXPECT_EQ(attest_device(filled(1), "a|b", "u1", "x").error().text,
            "A device key needs a plain server and account");
}

TEST(SealedDocument, OpensOnlyWithTheSameKindVersionAndAccount) {
  SealedDocument document(known_hosts_document, filled(1), "user:u1");
  json::value contents{{"pins", {1, 2}}};
  auto file = document.seal(contents);
  EXPECT_EQ(document.open(file).value(), contents);

  auto open_as = [&](DocumentKind kind, std::string bound_to) {
    return SealedDocument(kind, filled(1), std::move(bound_to)).open(file).error().text;
  };
  EXPECT_EQ(open_as(known_hosts_document, "user:u2"), does_not_open);
  EXPECT_EQ(open_as(agent_access_document, "user:u1"), does_not_open);
  // With the label unchanged the seal opens, and the check of what is inside refuses: the file has
  // format 1, not 2. In the next case the member "pins" in the contents does not count as the
  // document's name.
  EXPECT_EQ(open_as({known_hosts_document.label, "known_hosts", 2}, "user:u1"), "format 1");
  EXPECT_EQ(open_as({known_hosts_document.label, "pins", 1}, "user:u1"), "no pins");
  // Eleven bytes can't hold the 12-byte nonce. Twelve hold just that, so opening is tried and
  // fails like a wrong key.
  EXPECT_EQ(document.open(ByteView(file).first(11)).error().text, "too short");
  EXPECT_EQ(document.open(ByteView(file).first(12)).error().text, does_not_open);
}

}  // namespace
}  // namespace vostel::crypto
