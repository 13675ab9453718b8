#pragma once

#include <compare>
#include <string_view>

namespace vostel::update {

/// Which of two versions is newer, by the rules of semver.org: "2.0.0-beta.9" < "2.0.0-beta.10" < "2.0.0".
std::weak_ordering compare_versions(std::string_view a, std::string_view b);

}  // namespace vostel::update
