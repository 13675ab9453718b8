#pragma once

#include <string>
#include <variant>

#include "record/json.h"

namespace vostel::vault {

/// What an update of an entry says about its icon.
struct KeepIcon {
  bool operator==(const KeepIcon&) const = default;
};
struct ClearIcon {
  bool operator==(const ClearIcon&) const = default;
};
using IconUpdate = std::variant<KeepIcon, ClearIcon, std::string>;

/// Takes well-formed icon ids only, so that no other text gets into the entry; anything else keeps the stored
/// one.
IconUpdate read_icon_update(const json::object& update);

}  // namespace vostel::vault
