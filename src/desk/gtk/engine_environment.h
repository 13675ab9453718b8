#pragma once

#include <filesystem>
#include <vector>

namespace vostel::desk {

/// Sets the environment variables that the browser engine and its processes read. Call it once, before any
/// other thread is started.
void set_engine_environment(const std::filesystem::path& data_folder);

/// The folder with files for the engine's processes. Pages can read them but not change them.
std::filesystem::path engine_folder(const std::filesystem::path& data_folder);

/// Whether GTK may use the X server's old input method protocol (XIM): because the user has chosen it, or
/// because it's GTK's default for some languages. It gives a page an X window of its own, which is never
/// repainted unless the page is drawn with acceleration.
bool may_compose_text_by_xim();

/// To be called before this program starts itself anew: it would take our libraries for the user's choice.
void withdraw_libraries();

/// To be called before the engine starts a process. Keeps that from inheriting open descriptors, such as
/// connections to hosts.
void keep_descriptors();

/// Called when a page's process has crashed. The next one uses the system's graphics driver and media
/// libraries, in case ours were the cause.
void doubt_engine_environment();

/// The names of the variables that set_engine_environment() sets. Other programs that we start should not get
/// them.
std::vector<const char*> engine_variables();

/// The environment for other programs, in the form that the system's calls require. Valid until our own
/// environment changes.
std::vector<char*> environment_of_others();

}  // namespace vostel::desk
