/*
 * Derives 32-byte keys from passwords with Argon2id and sets the minimum length of new passwords.
 * The two steps are independent: the derivation doesn't apply the minimum, so it holds where
 * check_new_password is called. Faults of the library are sorted into separate kinds of error.
 */
#include "crypto/password.h"

#include <argon2.h>
#include <fmt/format.h>

#include <thread>

#include "base/text.h"

namespace vostel::crypto {
namespace {

// These faults come from the cost itself, so trying again with the same cost can't succeed.
bool is_refused_cost(int fault) {
  switch (fault) {
    case ARGON2_TIME_TOO_SMALL:
    case ARGON2_MEMORY_TOO_LITTLE:
    case ARGON2_MEMORY_TOO_MUCH:
    case ARGON2_LANES_TOO_FEW:
    case ARGON2_LANES_TOO_MANY:
      return true;
    default:
      return false;
  }
}

}  // namespace

Result<void> check_new_password(std::string_view password, std::string_view name) {
  constexpr size_t shortest = 8;
  if (count_characters(password) < shortest)
    return fail(fmt::format("{} needs at least {} characters", name, shortest));
  return {};
}

// The thread count follows the lanes, within what the processor offers. hardware_concurrency may
// return 0, and the inner max then keeps the clamp's range valid. With 2 lanes on one core, a
// single thread computes both and the key is the same.
Result<Key32, CryptoError> derive_from_password(std::string_view password, const Salt& salt,
                                                Argon2Cost cost) {
  // The result depends on the number of lanes, not of threads.
  uint32_t threads = std::clamp(cost.lanes, 1u, std::max(1u, std::thread::hardware_concurrency()));
  std::array<uint8_t, Key32::length> key;
  // Salt, cost, version and output length all enter the result: changing one gives another key for
  // the same password.
  argon2_context context{
      .out = key.data(),
      .outlen = key.size(),
      .pwd = const_cast<uint8_t*>(as_bytes(password).data()),
      .pwdlen = static_cast<uint32_t>(password.size()),
      .salt = const_cast<uint8_t*>(salt.data()),
      .saltlen = std::tuple_size_v<Salt>,
      .t_cost = cost.passes,
      .m_cost = cost.memory_kib,
      .lanes = cost.lanes,
      .threads = threads,
      .version = ARGON2_VERSION_13,
      .flags = ARGON2_DEFAULT_FLAGS,
  };
  int fault = argon2_ctx(&context, Argon2_id);
  if (fault == ARGON2_OK) return Key32(std::move(key));
  if (is_refused_cost(fault))
    return refuse(Kind::argon2, std::string("Invalid Argon2 parameters: ") + argon2_error_message(fault));
  return refuse(fault == ARGON2_MEMORY_ALLOCATION_ERROR ? Kind::out_of_memory : Kind::key_derivation_failed,
                std::string("Argon2id derivation failed: ") + argon2_error_message(fault));
}

}  // namespace vostel::crypto
