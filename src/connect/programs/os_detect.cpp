/*
 * Finds out which system a host runs by executing a probe command over SSH and parsing what it
 * prints. The POSIX probe goes first, and the Windows one follows only if the first printed
 * nothing but whitespace. In the POSIX output, the marker separates the os-release text from the
 * kernel's name and release, which can override os-release or stand in for it. Texts from the host
 * pass through os_info() before they are returned, so they obey the rules for stored entries.
 */
#include "connect/programs/os_detect.h"

#include <algorithm>
#include <array>
#include <map>
#include <ranges>

#include "base/log.h"
#include "base/text.h"
#include "connect/host_words.h"
#include "rt/race.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::os_detect"};

using vault::OsInfo;

// Applies separately to opening the channel and to reading, so these two steps of one probe can
// take up to 10 seconds together.
constexpr std::chrono::seconds probe_limit{5};
constexpr size_t most_output = 16'384;

constexpr std::string_view marker = "__VOSTEL_UNAME__";
// The first echo puts the marker on a line of its own even if os-release lacks a final line break.
// The semicolons let the marker and uname follow when neither file exists, so a host with a
// working sh doesn't get the Windows probe.
constexpr std::string_view posix_probe =
    "sh -c 'cat /etc/os-release 2>/dev/null || cat /usr/lib/os-release 2>/dev/null; echo; echo "
    "__VOSTEL_UNAME__; uname -sr 2>/dev/null'";
constexpr std::string_view windows_probe = "cmd /c ver";

/// Systems that are identified by their kernel's release, even if they have an os-release.
struct Appliance {
  std::string_view id, name;
  // Receives the release in lower case, so patterns must be in lower case too. The first row that
  // matches wins.
  bool (*matches)(std::string_view release);
};
constexpr auto appliances = std::to_array<Appliance>({
    {"proxmox", "Proxmox VE",
     [](auto release) { return release.ends_with("-pve") || release.contains("-pve-"); }},
    {"truenas", "TrueNAS", [](auto release) { return release.contains("truenas"); }},
    {"unraid", "Unraid", [](auto release) { return release.contains("unraid"); }},
});

/// Systems without an os-release, by the beginning of their kernel's name.
struct Kernel {
  std::string_view kernel, id, name;
  // For kernel names that continue with a variant or version, as "MINGW64_NT-10.0". Other rows
  // must match the whole name.
  bool is_prefix = false;
};
constexpr auto kernels = std::to_array<Kernel>({
    {"AIX", "aix", "AIX"},
    {"SunOS", "illumos", "illumos"},
    {"Haiku", "haiku", "Haiku"},
    {"Linux", "linux", "Linux"},
    {"Darwin", "macos", "macOS"},
    {"NetBSD", "netbsd", "NetBSD"},
    {"FreeBSD", "freebsd", "FreeBSD"},
    {"OpenBSD", "openbsd", "OpenBSD"},
    {"DragonFly", "dragonfly", "DragonFly BSD"},
    {"MINGW", "windows", "Windows", true},
    {"MSYS_NT", "windows", "Windows", true},
    {"CYGWIN_NT", "windows", "Windows", true},
});

/// Checks a host's texts by the same rules as the texts in a stored entry.
std::optional<OsInfo> os_info(std::string_view id, std::string_view id_like, std::string_view name,
                              std::string_view version, std::string_view pretty_name) {
  return vault::os_info_from_json(json::object{
      {"id", id}, {"idLike", id_like}, {"name", name}, {"version", version}, {"prettyName", pretty_name}});
}

/// Removes the text up to and including the first of these characters from `rest`, and returns it without
/// that character.
std::string_view take_until(std::string_view& rest, std::string_view ends) {
  // Both limits handle text without any of the characters: all of it is taken, and `rest` becomes
  // empty. With "=", "a=b=c" gives "a" and leaves "b=c".
  size_t end = std::min(rest.find_first_of(ends), rest.size());
  auto taken = rest.substr(0, end);
  rest.remove_prefix(std::min(end + 1, rest.size()));
  return taken;
}

std::string unquoted(std::string_view value) {
  // The size is checked because a single quote character would otherwise count as both the opening
  // and the closing one.
  if (value.size() < 2 || value.front() != value.back() || (value.front() != '"' && value.front() != '\''))
    return std::string(value);
  auto inner = value.substr(1, value.size() - 2);
  if (value.front() == '\'') return std::string(inner);
  std::string plain;
  for (size_t i = 0; i < inner.size(); ++i) {
    // As in a shell's double quotes, a backslash disappears only before these four characters. So
    // \$ becomes $, while \n keeps both of its characters.
    if (inner[i] == '\\' && i + 1 < inner.size() && std::string_view("\"$\\`").contains(inner[i + 1])) ++i;
    plain += inner[i];
  }
  return plain;
}

