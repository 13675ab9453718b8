#pragma once

#include <compare>
#include <string_view>

namespace vostel::update {

/// Whether the whole text is a version as defined by semver.org, such as "2.0.0-beta.10+7". Such a text is a
/// safe file name.
bool is_version(std::string_view text);

/// Compares two versions by age: "2.0.0-beta.9" < "2.0.0-beta.10" < "2.0.0" < "2.0.0+7".
std::weak_ordering compare_versions(std::string_view a, std::string_view b);

}  // namespace vostel::update
