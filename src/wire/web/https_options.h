#pragma once

#include <chrono>
#include <string>

namespace vostel::wire::web {

/// See HttpsClient.
struct HttpsOptions {
  std::chrono::milliseconds connect_limit{15'000};   ///< for connecting, including TLS
  std::chrono::milliseconds silence_limit{120'000};  ///< without progress; the whole may take any time
  std::string trusted_certificate;                   ///< PEM; replaces the system's trusted certificates
};

}  // namespace vostel::wire::web
