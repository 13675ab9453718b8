#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/secret.h"
#include "record/record.h"

namespace vostel::vault {

/// How the copy of an entry is named: "Copy of web", "web (copy)", or as before.
enum class CopyTitleStyle { copyOf, copySuffix, keep };
BOOST_DESCRIBE_ENUM(CopyTitleStyle, copyOf, copySuffix, keep)

enum class HostCredential { password, key, identity };
BOOST_DESCRIBE_ENUM(HostCredential, password, key, identity)

/// What changes in a payload that goes to another place.
struct PayloadMove {
  std::map<std::string, std::string> new_ids;  ///< of entries that move along, by their old ones
  std::optional<std::string> new_title;        ///< goes before the style
  std::optional<CopyTitleStyle> copy_title_style;
  std::vector<HostCredential> dropped;  ///< what a host leaves behind; for hosts only
};

/// Gives the payload as it is to be sealed, or nothing when it stays as it is, byte for byte. One that isn't
/// a JSON object can't be changed and stays, too; but a host that should leave credentials behind then fails,
/// as it would take them along.
Result<std::optional<SecureString>> rewrite_moved_payload(ByteView payload, const PayloadMove& move);

}  // namespace vostel::vault
