/*
 * Seals a team's payload under the team's key, opens it, and parses the opened bytes strictly into
 * a TeamPayload. Sealing and opening build their label from the same format and the team id, so
 * both must be given the same id.
 */
#include "people/teams/team_payload.h"

#include <fmt/format.h>

#include "base/text.h"
#include "crypto/labels.h"

namespace vostel::people {

crypto::Sealed seal_team_payload(ByteView payload, const crypto::Key32& team_key, std::string_view team_id) {
  return crypto::seal(payload, team_key, fmt::format(crypto::label::team_payload, team_id));
}

Result<SecretBytes, crypto::CryptoError> open_team_payload(const crypto::Sealed& payload,
                                                           const crypto::Key32& team_key,
                                                           std::string_view team_id) {
  return crypto::open(payload, team_key, fmt::format(crypto::label::team_payload, team_id));
}

Result<TeamPayload> read_team_payload(ByteView payload) {
  if (!is_utf8(payload)) return fail("Decrypted data is not valid UTF-8");
  auto value = record::parse_strict(as_text(payload));
  // A syntax error is passed on as if the conversion had failed, so both kinds of failure give the
  // same message with their own detail.
  auto team = value ? record::from_json<TeamPayload>(*value) : std::unexpected(std::move(value.error()));
  if (!team) return fail("Invalid team payload format", team.error().text);
  return team;
}

}  // namespace vostel::people
