// Responses of a log and a server about a person, and certificates of epochs, with any content that an
// attacker may send.
#include "people/transparency/audit.h"
#include "people/transparency/epoch_certificate.h"
#include "people/transparency/log_tree.h"
#include "people/transparency/lookup.h"
#include "people/transparency/safety.h"

using namespace vostel;
using namespace vostel::people;

// The first byte picks the target by its remainder modulo 4, so 2 and 6 both go to the audit, and
// the bytes after it become the text. Results are dropped on purpose: a refusal is as good as an
// acceptance here, and what counts is that the call returns.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  std::string_view text = as_text({data + 1, size - 1});
  // A fixed time keeps checks against context.now the same whenever a saved input is run again.
  const LogContext context{.now = 1'790'000'000};
  switch (data[0] % 4) {
    case 0:
      (void)verify_epoch_certificate_chain({.id = 1, .issuance_time = context.now}, text, "log.example.org",
                                           context.now, context.trust);
      break;
    case 1:
      if (auto value = record::parse(text))
        if (auto person = record::from_json<ServedPerson>(*value))
          (void)verify_lookup_proof(*person, {}, {}, context);
      break;
    case 2:
      if (auto value = record::parse(text))
        if (auto answer = record::from_json<SelfAnswer>(*value))
          (void)kt_audit_verdict(*answer, "anna", {}, {}, context);
      break;
    // One text feeds four parsers. substr cuts at 64 characters but accepts a shorter text, so
    // short bitmaps reach verify_co_path too.
    case 3:
      (void)parse_safety_mark("anna", text);
      (void)crypto::parse_signed_key_list({std::string(text), ""}, "anna");
      (void)issuance_time({.issuanceTime = std::string(text)});
      (void)verify_co_path({}, {}, {}, {std::string(text.substr(0, 64)), {std::string(text), "aa"}});
      break;
  }
  return 0;
}
