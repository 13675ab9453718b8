/*
 * Keeps a pin of the newest verified chain link for each account and team in the cache database,
 * and checks served chains against it. verify() only reads the pin; pin() moves it forward
 * afterwards. forget() deletes it, but needs a refusal that noted() has put into refused_. That
 * set lives in memory, so after a restart or close() the refusal has to occur again first.
 */
#include "people/teams/team_chains.h"

#include "base/log.h"
#include "cache/metadata.h"
#include "rt/threads.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::teams::chain_pin"};

using cache::CacheResult, cache::Database;

std::string pin_key(std::string_view user_id, std::string_view team_id) {
  return fmt::format("team_chain_pin:{}:{}", user_id, team_id);
}

/// An unreadable pin counts as none and is overwritten by the next one.
CacheResult<std::optional<ChainPin>> load_chain_pin(Database& db, std::string_view user_id,
                                                    std::string_view team_id) {
  auto text = TRY(cache::read_cache_metadata(db, pin_key(user_id, team_id)));
  if (!text) return std::nullopt;
  auto value = record::parse_strict(*text);
  auto pin = value ? record::from_json<ChainPin>(*value) : std::unexpected(std::move(value.error()));
  if (pin) return std::move(*pin);
  log.warn("[TeamChainPin] pin of team {} unreadable; no pin", team_id);
  return std::nullopt;
}

// Pins only move forward: with link 7 stored, a verification of link 5 that finishes late changes
// nothing, and neither does link 7 again.
CacheResult<void> advance_chain_pin(Database& db, std::string_view user_id, std::string_view team_id,
                                    const ChainPin& pin) {
  auto stored = TRY(load_chain_pin(db, user_id, team_id));
  if (stored && stored->seq >= pin.seq) return {};
  return cache::put_cache_metadata(db, pin_key(user_id, team_id), record::to_text(pin));
}

// If deleting the pin fails, the second entry isn't tried and the error is returned.
CacheResult<void> delete_chain_pin(Database& db, std::string_view user_id, std::string_view team_id) {
  TRY(cache::delete_cache_metadata(db, pin_key(user_id, team_id)));
  return cache::delete_cache_metadata(db, fmt::format("team_chain:{}:{}", user_id, team_id));
}

}  // namespace

Task<Result<VerifiedChain>> TeamChains::verify(std::string user_id, std::string team_id, KeyChain served) {
  // A failed read ends the check. Going on without a pin would treat a known team as one this
  // device has never seen.
  auto pin = CO_TRY(
      co_await cache_.use([user_id, team_id](Database& db) { return load_chain_pin(db, user_id, team_id); }));
  // The check gets its own data by move, so it shares nothing with this thread while it runs.
  co_return co_await rt::run_blocking(
      [team_id = std::move(team_id), served = std::move(served), pin = std::move(pin)]() mutable {
        return verify_team_key_chain(std::move(team_id), served, std::move(pin));
      });
}

Task<> TeamChains::pin(std::string user_id, std::string team_id, ChainVerification verified) {
  ChainPin pin{verified.head.seq, verified.head.hash, verified.tekVersion, {verified.firstUse}};
  auto pinned = co_await cache_.use(
      [user_id, team_id, pin](Database& db) { return advance_chain_pin(db, user_id, team_id, pin); });
  if (!pinned)
    log.error("[TeamChainPin] head of team {} not pinned at link {}: {}", team_id, pin.seq,
              pinned.error().text);
}

Task<Result<void>> TeamChains::forget(std::string user_id, std::string team_id) {
  // The refusal is used up before the co_await, so a second call during the deletion is turned
  // away.
  if (!refused_.erase(team_id)) {
    log.warn("[TeamChainPin] team {}: no refusal over its pin in this session, not forgetting it", team_id);
    co_return fail(
        "This device forgets what it verified of a team only after it refused the team's key over it");
  }
  auto forgotten = co_await cache_.use(
      [user_id, team_id](Database& db) { return delete_chain_pin(db, user_id, team_id); });
  if (!forgotten) refused_.insert(team_id);  // so that the user can try again
  co_return forgotten;
}

}  // namespace vostel::people
