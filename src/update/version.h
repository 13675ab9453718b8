#pragma once

#include <compare>
#include <string_view>

namespace vostel::update {

/// Whether a text is a version by the rules of semver.org, whole: "2.0.0-beta.10+7". Such a text is a safe
/// file name.
bool is_version(std::string_view text);

/// Which of two versions is newer: "2.0.0-beta.9" < "2.0.0-beta.10" < "2.0.0" < "2.0.0+7".
std::weak_ordering compare_versions(std::string_view a, std::string_view b);

}  // namespace vostel::update
