#pragma once

#include <boost/url/url.hpp>

#include "record/record.h"
#include "update/program.h"
#include "wire/web/https_client.h"

/// Requests to the service that publishes the program's releases.
namespace vostel::update {

/// A release, as described by the service.
struct Release {
  std::string version;
  std::string url;        ///< the program file's
  std::string signature;  ///< see release_signature.h
};
BOOST_DESCRIBE_STRUCT(Release, (), (version, url, signature))

/// The address for requests about releases. Pages build such addresses themselves and add `targetVersion` and
/// other parameters. `{{target}}`, `{{arch}}` and `{{current_version}}` are placeholders for this program's
/// values.
std::string release_check_url(const Publisher& publisher);

/// Returns a page's address with its placeholders filled in. Fails unless it is the address above, with
/// `version` as its only `targetVersion`.
Result<std::string> pin_update_endpoint(const Program& program, std::string_view endpoint,
                                        std::string_view version);

/// Asks for the release of exactly this version; returns nothing if the service has none.
Task<Result<std::optional<Release>, wire::web::HttpError>> find_release(wire::web::HttpsClient& https,
                                                                        std::string url, std::string version);

inline constexpr size_t largest_release = 512 << 20;

/// Downloads the release's file. Only its size is checked.
Task<Result<Bytes, wire::web::HttpError>> download_release(wire::web::HttpsClient& https, Release release,
                                                           size_t largest = largest_release);

}  // namespace vostel::update
