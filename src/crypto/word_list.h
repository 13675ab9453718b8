#pragma once

#include <array>
#include <string_view>

namespace vostel::crypto {

/// The English words of BIP-39, in alphabetical order: each word encodes the 11 bits of its index.
extern const std::array<std::string_view, 2048> word_list;

}  // namespace vostel::crypto
