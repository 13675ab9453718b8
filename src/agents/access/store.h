#pragma once

#include <mutex>

#include "account/sealed_file.h"
#include "agents/access/activity.h"

namespace vostel::agents {

struct Documents {
  AgentAccess access;
  AgentGrants grants;
};

/// The sealed files of one account's agents on this device.
///
/// Only a missing file counts as empty settings. A file that can't be read now is an error and stays
/// unchanged. A damaged file is set aside, since it can never be opened. Agents are then turned off until the
/// user turns them on again, because the file may have contained a block or a limit.
///
/// Blocks on the disk: use it on the blocking pool.
class AgentStore {
 public:
  AgentStore(const fs::path& data_folder, std::string_view user_id, const crypto::DeviceKeys& keys);

  Result<Documents> load();
  Result<void> save(const AgentAccess& access);
  Result<void> save(const AgentGrants& grants);

  Result<ActivityList> load_activity();
  Result<void> save(const ActivityList& activity);

 private:
  template <class T>
  Result<void> save(account::SealedFile& file, const T& contents);

  std::mutex mutex_;  ///< held while a file is in use
  account::SealedFile access_, grants_, activity_;
};

}  // namespace vostel::agents
