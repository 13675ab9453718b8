/*
 * Talks to the release service. pin_update_endpoint checks a page's address and fills in its
 * placeholders, find_release asks an address for one version, and download_release fetches the
 * file that a release names. The two requests share get, which follows redirects and passes on the
 * limit for the answer's size. Bytes are returned as received, so comparing them with a digest or
 * signature is up to the caller.
 */
#include "update/release_service.h"

#include <boost/url/encode.hpp>
#include <boost/url/parse.hpp>
#include <boost/url/rfc/unreserved_chars.hpp>

#include "wire/web/web_address.h"

namespace vostel::update {
namespace {

using wire::web::HttpError;
using wire::web::HttpResponse;

constexpr size_t largest_announcement = 1 << 20;
constexpr int most_redirects = 5;

/// The target of a redirect; servers often send only the path. An invalid address fails later, when it is
/// requested.
std::string read_reference(std::string_view from, std::string_view location) {
  // If the last request was for /api/a, then "/files/b" means that path on the same server, "b"
  // means /api/b, and a full address replaces everything.
  auto base = boost::urls::parse_uri(from);
  auto reference = boost::urls::parse_uri_reference(location);
  boost::urls::url to;
  if (!base || !reference || !boost::urls::resolve(*base, *reference, to)) return std::string(location);
  return std::string(to.buffer());
}

/// Follows redirects: services often store large files on another server.
Task<Result<HttpResponse, HttpError>> get(wire::web::HttpsClient& https, std::string url, std::string type,
                                          size_t largest_answer) {
  // At most six requests are made. If the answer after five redirects is yet another one, it is
  // returned as it is, and the callers refuse it because it isn't 2xx.
  for (int redirects = 0;; ++redirects) {
    auto response = CO_TRY(
        co_await https.send({.url = url, .headers = {{"Accept", type}}, .largest_answer = largest_answer}));
    auto& location = response.headers[wire::web::http::field::location];
    if (response.status / 100 != 3 || location.empty() || redirects == most_redirects)
      co_return std::move(response);
    url = read_reference(url, location);
  }
}

std::unexpected<HttpError> refused(std::string text) {
  return std::unexpected(HttpError{{std::move(text)}, true});
}

std::string filled(std::string url, const Program& program) {
  const std::pair<std::string_view, std::string_view> places[] = {
      {"target", "linux"}, {"arch", "x86_64"}, {"current_version", program.version}};
  for (auto [name, value] : places) {
    // Braces can't stand bare in an address, so {{arch}} appears as %7B%7Barch%7D%7D. Values are
    // encoded as well: the version 2.1.0+5 is inserted as 2.1.0%2B5.
    auto place = fmt::format("%7B%7B{}%7D%7D", name);
    for (size_t at; (at = url.find(place)) != url.npos;)
      url.replace(at, place.size(), boost::urls::encode(value, boost::urls::unreserved_chars));
  }
  return url;
}

}  // namespace

std::string release_check_url(const Publisher& publisher) {
  return publisher.api + "/api/releases/vostel-check";
}

Result<std::string> pin_update_endpoint(const Program& program, std::string_view endpoint,
                                        std::string_view version) {
  auto asked = wire::web::read_web_address(endpoint);
  if (!asked) return fail("Failed to parse updater endpoint URL: " + asked.error().text);
  auto ours = wire::web::read_web_address(release_check_url(program.publisher));
  if (!ours) return fail("Invalid release API URL: " + ours.error().text);
  // Without its query it must be exactly the same text: no user name, no fragment, no other notation.
  auto place = *asked;
  // Only the copy loses its query; asked still needs it for the pin and the result.
  place.remove_query();
  if (place.buffer() != ours->buffer()) return fail("Updater endpoint is not this build's release service");

  std::vector<std::string> pins;
  for (auto parameter : asked->params())
    if (parameter.key == "targetVersion") pins.push_back(parameter.value);
  // Exactly one targetVersion is accepted. With none the list is empty, and with two it is too
  // long, even if both name the right version.
  if (pins != std::vector{std::string(version)})
    return fail("Updater endpoint is not pinned to the expected version");
  // Placeholders are filled only after both checks, which therefore see the page's own text.
  return filled(std::string(asked->buffer()), program);
}

Task<Result<std::optional<Release>, HttpError>> find_release(wire::web::HttpsClient& https, std::string url,
                                                             std::string version) {
  auto response = CO_TRY(co_await get(https, std::move(url), "application/json", largest_announcement));
  // 204 has no body to parse, so it is handled before the general test for 2xx.
  if (response.status == 204) co_return std::nullopt;
  if (response.status / 100 != 2) co_return refused(fmt::format("The server answered {}.", response.status));
  auto answer = record::parse(as_text(response.body));
  auto release = answer ? record::from_json<Release>(*answer) : std::unexpected(answer.error());
  if (!release) co_return refused("The server's response could not be read: " + release.error().text);
  // An answer for another version counts as no release, not as an error.
  if (release->version != version) co_return std::nullopt;
  co_return std::move(*release);
}

Task<Result<Bytes, HttpError>> download_release(wire::web::HttpsClient& https, Release release,
                                                size_t largest) {
  auto response = CO_TRY(co_await get(https, std::move(release.url), "application/octet-stream", largest));
  if (response.status / 100 != 2)
    co_return refused(fmt::format("Download request failed with status: {}", response.status));
  // The body is a member of a local variable, which co_return wouldn't move by itself.
  co_return std::move(response.body);
}

}  // namespace vostel::update
