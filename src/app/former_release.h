#pragma once

#include "platform/https_client.h"
#include "update/program.h"

namespace vostel::app {

/// Comes first in every start: when this release didn't get going three times, fetches the former one. True
/// when that lies in the program's place, which must then start again. Meanwhile a small window says what is
/// going on, where there is a display.
bool take_former_release(const update::Program& program, platform::HttpsClient::Options https = {});

}  // namespace vostel::app
