#pragma once

#include <optional>
#include <string>
#include <vector>

#include "record/record.h"

namespace vostel::vault {

/// A port on this computer that leads to an address which a host can reach. Hosts store their forwards
/// unchecked, as the pages wrote them.
struct ForwardSpec {
  std::string id;  ///< unique within its host
  std::optional<std::string> name;
  uint16_t localPort;
  std::string targetHost;
  uint16_t targetPort;
  bool operator==(const ForwardSpec&) const = default;
};
BOOST_DESCRIBE_STRUCT(ForwardSpec, (), (id, name, localPort, targetHost, targetPort))

inline constexpr size_t max_forwards = 32;  ///< of one host

/// Checks a forward. Callers must do this before they use one.
Result<void> validate_forward(const ForwardSpec& forward);
/// The same for all forwards of a host together.
Result<void> validate_forwards(const std::vector<ForwardSpec>& forwards);

/// "db:5432", and "[::1]:5432" for IPv6.
std::string address_text(std::string_view host, uint16_t port);

}  // namespace vostel::vault
