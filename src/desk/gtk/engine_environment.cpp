#include "desk/gtk/engine_environment.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <linux/close_range.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <climits>
#include <cstring>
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
    // Otherwise, each page first asks the desktop's portal for the power mode, and waits 25 s if it is stuck.
    {"GIO_USE_POWER_PROFILE_MONITOR", "dbus"},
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

constexpr uint8_t no_media[] = {
#embed "no_media.so"
};
constexpr auto no_media_file = "no_media.so";

// The engine itself. Its processes inherit these libraries as open files, with the numbers from
// `first_inherited` to `next_inherited` - 1.
constexpr std::array engine{"libjavascriptcoregtk-4.1.so.0", "libwebkit2gtk-4.1.so.0"};
constexpr int first_inherited = 200;
int next_inherited = first_inherited;

constexpr auto libraries_variable = "LD_LIBRARY_PATH";
std::atomic<bool> chooses_libraries = false;  // otherwise that variable is the user's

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

/// Leads the engine's processes to the libraries that this process has loaded. An update of the system
/// replaces the files while vostel runs, and a process with the new ones wouldn't understand this one: its
/// page would stay empty.
void keep_engine(const fs::path& folder) {
  next_inherited = first_inherited;
  for (auto* name : engine) {
    link_map* loaded = nullptr;
    auto* library = dlopen(name, RTLD_LAZY | RTLD_NOLOAD);
    if (!library || dlinfo(library, RTLD_DI_LINKMAP, &loaded) != 0) return;
    Descriptor file(open(loaded->l_name, O_RDONLY | O_CLOEXEC));
    if (dup2(file, next_inherited) < 0) return;
    std::error_code exists;
    fs::create_symlink("/proc/self/fd/" + std::to_string(next_inherited++), folder / name, exists);
  }
}

/// Leads them to our stand-in for the media libraries. Without its file, they use the system's.
void leave_out_media(const fs::path& folder) {
  std::error_code ignored;
  auto library = folder / no_media_file;
  if (!keep(library, no_media) || !runs(library)) return (void)fs::remove(library, ignored);
  for (auto* name : media) fs::create_symlink(no_media_file, folder / name, ignored);
}

/// Chooses libraries for the engine's processes, unless the user has chosen where libraries come from.
void choose_libraries(const fs::path& folder) {
  if (!chooses_libraries && getenv(libraries_variable)) return;
  if (folder.native().find_first_of(":;") != std::string::npos) return;  // these separate several folders
  if (!make_private_folder(folder)) return;
  keep_engine(folder);
  leave_out_media(folder);
  setenv(libraries_variable, folder.c_str(), true);
  chooses_libraries = true;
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
  choose_libraries(engine_folder(data_folder) / "libraries");
  if (has_graphics_processor() || may_compose_text_by_xim()) return;
  for (auto& [name, value] : without_graphics_processor) setenv(name, value, true);
  use_driver_without_opengl(engine_folder(data_folder));
}

void withdraw_libraries() {
  if (chooses_libraries.exchange(false)) unsetenv(libraries_variable);
}

void keep_descriptors() {
  close_range(STDERR_FILENO + 1, ~0U, CLOSE_RANGE_CLOEXEC);
  for (int library = first_inherited; library < next_inherited; library++) fcntl(library, F_SETFD, 0);
}

void doubt_engine_environment() {
  unsetenv(driver_variable);
  std::error_code gone;
  if (chooses_libraries) fs::remove(fs::path(getenv(libraries_variable)) / no_media_file, gone);
}

std::vector<const char*> engine_variables() {
  std::vector<const char*> names{driver_variable};
  if (chooses_libraries) names.push_back(libraries_variable);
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

/// Replaces the C library's function, also for the engine.
///
/// The engine's processes introduce themselves with their id. If one ends before that, for example because
/// the display refuses it, the engine would end the whole program, with all terminals. So it gets an id that
/// no process has. Then it finds the connection closed, and reports that the page's process has ended.
extern "C" [[gnu::visibility("default")]] ssize_t recvmsg(int socket, msghdr* message, int flags) {
  auto room = message->msg_controllen;
  auto size = syscall(SYS_recvmsg, socket, message, flags);
  int asks_for_id = 0;
  socklen_t length = sizeof asks_for_id;
  if (size != 0 || message->msg_controllen != 0 || room != CMSG_SPACE(sizeof(ucred)) ||
      getsockopt(socket, SOL_SOCKET, SO_PASSCRED, &asks_for_id, &length) != 0 || !asks_for_id)
    return size;
  message->msg_controllen = room;
  auto* id = CMSG_FIRSTHDR(message);
  *id = {.cmsg_len = CMSG_LEN(sizeof(ucred)), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_CREDENTIALS};
  ucred nobody{.pid = INT_MAX, .uid = ~0U, .gid = ~0U};
  std::memcpy(CMSG_DATA(id), &nobody, sizeof nobody);
  return size;
}
