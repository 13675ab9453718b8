// Private key texts, public key lines, certificates and signatures, as an attacker may send them.
#include "base/encoding.h"
#include "wire/keys/armor.h"
#include "wire/keys/certificate.h"
#include "wire/keys/key_file.h"
#include "wire/keys/openssh_format.h"

using namespace vostel;
using namespace vostel::wire;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  ByteView input(data + 1, size - 1);
  std::string_view text = as_text(input);
  switch (data[0] % 6) {
    case 0:
      (void)detect_format(text);
      (void)public_key_of_openssh(text);
      // A valid key may take seconds to derive, which would only slow the fuzzer down.
      if (key_kdf_cost(text, true) <= 16) (void)parse_private_key(text, "secret");
      break;
    case 1:  // the same, past the base64
      if (auto file = OpenSshContainer::read(input); file && file->rounds <= 1) (void)file->open("secret");
      break;
    case 2:
      if (auto key = PublicKey::from_blob(input)) (void)key->fingerprint();
      (void)PublicKey::from_line(text);
      break;
    case 3:
      if (auto certificate = Certificate::from_blob(input)) (void)certificate->signed_by_authority();
      (void)Certificate::from_line(text);
      break;
    case 4:  // an unencrypted private section, with a public key that may or may not match
      (void)parse_private_key(write_armor("RSA PRIVATE KEY", input));
      (void)parse_private_key(write_armor("EC PRIVATE KEY", input));
      break;
    case 5: {
      static const PublicKey keys[] = {PrivateKey::generate_ed25519().public_key(),
                                       PrivateKey::generate_rsa(1024).public_key()};
      for (const PublicKey& key : keys)
        for (auto algorithm : key.signature_algorithms())
          (void)key.verify(algorithm, as_bytes("data"), input);
      break;
    }
  }
  return 0;
}
