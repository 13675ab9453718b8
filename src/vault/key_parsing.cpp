#include "vault/key_parsing.h"

#include <list>

#include "base/log.h"
#include "rt/threads.h"
#include "wire/keys/key_file.h"

namespace vostel::vault {
namespace {

constexpr Log log{"vostel_lib::vault::commands"};

/// Limits parallel derivations: files and databases need threads of the blocking pool too, and one key may
/// require a gigabyte of memory.
constexpr size_t at_once = 4;

struct Queue {
  std::list<KeyToParse> waiting;
  size_t total, done = 0;
  std::chrono::steady_clock::time_point begun = std::chrono::steady_clock::now();
};

std::optional<std::string_view> view(const std::optional<SecureString>& secret) {
  if (!secret) return {};
  return secret->view();
}

int64_t ms_since(std::chrono::steady_clock::time_point begun) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - begun)
      .count();
}

Task<> parse(VaultManagerState& vault, KeyToParse task) {
  auto* held = vault.entry(task.entry_id);
  if (!held || held->payload != task.payload) co_return;
  auto& key = std::get<SshKeyPayload>(*task.payload);
  log.info("[VaultManager] vm_load_key_entries: Parsing {}", task.entry_id);
  auto begun = std::chrono::steady_clock::now();
  auto parsed = co_await rt::compute([payload = task.payload, &key] {
    return wire::parse_private_key(*key.private_key, view(key.passphrase));
  });
  log.info("[VaultManager] vm_load_key_entries: Parsed {} in {} ms", task.entry_id, ms_since(begun));
  if (parsed) {
    vault.store_parsed_key(task.entry_id, task.payload, std::move(*parsed));
  } else {
    log.warn("[VaultManager] vm_load_key_entries: Failed to pre-parse {}: {}", task.entry_id,
             parsed.error().text);
    if (task.of_team) vault.kdf_budget().record_failed_parse(*key.private_key, view(key.passphrase));
  }
}

Task<> work_through(VaultManagerState& vault, std::shared_ptr<Queue> queue) {
  while (!queue->waiting.empty()) {
    auto next =
        std::ranges::find_if(queue->waiting, [&](auto& task) { return vault.is_awaited(task.entry_id); });
    if (next == queue->waiting.end()) next = queue->waiting.begin();
    auto task = std::move(*next);
    queue->waiting.erase(next);
    co_await parse(vault, std::move(task));
    if (++queue->done == queue->total)
      log.info("[VaultManager] vm_load_key_entries: Phase 2 complete - parsed {} keys in {} ms (parallel)",
               queue->total, ms_since(queue->begun));
  }
}

}  // namespace

void parse_in_background(account::Scope& scope, VaultManagerState& vault, std::vector<KeyToParse> keys) {
  auto queue = std::make_shared<Queue>();
  queue->total = keys.size();
  for (auto& key : keys) queue->waiting.push_back(std::move(key));
  for (size_t i = 0; i < std::min(at_once, queue->total); ++i) scope.spawn(work_through(vault, queue));
}

}  // namespace vostel::vault
