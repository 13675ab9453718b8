#pragma once

#include <optional>
#include <string>

#include "record/record.h"

namespace vostel::vault {

/// The operating system that a server has reported.
struct OsInfo {
  std::string id;  ///< "debian", "alpine", …: 1 to 32 of a-z, 0-9, ".", "_" and "-"
  std::optional<std::string> idLike, name, version, prettyName;
  bool operator==(const OsInfo&) const = default;
};
BOOST_DESCRIBE_STRUCT(OsInfo, (), (id, idLike, name, version, prettyName))

/// Reads what a server or a page says about a system, and removes what can't be displayed safely. Returns
/// nothing without a usable id.
std::optional<OsInfo> os_info_from_json(const json::value& value);

}  // namespace vostel::vault
