#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/secret.h"
#include "record/record.h"

namespace vostel::vault {

/// The title of an entry's copy: "Copy of web", "web (copy)", or unchanged.
enum class CopyTitleStyle { copyOf, copySuffix, keep };
BOOST_DESCRIBE_ENUM(CopyTitleStyle, copyOf, copySuffix, keep)

enum class HostCredential { password, key, identity };
BOOST_DESCRIBE_ENUM(HostCredential, password, key, identity)

/// The changes to a payload that moves to another owner or workspace.
struct PayloadMove {
  std::map<std::string, std::string> new_ids;  ///< new ids of the entries that move along, by their old ones
  std::optional<std::string> new_title;        ///< applied before the style
  std::optional<CopyTitleStyle> copy_title_style;
  std::vector<HostCredential> dropped;  ///< credentials to remove; for hosts only
};

/// Returns the payload to seal, or nothing if it stays the same, byte for byte. A payload that isn't a JSON
/// object can't be changed and stays the same, too. If it is a host's and credentials should be removed, this
/// fails instead, as they would move along.
Result<std::optional<SecureString>> rewrite_moved_payload(ByteView payload, const PayloadMove& move);

}  // namespace vostel::vault
