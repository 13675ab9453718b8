#pragma once

#include <boost/url/url.hpp>

#include "platform/https_client.h"
#include "record/record.h"
#include "update/program.h"

/// What the program asks the service that hands its releases out.
namespace vostel::update {

/// A release as the service announces it.
struct Release {
  std::string version;
  std::string url;        ///< of the program's file
  std::string signature;  ///< see release_signature.h
};
BOOST_DESCRIBE_STRUCT(Release, (), (version, url, signature))

/// Where to ask for a release. Pages make such addresses themselves, with `targetVersion` and what else the
/// service is to know; `{{target}}`, `{{arch}}` and `{{current_version}}` in them stand for this program's.
std::string release_check_url(const Publisher& publisher);

/// Refuses an address of a page that isn't the one above, or asks for another version. Gives it with the
/// placeholders filled.
Result<std::string> pin_update_endpoint(const Program& program, std::string_view endpoint,
                                        std::string_view version);

/// Asks whether there is a release of exactly this version; nothing when the service has none.
Task<Result<std::optional<Release>, platform::HttpError>> find_release(platform::HttpsClient& https,
                                                                       std::string url, std::string version);

inline constexpr size_t largest_release = 512 << 20;

/// The release's file, as it came: nothing is checked yet but its size.
Task<Result<Bytes, platform::HttpError>> download_release(platform::HttpsClient& https, Release release,
                                                          size_t largest = largest_release);

}  // namespace vostel::update
