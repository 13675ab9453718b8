/*
 * Turns an address as typed by a user into one normalized URL. Boost's parser accepts only ASCII,
 * so the text is first split by hand into user part, host, port and the rest; the host is
 * converted by ICU's IDNA rules and the rest is percent-escaped. Only then is it parsed, and the
 * scheme, host, port and path are normalized.
 */
#include "wire/web/web_address.h"

#include <fmt/format.h>
#include <unicode/bytestream.h>
#include <unicode/idna.h>

#include <boost/url/parse.hpp>
#include <boost/url/rfc/pchars.hpp>

#include "base/text.h"

namespace vostel::wire::web {
namespace {

namespace urls = boost::urls;

constexpr std::pair<std::string_view, std::string_view> default_ports[] = {
    {"https", "443"}, {"http", "80"}, {"wss", "443"}, {"ws", "80"}};

bool is_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

/// Converts a host name like "bücher.example" to "xn--bcher-kva.example". Returns names that can't be
/// converted unchanged; the parser rejects them.
std::string in_ascii(std::string_view host) {
  UErrorCode status = U_ZERO_ERROR;
  std::unique_ptr<icu::IDNA> rules(
      icu::IDNA::createUTS46Instance(UIDNA_NONTRANSITIONAL_TO_ASCII | UIDNA_CHECK_BIDI, status));
  std::string name;
  icu::StringByteSink<std::string> sink(&name);
  icu::IDNAInfo info;
  if (U_SUCCESS(status))
    rules->nameToASCII_UTF8({host.data(), static_cast<int32_t>(host.size())}, sink, info, status);
  return U_SUCCESS(status) && !info.hasErrors() ? name : std::string(host);
}

/// Escapes characters that aren't allowed in a path, a query or a fragment.
std::string escaped(std::string_view text) {
  // "%" is kept, so existing escapes aren't escaped twice. Other bytes are escaped one by one: "ü"
  // in UTF-8 becomes "%C3%BC".
  constexpr auto kept = urls::pchars + urls::grammar::lut_chars("/?#%");
  std::string result;
  for (char c : text) {
    if (kept(c))
      result += c;
    else
      result += fmt::format("%{:02X}", static_cast<unsigned char>(c));
  }
  return result;
}

}  // namespace

Result<urls::url> read_web_address(std::string_view text) {
  text = trimmed(text);
  std::string ascii(text);
  if (size_t scheme_end = text.find("://"); scheme_end != text.npos) {
    size_t host = scheme_end + 3, host_end = std::min(text.find_first_of("/?#", host), text.size());
    // The last "@" before the path ends the user part, so one inside a password doesn't cut the
    // host.
    if (size_t user_end = text.substr(0, host_end).rfind('@'); user_end != text.npos && user_end > host)
      host = user_end + 1;
    auto name = text.substr(host, host_end - host);
    // An ASCII name is appended whole and unchanged, so the colons of an IPv6 address aren't taken
    // for a port. In "bücher.example:8443" the colon is at byte 15: the part before it is
    // converted, ":8443" is not.
    size_t port = is_ascii(name) ? 0 : std::min(name.rfind(':'), name.size());
    ascii = std::string(text.substr(0, host)) + in_ascii(name.substr(0, port)) +
            std::string(name.substr(port)) + escaped(text.substr(host_end));
  }
  auto parsed = urls::parse_uri(ascii);
  if (!parsed) return fail(parsed.error().message());

  urls::url address(*parsed);
  address.normalize_scheme().normalize_authority();
  for (auto& [scheme, port] : default_ports)
    if (address.scheme() == scheme && (address.port() == port || address.port().empty()))
      address.remove_port();
  if (address.has_authority()) address.set_path_absolute(true);
  return address;
}

}  // namespace vostel::wire::web
