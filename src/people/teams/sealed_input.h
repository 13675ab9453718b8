#pragma once

#include "crypto/seal.h"

namespace vostel::people {

/// Reads a sealed value from a page. `what` names it in the error for a nonce that isn't 12 bytes.
Result<crypto::Sealed> read_sealed(const crypto::SealedText& text, std::string_view what);

}  // namespace vostel::people
