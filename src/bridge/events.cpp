/*
 * Keeps the list of known events in a function-local static, so that it exists before the first
 * global event adds itself.
 */
#include "bridge/events.h"

namespace vostel::bridge {

std::vector<const KnownEvent*>& KnownEvent::list() {
  static std::vector<const KnownEvent*> list;
  return list;
}

}  // namespace vostel::bridge
