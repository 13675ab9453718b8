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
/// No file means that nothing was set yet, and nothing else does. One that can't be read now is an error, and
/// stays as it is. One that can't be opened is set aside, since it will never open; agents are then switched
/// off until the user switches them on again, for a block or a limit may have been in it.
///
/// Waits for the disk: use it on the blocking pool.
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

  std::mutex mutex_;  ///< held while a file is worked on
  account::SealedFile access_, grants_, activity_;
};

}  // namespace vostel::agents
