#pragma once

#include <string>

#include "record/record.h"

namespace vostel::update {

/// Which release a page asks to be downloaded.
struct DownloadUpdatePayload {
  std::string endpoint;
  std::string expectedVersion;
  std::string releaseId;
  std::string expectedSha256;
};
BOOST_DESCRIBE_STRUCT(DownloadUpdatePayload, (), (endpoint, expectedVersion, releaseId, expectedSha256))

}  // namespace vostel::update
