#pragma once

#include "update/program.h"
#include "wire/web/https_options.h"

namespace vostel::app {

/// Must be called first at every start. If this release has failed to start three times, downloads the
/// previous one and replaces the program's file by it. Returns true if that succeeded: then the program must
/// start again. If there is a display, a small window shows what is happening.
bool take_former_release(const update::Program& program, wire::web::HttpsOptions https = {});

}  // namespace vostel::app
