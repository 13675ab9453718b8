/*
 * Creates, lists and extracts archives on a remote host by sending scripts there to run. Each of
 * the three operations first checks its input, then probes the host for tools, picks the tool for
 * the format, and has prepare() put quoted values and names into a script that run() sends.
 * Nothing is kept between calls, so the probe is repeated for each operation. The capability flags
 * from the probe are what choose_python and choose_reader rely on, so they must be worked out for
 * the same privilege mode. A failing step ends the operation with its error.
 */
#include "sessions/archives/remote_archives.h"

#include <charconv>
#include <ranges>

#include "base/embedded.h"
#include "base/random.h"
#include "base/text.h"
#include "connect/programs/remote_command.h"
#include "sessions/root/host_command.h"
#include "sessions/root/root_scripts.h"

namespace vostel::sessions {
namespace {

// #embed adds no terminating zero, so these arrays are not C strings; they are read through
// embedded().
constexpr char probe_sh[] = {
#embed "probe.sh"
};
constexpr char create_sh[] = {
#embed "create.sh"
};
constexpr char stage_sh[] = {
#embed "stage.sh"
};
constexpr char publish_sh[] = {
#embed "publish.sh"
};
constexpr char pack_py[] = {
#embed "pack.py"
};
constexpr char unpack_sh[] = {
#embed "unpack.sh"
};
constexpr char unzip_py[] = {
#embed "unzip.py"
};

/// An account that doesn't exist. It makes the scripts treat all files as other accounts' when the user
/// signed in as root.
constexpr uint32_t nobody = UINT32_MAX;

// Goes by the session's mode, not by the uid that the probe reports: someone signed in as uid 0
// without the elevated mode is treated as an ordinary user here.
bool acts_as_root(const FileSession& session) {
  return session.state().privilegeMode == PrivilegeMode::elevated;
}

// Returns only the error half, which converts to an ArchiveResult of whatever type the caller
// returns.
std::unexpected<ArchiveError> unavailable(std::string text) {
  return std::unexpected(ArchiveError(std::move(text)));
}

// Reports text that can't be quoted as invalid input, so that it isn't taken for a failure of the
// host.
SftpError unquotable(Error error) { return {SftpError::Kind::invalid_input, std::move(error.text)}; }

/// Returns a script with these values assigned to its variables, and with these names as its arguments.
using Values = std::initializer_list<std::pair<std::string_view, std::string_view>>;
// The script and values are views, often of temporaries made in the call. This must stay an
// ordinary function, not a coroutine, so that they are still alive when it reads them.
SftpResult<std::string> prepare(std::string_view script, Values values,
                                const std::vector<std::string>& names = {}) {
  // With no names the line is just "set --", which leaves the script without arguments. With two
  // names they become $1 and $2. The "--" keeps a name that starts with a dash from being read as
  // an option of set.
  std::string arguments = "set --";
  for (auto& name : names) {
    auto quoted = connect::posix_quote(name);
    if (!quoted) return std::unexpected(unquotable(std::move(quoted.error())));
    arguments += " " + *quoted;
  }
  // The "set" line goes in front of the script, so that the arguments are in place before its
  // first command.
  auto whole = connect::with_values(arguments.append("\n").append(script), values);
  if (!whole) return std::unexpected(unquotable(std::move(whole.error())));
  return std::move(*whole);
}

// Making

constexpr std::string_view root_needs =
    "Creating an archive as root needs Python 3 on the host, or tar and gzip (zip for ZIP) with /proc on "
    "Linux.";
constexpr std::string_view nothing_archived =
    "Nothing was archived: as root, files of another account are left out when they have more than one hard "
    "link or, on a host that lets accounts hard-link files they do not own, when they are in a folder other "
    "accounts can change; so is what is no file, folder or link.";

/// Returns the Python that creates an archive on the host, or nothing if the host's own tools do.
ArchiveResult<std::string> choose_python(ArchiveFormat format, const ArchiveCapabilities& can,
                                         const FileSession& session) {
  bool zip = format == ArchiveFormat::zip, as_root = acts_as_root(session);
  // These flags already account for root, because parse_archive_probe was given the same mode.
  if (!(zip ? can.canCreateZip : can.canCreateTarGz)) {
    if (as_root) return unavailable(missing_tools(root_needs, "create it", !session.root_access()));
    return unavailable(
        fmt::format("Remote {} creation is unavailable on this host.", zip ? "ZIP" : "tar.gz"));
  }
  // zip reports success for a damaged file, of which it stores what it can read.
  if (can.python3 && (zip || as_root)) return "python3";
  // An empty result means the host's own tools. A tar.gz for an ordinary user gets it even where
  // Python 3 exists. "python" is returned only for a ZIP on a host with neither python3 nor zip;
  // as root that can't happen, since without python3 the ZIP flag requires zip.
  return zip && !can.zip ? "python" : "";
}

/// Returns the folder's path without repeated slashes, or nothing if it is relative or has "." or ".." in it.
std::optional<std::string> normalize_archive_base_dir(std::string_view path) {
  // A path of slashes alone, such as "///", has no last name to split off, so it is answered
  // before parsing.
  if (path.starts_with('/') && path.find_first_not_of('/') == path.npos) return "/";
  auto parsed = parse_root_path(path);
  if (!parsed) return std::nullopt;
  // The root parent is dropped to avoid a double slash: "/" and "srv" give "/srv", while "/srv"
  // and "data" give "/srv/data".
  return (parsed->parent == "/" ? "" : parsed->parent) + "/" + parsed->name;
}

// Reading

/// How a host can read an archive.
struct ReadingTool {
  std::string_view tool;         ///< "tar", "unzip", or a Python
  std::string_view filter = {};  ///< tar's option
};

// Ties a packing to tar's option for it and to the flag that says whether the host can read it, so
// that choose_reader needs no branch for each.
struct TarKind {
  Packing packing;
  std::string_view filter;
  bool ArchiveCapabilities::* able;
};
// A packing without a row here is treated as ZIP by choose_reader.
constexpr TarKind tar_kinds[] = {
    {Packing::none, "", &ArchiveCapabilities::canExtractTar},
    {Packing::gzip, "-z", &ArchiveCapabilities::canExtractTarGz},
    {Packing::bzip2, "-j", &ArchiveCapabilities::canExtractTarBz2},
    {Packing::xz, "-J", &ArchiveCapabilities::canExtractTarXz},
};

/// The characters that unzip reads as a pattern, even in the archive's own path.
constexpr std::string_view unzip_wildcards = "*?[\\";

/// `action` is "listing" or "extraction".
ArchiveResult<ReadingTool> choose_reader(const ArchiveKind& kind, std::string_view path,
                                         const ArchiveCapabilities& can, std::string_view action) {
  // A matching row returns either a reader or an error, so tar archives never reach the ZIP
  // choices below.
  for (auto& tar : tar_kinds) {
    if (tar.packing != kind.packing) continue;
    if (can.*tar.able) return ReadingTool{"tar", tar.filter};
    return unavailable(fmt::format("Remote {} {} is unavailable on this host.", kind.name, action));
  }
  // unzip changes the accents in names from Windows, and busybox's doesn't notice all damage.
  if (can.python3) return ReadingTool{"python3"};
  // The whole path is checked, folders included. For "/srv/a[1].zip" on a host without python3,
  // unzip is passed over and python is used if present; otherwise the error below explains why.
  if (can.unzip && path.find_first_of(unzip_wildcards) == path.npos) return ReadingTool{"unzip"};
  if (can.python) return ReadingTool{"python"};
  // Reached with unzip present only when the path has wildcard characters, so this message fits
  // and the general one below doesn't.
  if (can.unzip)
    return unavailable(
        "unzip on this host would read the wildcard characters (*, ?, [ or \\) in this archive's path as a "
        "pattern and could open other archives. Rename the archive or its folder, or install Python 3 on the "
        "host.");
  return unavailable(fmt::format("Remote ZIP {} is unavailable on this host.", action));
}

// Serves both listing and extraction; the "task" value tells them apart. The shell runs the parts
// in this order, so unpack.sh comes last, after what it may build on.
std::string unpack_script() {
  return std::string(guards_script).append(embedded(publish_sh)).append(embedded(unpack_sh));
}

/// Runs one of our scripts on the host and returns its output.
Task<ArchiveResult<std::string>> run(std::shared_ptr<FileSession> session, SftpResult<std::string> script,
                                     std::string label, HostCommand how = {}) {
  // Takes the script as a result so that prepare() can be passed directly: if quoting failed, the
  // error is returned here and nothing is run on the host.
  co_return CO_TRY(
      co_await run_on_host(std::move(session), CO_TRY(std::move(script)), std::move(label), how));
}

std::vector<ArchiveEntry> parse_listing(std::string_view output, bool is_zip) {
  std::vector<ArchiveEntry> entries;
  for (auto part : std::views::split(output, '\n')) {
    std::string path(part.begin(), part.end());
    // The newline that ends the output leaves an empty last part, which is not an entry.
    if (path.empty()) continue;
    // Some Windows programs write backslashes.
    if (is_zip) std::ranges::replace(path, '\\', '/');
    // Tested after the replacement, so "docs\" in a ZIP counts as the folder "docs/". It must also
    // come before the path is moved into the entry below.
    bool is_folder = path.ends_with('/');
    entries.push_back({{std::move(path)}, is_folder});
  }
  return entries;
}

}  // namespace

// Reads lines of the form key=value. Lines without "=" and unknown keys are ignored, and a tool
// that isn't mentioned counts as absent.
ArchiveProbe parse_archive_probe(std::string_view output, bool as_root) {
  ArchiveProbe probe;
  auto& can = probe.can;
  // The pointers lead into the probe being filled, so one loop can set the flags by name.
  const std::pair<std::string_view, bool*> flags[] = {
      {"tar", &can.tar},         {"gzip", &can.gzip},     {"bzip2", &can.bzip2},
      {"xz", &can.xz},           {"zip", &can.zip},       {"unzip", &can.unzip},
      {"python3", &can.python3}, {"python", &can.python}, {"proc", &probe.proc}};
  for (auto part : std::views::split(output, '\n')) {
    std::string_view line(part);
    size_t equals = line.find('=');
    if (equals == line.npos) continue;
    auto key = trimmed(line.substr(0, equals)), value = trimmed(line.substr(equals + 1));
    for (auto [name, flag] : flags)
      if (key == name) *flag = value == "1";
    if (key == "uid") {
      uint32_t uid;
      // The uid counts only if the entire value is a number that fits 32 bits: "1000" is kept,
      // while "1000x", "-1", an empty value and "4294967296" leave it unset.
      auto read = std::from_chars(value.data(), value.data() + value.size(), uid);
      bool whole = read.ec == std::errc() && read.ptr == value.data() + value.size();
      probe.uid = whole ? std::optional(uid) : std::nullopt;
    }
  }
  bool any_python = can.python3 || can.python;
  // Root's rule is stricter: "python" alone doesn't count, and zip needs /proc. A host with only
  // zip and no /proc can create a ZIP for an ordinary user but not for root.
  can.canCreateZip = as_root ? can.python3 || (can.zip && probe.proc) : can.zip || any_python;
  can.canExtractZip = can.unzip || any_python;
  can.canExtractTar = can.tar;
  can.canExtractTarGz = can.tar && can.gzip;
  can.canExtractTarBz2 = can.tar && can.bzip2;
  can.canExtractTarXz = can.tar && can.xz;
  // Uses canExtractTarGz, so it must come after that is set.
  can.canCreateTarGz = as_root ? can.python3 || (can.canExtractTarGz && probe.proc) : can.canExtractTarGz;
  return probe;
}

Task<SftpResult<ArchiveProbe>> probe_archive_capabilities(std::shared_ptr<FileSession> session) {
  // Runs as the login user even in elevated mode, so that the uid is that of the account signed
  // in, not root's. The session is copied rather than moved because it is needed again below.
  auto output = CO_TRY(co_await run_on_host(session, std::string(embedded(probe_sh)),
                                            "probe_archive_capabilities", {.as_login_user = true}));
  co_return parse_archive_probe(output, acts_as_root(*session));
}

Task<ArchiveResult<void>> create_remote_archive(std::shared_ptr<FileSession> session, std::string folder,
                                                std::vector<std::string> names, std::string archive_name,
                                                std::string format_name) {
  // The format, name and folder are checked before the host is contacted, so bad input costs no
  // round trip.
  auto format = CO_TRY(archive_format(format_name));
  auto name = CO_TRY(validate_archive_name(format, archive_name));
  auto parent = normalize_archive_base_dir(folder);
  if (!parent)
    co_return std::unexpected(
        SftpError(SftpError::Kind::invalid_input,
                  "Creating an archive needs an absolute folder without '.' or '..': " + folder));
  auto probe = CO_TRY(co_await probe_archive_capabilities(session));
  auto python = CO_TRY(choose_python(format, probe.can, *session));

  std::string session_uid;
  // Empty outside elevated mode. In it, a session with root_access() passes the probed uid, such
  // as "1000", or nobody if that was unreadable; one without it passes nobody, "4294967295".
  if (acts_as_root(*session))
    session_uid = std::to_string(session->root_access() ? probe.uid.value_or(nobody) : nobody);
  // Keeps a name that starts with a dash from being read as an option: "-v" becomes "./-v".
  for (auto& source : names) source.insert(0, "./");
  auto script = std::string(enter_folder_script).append(guards_script);
  script.append(embedded(publish_sh)).append(embedded(stage_sh)).append(embedded(create_sh));
  // The "tmp" and "q" names are made anew for each call, so that two runs in the same folder don't
  // share them. "name" is the validated name, not the one passed in.
  CO_TRY(co_await run(session,
                      prepare(script,
                              {{"parent", *parent},
                               {"folder_moved", folder_moved},
                               {"name", name},
                               {"tmp", random_hex("./.vostel-archive-")},
                               {"q", random_hex(".vostel-archive-")},
                               {"format", format == ArchiveFormat::zip ? "zip" : "tar_gz"},
                               {"python", python},
                               {"python_program", std::string(ownership_program).append(embedded(pack_py))},
                               {"session_uid", session_uid},
                               {"missing_tools", root_needs},
                               {"nothing_archived", nothing_archived}},
                              names),
                      "create_archive"));
  co_return ArchiveResult<void>();
}

Task<ArchiveResult<std::vector<ArchiveEntry>>> list_remote_archive(std::shared_ptr<FileSession> session,
                                                                   std::string path) {
  auto kind = CO_TRY(archive_kind(path));
  auto probe = CO_TRY(co_await probe_archive_capabilities(session));
  auto reader = CO_TRY(choose_reader(kind, path, probe.can, "listing"));
  // Relative paths are accepted here, unlike for extraction. The prefix adds no wildcard, so the
  // reader chosen above still fits.
  if (!path.starts_with('/')) path.insert(0, "./");  // otherwise it may look like an option
  auto output = CO_TRY(co_await run(session,
                                    prepare(unpack_script(), {{"task", "list"},
                                                              {"tool", reader.tool},
                                                              {"filter", reader.filter},
                                                              {"archive", path},
                                                              {"python_program", embedded(unzip_py)}}),
                                    "list_archive_contents", {.stops = true}));
  co_return parse_listing(output, kind.packing == Packing::zip);
}

Task<ArchiveResult<void>> extract_remote_archive(std::shared_ptr<FileSession> session, std::string path,
                                                 std::string destination) {
  // Splits the destination into the parent folder and the new folder's name, which the script
  // receives separately. No result means the destination is unusable, and the operation ends
  // before the probe.
  auto target = parse_root_path(destination);
  if (!path.starts_with('/') || !target)
    co_return std::unexpected(
        SftpError(SftpError::Kind::invalid_input, "Archive extraction needs absolute remote paths."));
  auto kind = CO_TRY(archive_kind(path));
  auto probe = CO_TRY(co_await probe_archive_capabilities(session));
  auto reader = CO_TRY(choose_reader(kind, path, probe.can, "extraction"));
  // "folder_moved" is filled only in elevated mode here, whereas creation passes it in both modes.
  CO_TRY(co_await run(session,
                      prepare(unpack_script(), {{"task", "extract"},
                                                {"tool", reader.tool},
                                                {"filter", reader.filter},
                                                {"archive", path},
                                                {"parent", target->parent},
                                                {"folder_moved", acts_as_root(*session) ? folder_moved : ""},
                                                {"name", target->name},
                                                {"q", random_hex(".vostel-archive-")},
                                                {"stem", stem_of(path, kind)},
                                                {"python_program", embedded(unzip_py)}}),
                      "extract_archive"));
  co_return ArchiveResult<void>();
}

}  // namespace vostel::sessions
