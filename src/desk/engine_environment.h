#pragma once

#include <filesystem>
#include <vector>

namespace vostel::desk {

/// Writes into our environment what the browser engine and its processes read there. Once, before there is
/// any other thread.
void set_engine_environment(const std::filesystem::path& data_folder);

/// Where files for them lie in the data folder. Pages may read them, and not change them.
std::filesystem::path engine_folder(const std::filesystem::path& data_folder);

/// Whether text may be composed by the X server's old protocol: by the user's wish, or as GTK's default for
/// some languages. It makes an X window of a page, which is never painted again unless it's accelerated.
bool may_compose_text_by_xim();

/// A page's process has ended by itself. The next one draws with what the system has, in case that was why.
void doubt_engine_environment();

/// The names of what set_engine_environment() writes: no other program that we start should find it.
std::vector<const char*> engine_variables();

/// Our environment for other programs, as the system's calls take it. Valid until ours changes.
std::vector<char*> environment_of_others();

}  // namespace vostel::desk
