#include "desk/gtk/engine_environment.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <string>

#include "base/descriptor.h"
#include "base/file.h"
#include "base/log.h"
#include "desk/gtk/graphics.h"

namespace vostel::desk {
namespace {

constexpr Log log{"vostel_lib::desk"};

struct Variable {
  const char* name;
  const char* value;
};

constexpr Variable always[]{
    // Keeps the engine from storing scripts on disk, because they contain the output of terminals.
    {"JSC_useCodeCache", "0"},
    // On computers with much memory, a page would keep up to 100 MB of garbage before it collects it.
    {"JSC_forceRAMSize", "268435456"},
    // It reads the system's memory statistics byte by byte every few seconds. Pages have little to release.
    {"WEBKIT_DISABLE_MEMORY_PRESSURE_MONITOR", "1"},
};

// Even a query of OpenGL's features loads its driver. A driver that draws in software contains a compiler,
// which takes 50 MB and 100 ms.
constexpr Variable without_graphics_processor[]{
    {"GDK_GL", "disable"},
    {"WEBKIT_DISABLE_COMPOSITING_MODE", "1"},
    {"WEBKIT_DISABLE_DMABUF_RENDERER", "1"},
    {"WEBKIT_WEB_RENDER_DEVICE_FILE", "/dev/null"},
};
constexpr auto driver_variable = "__EGL_VENDOR_LIBRARY_FILENAMES";

constexpr uint8_t driver[] = {
#embed "no_opengl.so"
};

// The engine is linked with libraries that speak and that read AVIF images. No page of ours needs them, but
// they are a third of what the linker has to do at the start of each process, and take 5 MB in each.
constexpr std::array media{
    "libavif.so.15",
    "libflite.so.1",
    "libflite_cmu_grapheme_lang.so.1",
    "libflite_cmu_grapheme_lex.so.1",
    "libflite_cmu_indic_lang.so.1",
    "libflite_cmu_indic_lex.so.1",
    "libflite_cmu_time_awb.so.1",
    "libflite_cmu_us_awb.so.1",
    "libflite_cmu_us_kal.so.1",
    "libflite_cmu_us_kal16.so.1",
    "libflite_cmu_us_rms.so.1",
    "libflite_cmu_us_slt.so.1",
    "libflite_cmulex.so.1",
    "libflite_usenglish.so.1",
};
constexpr auto libraries_variable = "LD_LIBRARY_PATH";
std::atomic<bool> leaves_out_media = false;  // otherwise that variable is the user's

constexpr uint8_t no_media[] = {
#embed "no_media.so"
};

Result<void, FileError> keep(const fs::path& file, ByteView content) {
  if (auto there = read_file(file); there && std::ranges::equal(*there, content)) return {};
  return write_file(file, content);
}

/// Whether this file may be loaded as code. It can't be if its file system is mounted with "noexec".
bool runs(const fs::path& library) {
  constexpr size_t part = 1;
  Descriptor file(open(library.c_str(), O_RDONLY | O_CLOEXEC));
  auto* memory = mmap(nullptr, part, PROT_READ | PROT_EXEC, MAP_PRIVATE, file, 0);
  return memory != MAP_FAILED && munmap(memory, part) == 0;
}

/// Sets our driver for the engine, unless it can't be loaded: then every page would crash at its start.
void use_driver_without_opengl(const fs::path& folder) {
  auto library = folder / "no_opengl.so", description = folder / "no_opengl.json";
  boost::json::object text{{"file_format_version", "1.0.0"}, {"ICD", {{"library_path", library.string()}}}};
  bool one_path = !description.native().contains(':');  // which separates several paths
  if (one_path && make_private_folder(folder) && keep(library, driver) &&
      keep(description, as_bytes(boost::json::serialize(text))) && runs(library))
    setenv(driver_variable, description.c_str(), true);
  else
    log.warn("[Windows] The pages load the system's OpenGL: {} can't hold another", folder.string());
}

/// Sets our stand-in for the engine's media libraries, unless the user has chosen where libraries come from.
void leave_out_media(const fs::path& folder) {
  if (!leaves_out_media && getenv(libraries_variable)) return;
  if (folder.native().find_first_of(":;") != std::string::npos) return;  // these separate several folders
  auto library = folder / "no_media.so";
  if (!make_private_folder(folder) || !keep(library, no_media) || !runs(library)) return;
  for (auto* name : media) {
    std::error_code error;
    fs::create_symlink(library.filename(), folder / name, error);
    if (error && error != std::errc::file_exists) return;
  }
  setenv(libraries_variable, folder.c_str(), true);
  leaves_out_media = true;
}

}  // namespace

fs::path engine_folder(const fs::path& data_folder) { return data_folder / "engine"; }

bool may_compose_text_by_xim() {
  auto value = [](const char* name) { return std::string_view(getenv(name) ? getenv(name) : ""); };
  if (auto method = value("GTK_IM_MODULE"); !method.empty()) return method.contains("xim");
  for (auto* name : {"LC_ALL", "LC_CTYPE", "LANG"})
    if (auto locale = value(name); !locale.empty())
      return std::ranges::any_of(std::array{"ja", "ko", "th", "zh"},
                                 [&](auto* language) { return locale.starts_with(language); });
  return false;
}

void set_engine_environment(const fs::path& data_folder) {
  for (auto& [name, value] : always) setenv(name, value, true);
  leave_out_media(engine_folder(data_folder) / "libraries");
  if (has_graphics_processor() || may_compose_text_by_xim()) return;
  for (auto& [name, value] : without_graphics_processor) setenv(name, value, true);
  use_driver_without_opengl(engine_folder(data_folder));
}

void withdraw_libraries() {
  if (leaves_out_media.exchange(false)) unsetenv(libraries_variable);
}

void doubt_engine_environment() {
  unsetenv(driver_variable);
  withdraw_libraries();
}

std::vector<const char*> engine_variables() {
  std::vector<const char*> names{driver_variable};
  if (leaves_out_media) names.push_back(libraries_variable);
  for (auto& variable : always) names.push_back(variable.name);
  for (auto& variable : without_graphics_processor) names.push_back(variable.name);
  return names;
}

std::vector<char*> environment_of_others() {
  auto ours = engine_variables();
  std::vector<char*> kept;
  for (auto** entry = environ; *entry; ++entry) {
    std::string_view name(*entry);
    name = name.substr(0, name.find('='));
    if (std::ranges::find(ours, name) == ours.end()) kept.push_back(*entry);
  }
  kept.push_back(nullptr);
  return kept;
}

}  // namespace vostel::desk
