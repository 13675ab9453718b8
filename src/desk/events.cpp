/*
 * Creates the event list on first use, whichever global registers first.
 */
#include "desk/events.h"

namespace vostel::desk {

std::vector<const KnownEvent*>& KnownEvent::list() {
  static std::vector<const KnownEvent*> list;
  return list;
}

}  // namespace vostel::desk