std::map<std::string_view, std::string> read_members(std::string_view text) {
  // The keys are views into `text`, which must therefore outlive the map. The values are copies.
  std::map<std::string_view, std::string> members;
  while (!text.empty()) {
    auto line = trimmed(take_until(text, "\n"));
    if (line.starts_with('#') || !line.contains('=')) continue;
    auto key = take_until(line, "=");
    bool is_name = std::ranges::all_of(
        key, [](char c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_'; });
    // Keys with other characters, such as lower-case letters or spaces, are skipped, which drops
    // most stray lines of a login banner. If a key occurs twice, the last value stays.
    if (!key.empty() && is_name) members[key] = unquoted(trimmed(line));
  }
  return members;
}

/// Returns the appliance that has this kernel. `base` is the system that os-release names.
std::optional<OsInfo> find_appliance(std::string release, const OsInfo& base) {
  std::ranges::transform(release, release.begin(), ascii_lower);
  auto found = std::ranges::find_if(appliances, [&](auto& appliance) { return appliance.matches(release); });
  if (found == appliances.end()) return {};
  auto& below = base.prettyName ? base.prettyName : base.name;
  std::string pretty(found->name);
  // A Debian base with the release "6.8.12-1-pve" gives "Proxmox VE (...)" with Debian's own name
  // in the parentheses. The plain "linux" base is left out, as it would add nothing.
  if (below && base.id != "linux") pretty += " (" + *below + ")";
  return os_info(found->id, base.id, found->name, {}, pretty);
}

/// Runs a command, and returns its output until it has ended, is silent for too long, or has printed enough.
Task<Result<std::string>> detect_remote_os(wire::ssh::Connection& connection, std::string_view command) {
  // The outer result is empty if time ran out, and the inner one holds the error if the host
  // refused, so both must be checked.
  auto channel = co_await rt::within(probe_limit, connection.open_session());
  if (!channel) co_return fail("The host did not open a channel in time");
  if (!*channel) co_return fail("Could not open a channel: " + channel->error().with_causes());
  auto asked = co_await (**channel)->request_exec(std::string(command));
  if (!asked) co_return fail("Could not ask the host: " + asked.error().with_causes());

  std::string output;
  // Writes into the caller's string, so that whatever arrived before the limit is still there if
  // reading is cut short.
  auto read = [](wire::ssh::Channel& channel, std::string& output) -> Task<> {
    if (!co_await channel.answered()) co_return;
    while (output.size() < most_output) {
      auto event = co_await channel.next();
      if (!event || std::holds_alternative<wire::ssh::EndOfOutput>(*event) ||
          std::holds_alternative<wire::ssh::ChannelClosed>(*event))
        co_return;
      auto* piece = std::get_if<wire::ssh::Output>(&*event);
      if (piece && piece->source == wire::ssh::Output::standard) output += as_text(piece->bytes);
    }
    // Reached only when the loop ends by size, so this can only shorten. With 16,000 bytes and a
    // further piece of 1,000, the last 616 are dropped.
    output.resize(most_output);
  };
  if (!co_await rt::within(probe_limit, read(***channel, output)))
    log.debug("[OsDetect] The probe did not finish in time; reading what came");
  co_return valid_text(std::move(output));
}

}  // namespace

std::optional<OsInfo> parse_os_release(std::string_view output) {
  size_t end = output.find(marker);
  // Without a marker, the kernel's name stays empty and matches no row, and the whole output is
  // read as os-release.
  auto uname = trimmed(end == output.npos ? "" : output.substr(end + marker.size()));
  auto release = take_until(uname, "\n");
  // "Linux 6.1.0-18-amd64" gives the kernel "Linux" and leaves "6.1.0-18-amd64" as the release.
  auto kernel = take_until(release, " \t\r");
  release = trimmed(release);

  auto members = read_members(output.substr(0, end));
  // Missing members are added as empty strings. std::map doesn't move its entries when it grows,
  // so the views of earlier arguments stay valid.
  if (auto base = os_info(members["ID"], members["ID_LIKE"], members["NAME"], members["VERSION_ID"],
                          members["PRETTY_NAME"])) {
    auto appliance = find_appliance(std::string(release), *base);
    return appliance ? appliance : base;
  }
  auto known = std::ranges::find_if(kernels, [&](auto& row) {
    return row.is_prefix ? kernel.starts_with(row.kernel) : kernel == row.kernel;
  });
  if (known == kernels.end()) return {};
  bool is_linux = known->id == "linux";
  // On Linux the release is that of the kernel, not of the system, so no version is given. For the
  // others it serves as the version, as "14.0-RELEASE" on FreeBSD.
  auto system = os_info(known->id, {}, known->name, is_linux ? "" : release, known->name);
  auto appliance = is_linux ? find_appliance(std::string(release), *system) : std::nullopt;
  return appliance ? appliance : system;
}

std::optional<OsInfo> parse_windows_ver(std::string_view output) {
  constexpr std::string_view before_version = "[Version ";
  while (!output.empty()) {
    auto line = trimmed(take_until(output, "\n"));
    if (!line.starts_with("Microsoft Windows")) continue;
    std::string_view version;
    if (size_t start = line.find(before_version); start != line.npos) {
      auto rest = line.substr(start + before_version.size());
      // Only a closed bracket counts, so output that was cut off doesn't yield half a version.
      // "[Version 10.0.19045.3803]" gives "10.0.19045.3803".
      if (rest.contains(']')) version = trimmed(take_until(rest, "]"));
    }
    return os_info("windows", {}, "Windows", version, fmt::format("Windows {}", version));
  }
  return {};
}

Task<Result<record::Nullable<OsInfo>>> detect_os(wire::ssh::Connection& connection, std::string session_id) {
  auto output = CO_TRY(co_await detect_remote_os(connection, posix_probe));
  auto found = parse_os_release(output);
  if (found) {
    log.info("[OsDetect] Session {} runs {} ({})", session_id, found->id, found->version.value_or("-"));
  } else if (!trimmed(output).empty()) {
    log.info("[OsDetect] Session {}: no system found", session_id);
  } else {
    found = parse_windows_ver(CO_TRY(co_await detect_remote_os(connection, windows_probe)));
    log.info("[OsDetect] Session {}: {}", session_id, found ? found->id : "no system found");
  }
  if (!found) co_return record::Nullable<OsInfo>();
  co_return record::Nullable<OsInfo>(std::move(*found));
}

}  // namespace vostel::connect
