#pragma once

#include <array>
#include <chrono>
#include <optional>
#include <set>
#include <string_view>

#include "base/random.h"
#include "crypto/hash.h"

namespace vostel::vault {

/// Limits how much key derivation other people's keys can cause on this device. While the budget lasts, keys
/// of teams are read ahead of use; the others are read on first use. Costs are those of wire::key_kdf_cost.
class KdfBudget {
 public:
  using Clock = std::chrono::steady_clock;

  static constexpr uint64_t per_window = 4096, per_load = 2048;  ///< about 15 and 8 seconds of work
  static constexpr std::chrono::seconds window{600};

  /// The budget of one bulk load. Only the keys that it admits are charged.
  class Load {
   public:
    /// Whether this team key may be read ahead of use. A key that has failed before with the same passphrase
    /// may not.
    bool admit(std::string_view key_text, std::optional<std::string_view> passphrase);

   private:
    friend KdfBudget;
    Load(KdfBudget& budget, uint64_t left) : budget_(budget), left_(left) {}
    KdfBudget& budget_;
    uint64_t left_;
  };
  Load begin_load(Clock::time_point now = Clock::now());

  /// Remembers a team key that could not be read.
  void record_failed_parse(std::string_view key_text, std::optional<std::string_view> passphrase);

 private:
  static constexpr size_t most_failures = 4096;
  crypto::Digest digest(std::string_view key_text, std::optional<std::string_view> passphrase) const;

  const std::array<uint8_t, 32> salt_ = random_array<32>();  ///< so that the digests reveal no keys
  std::set<crypto::Digest> failed_;
  uint64_t spent_ = 0;
  Clock::time_point window_start_ = Clock::now();
};

}  // namespace vostel::vault
