/*
 * Checks port forwards before they are used, and formats addresses. validate_forwards() puts each
 * forward through validate_forward() and also looks for clashes between them; both stop at the
 * first fault and return its message for the user.
 */
#include "vault/port_forward.h"

#include <fmt/format.h>
#include <unicode/utf8.h>

#include <set>

#include "base/text.h"

namespace vostel::vault {
namespace {

constexpr size_t max_name_characters = 80;

// Checks length and characters, not whether the text forms a real host name or address. The colon
// is let through for IPv6 addresses such as "::1".
bool is_target(std::string_view host) {
  return !host.empty() && host.size() <= 253 &&
         std::ranges::all_of(host, [](char c) { return is_url_safe({&c, 1}) || c == '.' || c == ':'; });
}

bool is_name(std::string_view name) {
  size_t characters = 0;
  auto size = static_cast<int32_t>(name.size());
  // U8_NEXT moves `at` past one whole character, so a two-byte letter counts once towards the
  // limit. For malformed UTF-8 it yields a negative value, which the test for values below 32
  // refuses along with the control characters.
  for (int32_t at = 0; at < size; ++characters) {
    UChar32 character;
    U8_NEXT(name.data(), at, size, character);
    if (character < 32 || (character >= 127 && character < 160)) return false;
  }
  return characters <= max_name_characters;
}

}  // namespace

Result<void> validate_forward(const ForwardSpec& forward) {
  if (forward.id.empty() || forward.id.size() > 64 || !is_url_safe(forward.id))
    return fail("A forward has an id vostel does not accept.");
  if (forward.localPort == 0) return fail("The local port must be between 1 and 65535.");
  if (forward.targetPort == 0) return fail("The destination port must be between 1 and 65535.");
  if (!is_target(forward.targetHost))
    return fail("The destination must be a host name or an IP address, without spaces.");
  if (forward.name && !is_name(*forward.name))
    return fail(fmt::format("A forward's name may have at most {} characters and no line breaks.",
                            max_name_characters));
  return {};
}

Result<void> validate_forwards(const std::vector<ForwardSpec>& forwards) {
  if (forwards.size() > max_forwards)
    return fail(fmt::format("A host can forward at most {} ports at once.", max_forwards));
  // The set holds views of the ids, which stay valid because `forwards` isn't changed here.
  std::set<std::string_view> ids;
  std::set<uint16_t> ports;
  for (auto& forward : forwards) {
    TRY(validate_forward(forward));
    if (!ids.insert(forward.id).second) return fail("Two forwards have the same id.");
    if (!ports.insert(forward.localPort).second)
      return fail(fmt::format("Local port {} is listed twice. Each forward needs a port of its own.",
                              forward.localPort));
  }
  return {};
}

// Without brackets, the port would read as one more group of an IPv6 address.
std::string address_text(std::string_view host, uint16_t port) {
  return host.contains(':') ? fmt::format("[{}]:{}", host, port) : fmt::format("{}:{}", host, port);
}

}  // namespace vostel::vault
