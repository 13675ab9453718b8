/*
 * Finds the program file, tests whether it may be replaced, and replaces it. install writes the
 * release beside the old file, lets the loader resolve its libraries, copies owner and
 * permissions, and then renames it over the old file. Both lie in one folder, so the rename swaps
 * them in one step, and a failure before it leaves the old program in place.
 */
#include "update/program.h"

#include <dlfcn.h>
#include <fmt/ranges.h>
#include <glib.h>
#include <sys/auxv.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <regex>
#include <set>

namespace vostel::update {
namespace {

/// Removes the files of interrupted installations, each of which is as large as the program.
void remove_unfinished(const fs::path& beside) {
  for (auto& path : paths_in(beside.parent_path()))
    if (target_of_unfinished(path) == beside) ::unlink(path.c_str());
}

/// Asks the loader of this process to load a program and all libraries that it needs, without running it. A
/// release that can't start couldn't roll itself back.
Result<void> require_loadable(const fs::path& file) {
  // AT_BASE is the address at which this process's loader is mapped, and dladdr turns it into the
  // loader's path.
  Dl_info loader{};
  ::dladdr(reinterpret_cast<void*>(::getauxval(AT_BASE)), &loader);
  const char* command[] = {loader.dli_fname, file.c_str(), nullptr};
  // With this variable set, the glibc loader lists the libraries and exits, as it does for ldd.
  auto** environment = g_environ_setenv(g_get_environ(), "LD_TRACE_LOADED_OBJECTS", "1", true);
  char *found = nullptr, *troubles = nullptr;
  int status = 0;
  bool began = g_spawn_sync(nullptr, const_cast<char**>(command), environment, G_SPAWN_DEFAULT, nullptr,
                            nullptr, &found, &troubles, &status, nullptr);
  auto said = std::string(found ? found : "") + (troubles ? troubles : "");
  g_strfreev(environment);
  g_free(found);
  g_free(troubles);

  // The first form gives "libfoo.so.1"; the second gives "libc.so.6 (GLIBC_2.38)", with any folder
  // before the name dropped. The set below names a library once even if it is reported several
  // times.
  static const std::regex absent(R"(\t(\S+) => not found|([^/\s]+): version `(\S+)' not found)");
  std::set<std::string> names;
  for (std::sregex_iterator each(said.begin(), said.end(), absent), end; each != end; ++each)
    names.insert((*each)[1].matched ? (*each)[1].str()
                                    : fmt::format("{} ({})", (*each)[2].str(), (*each)[3].str()));
  if (!names.empty())
    return fail(fmt::format("It requires libraries that this computer lacks: {}", fmt::join(names, ", ")));
  if (!began || status != 0) return fail("This computer cannot run it.", std::move(said));
  return {};
}

}  // namespace

fs::path running_file() {
  std::error_code unknown;
  return fs::read_symlink("/proc/self/exe", unknown);
}

Result<void> require_updates(const Program& program) {
  if (program.publisher.updater_key.empty() || program.publisher.manifest_keys.empty())
    return fail("This build of vostel cannot be updated: it has no keys to verify updates with.");
  // A rename changes the folder, not the old file, so write access is asked of the folder.
  if (::access(program.file.c_str(), F_OK) != 0 || ::access(program.file.parent_path().c_str(), W_OK) != 0)
    return fail(fmt::format(
        "vostel does not have permission to replace its program file {}. Update it the way you installed it.",
        program.file.native()));
  return {};
}

Result<void> install(const Program& program, ByteView release) {
  // Reads errno when called, so it has to run before another call changes it; below, the error is
  // made before unlink for that reason.
  auto failed = [] { return fail(std::strerror(errno)); };
  struct stat old;
  if (::stat(program.file.c_str(), &old) != 0) return failed();

  fs::path beside = program.file;
  beside += ".update";
  remove_unfinished(beside);
  TRY(write_file(beside, release, 0700));
  // A script has no libraries of its own for the loader to resolve, so it skips that test.
  bool is_script = as_text(release).starts_with("#!");
  if (auto loadable = is_script ? Result<void>() : require_loadable(beside); !loadable) {
    ::unlink(beside.c_str());
    return loadable;
  }
  // Only root can change a file's owner. For other users, the new file belongs to them.
  if ((::chown(beside.c_str(), old.st_uid, old.st_gid) != 0 && errno != EPERM) ||
      ::chmod(beside.c_str(), old.st_mode & 0777) != 0 ||
      ::rename(beside.c_str(), program.file.c_str()) != 0) {
    auto error = failed();
    ::unlink(beside.c_str());
    return error;
  }
  // The new name is recorded in the folder, so the folder is flushed as well.
  flush_folder(program.file.parent_path());
  return {};
}

}  // namespace vostel::update
