/*
 * Computes a keyed hash of a host's endpoint, so that equal inputs can be matched without storing
 * the name.
 */
#include "crypto/host_lookup.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

namespace vostel::crypto {

std::string host_lookup_hash(const Key32& key, std::string_view hostname, uint16_t port,
                             std::optional<std::string_view> team_id) {
  auto purpose =
      team_id ? fmt::format("{}|team:{}", label::host_lookup, *team_id) : std::string(label::host_lookup);
  // For example "team:t1:example.com:22" or "personal:example.com:22", so personal and team
  // entries hash differently.
  auto endpoint = team_id ? fmt::format("team:{}:{}:{}", *team_id, hostname, port)
                          : fmt::format("personal:{}:{}", hostname, port);
  return to_hex(hmac_sha256(derive_key(key, purpose), {as_bytes(endpoint)}));
}

}  // namespace vostel::crypto
