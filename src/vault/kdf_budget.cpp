#include "vault/kdf_budget.h"

#include <algorithm>

#include "base/secret.h"
#include "wire/keys/key_file.h"

namespace vostel::vault {

KdfBudget::Load KdfBudget::begin_load(Clock::time_point now) {
  if (now - window_start_ >= window) {
    window_start_ = now;
    spent_ = 0;
  }
  return {*this, std::min(per_load, per_window - std::min(spent_, per_window))};
}

bool KdfBudget::Load::admit(std::string_view key_text, std::optional<std::string_view> passphrase) {
  if (budget_.failed_.contains(budget_.digest(key_text, passphrase))) return false;
  uint64_t cost = wire::key_kdf_cost(key_text, passphrase.has_value());
  if (cost > left_) return false;
  left_ -= cost;
  budget_.spent_ += cost;
  return true;
}

void KdfBudget::record_failed_parse(std::string_view key_text, std::optional<std::string_view> passphrase) {
  if (failed_.size() >= most_failures) failed_.clear();
  failed_.insert(digest(key_text, passphrase));
}

crypto::Digest KdfBudget::digest(std::string_view key_text,
                                 std::optional<std::string_view> passphrase) const {
  auto of_key = crypto::hmac_sha256(salt_, {as_bytes(key_text)});
  if (!passphrase) return of_key;
  return crypto::hmac_sha256(salt_, {of_key, as_bytes(*passphrase)});
}

}  // namespace vostel::vault
