/*
 * Downloads, checks and installs releases at the request of pages. Download and install are
 * separate commands, and each repeats the checks of manifest, endpoint, signature and hash, so
 * neither relies on what the other found or on what a page claims.
 * update_verify_manifest_signature stores a signed manifest, update_prune_downloaded_artifacts
 * clears the download folder, and update_report_frontend_ready confirms that the current run
 * works. File work and hashing run on blocking threads, with the payload copied into each task.
 */
#include "update/commands.h"

#include <boost/url/parse.hpp>

#include "base/log.h"
#include "base/text.h"
#include "rt/threads.h"
#include "update/folder.h"
#include "update/manifest.h"
#include "update/release_service.h"
#include "update/release_signature.h"
#include "update/run_records.h"

namespace vostel::update {

/// The release that a page asks to download.
struct DownloadUpdatePayload {
  std::string endpoint;  ///< the release service's address for this version
  std::string expectedVersion, releaseId, expectedSha256;
};
// Boost.Describe knows only the members listed here, so a new field must be added to this list
// too.
BOOST_DESCRIBE_STRUCT(DownloadUpdatePayload, (), (endpoint, expectedVersion, releaseId, expectedSha256))

struct DownloadedUpdateArtifact {
  // The full path, which the page passes back as `artifactPath` to install the file.
  std::string path;
  uint64_t sizeBytes;
  std::string sha256;
};
BOOST_DESCRIBE_STRUCT(DownloadedUpdateArtifact, (), (path, sizeBytes, sha256))

struct DownloadedInstallUpdatePayload {
  std::string endpoint, expectedVersion, artifactPath, expectedSha256;
};
BOOST_DESCRIBE_STRUCT(DownloadedInstallUpdatePayload, (),
                      (endpoint, expectedVersion, artifactPath, expectedSha256))

struct InstalledUpdateVersions {
  // `version` is the release just installed, `currentVersion` that of the program still running.
  std::string version, currentVersion;
};
BOOST_DESCRIBE_STRUCT(InstalledUpdateVersions, (), (version, currentVersion))

namespace {

constexpr Log log{"vostel_lib::update::commands"};

// Asks the release service for the release of this version. Both download and install need it for
// the signature, which the page doesn't supply.
Task<Result<Release>> check_update_endpoint(const Program& program, wire::web::HttpsClient& https,
                                            std::string endpoint, std::string version) {
  // The request goes to the URL that results from this check, not to the page's text as it came.
  auto url = CO_TRY(pin_update_endpoint(program, endpoint, version));
  auto release = co_await find_release(https, std::move(url), std::move(version));
  if (!release)
    co_return fail_with("Failed to check updater endpoint: " + release.error().text, release.error());
  // The search can succeed without finding a release. The callers can't go on without one, so that
  // becomes an error here.
  if (!*release)
    co_return fail(ErrorKind::updateUnusable, "No eligible native update is currently available");
  // The first `*` opens the result, the second the optional in it.
  co_return std::move(**release);
}

// The version goes into the check along with the file, so the signature must fit both.
Result<void> check_signature(const Program& program, ByteView file, const Release& release) {
  auto signature =
      verify_release_signature(file, release.signature, release.version, program.publisher.updater_key);
  if (signature) return {};
  // The kind is `updateUnusable` whatever the cause; the cause remains only in the text.
  return fail(ErrorKind::updateUnusable,
              "signature_invalid: The update does not verify against this build's updater key: " +
                  signature.error().text);
}

/// A safe file name for a download, from the last part of its URL's path.
std::string file_name_of(std::string_view url) {
  auto parsed = boost::urls::parse_uri(url);
  // The path excludes any query. From "/v2/app.bin", whose last slash is at 3, the part from 4 on
  // is "app.bin". If the URL can't be parsed, the path is empty: rfind() returns npos, npos + 1
  // wraps to 0, and the empty text goes to safe_file_name() with the fallback "update.bin".
  std::string_view path = parsed ? std::string_view(parsed->encoded_path()) : "";
  return safe_file_name(path.substr(path.rfind('/') + 1), "update.bin");
}

// Writes the file to a folder of its own for each release id. Call this only after the signature
// and the hash were checked, as the log line says that they were.
Result<DownloadedUpdateArtifact> store(const Program& program, ByteView file, const Release& release,
                                       std::string_view release_id, std::string sha256) {
  // The id comes from the page, so it is turned into a plain file name before it becomes part of a
  // path.
  auto folder = downloads_folder(program.data_folder) / safe_file_name(release_id, "release");
  std::error_code error;
  fs::create_directories(folder, error);
  // A folder that exists already is no error, so a release can be downloaded again.
  if (error) return fail("Failed to create release download directory: " + error.message());
  auto path = folder / file_name_of(release.url);
  if (auto stored = write_file(path, file); !stored)
    return fail("Failed to store downloaded update: " + stored.error().reason);
  log.info("[Update] Downloaded and verified release {} to {}", release_id, path.native());
  return DownloadedUpdateArtifact{path.native(), file.size(), std::move(sha256)};
}

Task<Result<DownloadedUpdateArtifact>> update_download_artifact(const Program& program,
                                                                wire::web::HttpsClient& https,
                                                                DownloadUpdatePayload payload) {
  CO_TRY(require_updates(program));
  // This comes before any request: without a manifest that fits this version and hash, nothing is
  // downloaded.
  CO_TRY(co_await rt::run_blocking([&program, payload] {
    return verify_release_manifest(program, payload.expectedVersion, payload.expectedSha256);
  }));
  auto release =
      CO_TRY(co_await check_update_endpoint(program, https, payload.endpoint, payload.expectedVersion));
  auto file = co_await download_release(https, release);
  if (!file) co_return fail_with("Failed to download update: " + file.error().text, file.error());
  // Signature and hash are checked on the bytes in memory, and store() runs last, so a file that
  // fails either check never reaches the disk.
  co_return co_await rt::run_blocking(
      [&program, payload, release, file = std::move(*file)] -> Result<DownloadedUpdateArtifact> {
        TRY(check_signature(program, file, release));
        auto sha256 = TRY(verify_artifact_sha256(file, payload.expectedSha256));
        return store(program, file, release, payload.releaseId, std::move(sha256));
      });
}

/// Replaces the program's file with the release. The running program isn't affected.
Task<Result<InstalledUpdateVersions>> update_install_downloaded(const Program& program,
                                                                wire::web::HttpsClient& https,
                                                                DownloadedInstallUpdatePayload payload) {
  CO_TRY(require_updates(program));
  // Reads the file once. The checks and the installation below use these bytes, so a change to the
  // file on disk after this point has no effect. The path comes from the page and must lie in the
  // update folder before it is opened.
  auto file = CO_TRY(co_await rt::run_blocking([&program, payload] -> Result<Bytes> {
    TRY(verify_release_manifest(program, payload.expectedVersion, payload.expectedSha256));
    auto path = TRY(ensure_inside_update_dir(program.data_folder, payload.artifactPath));
    auto read = read_file(path, largest_release);
    if (!read)
      return fail(ErrorKind::updateUnusable, "Failed to read downloaded update: " + read.error().reason);
    return std::move(*read);
  }));
  // Asked again, since the download may have been long ago: a release that the service no longer
  // offers isn't installed.
  auto release =
      CO_TRY(co_await check_update_endpoint(program, https, payload.endpoint, payload.expectedVersion));
  // install() comes last, so any failed check leaves the program's file as it is.
  CO_TRY(co_await rt::run_blocking([&program, payload, release, file = std::move(file)] -> Result<void> {
    TRY(verify_artifact_sha256(file, payload.expectedSha256));
    TRY(check_signature(program, file, release));
    auto installed = install(program, file);
    if (!installed)
      return fail_with("Failed to install downloaded update: " + installed.error().text, installed.error());
    return {};
  }));
  co_return InstalledUpdateVersions{release.version, program.version};
}

/// Stores a manifest whose signature is valid. The result only says whether the signature is valid.
Task<Result<bool>> update_verify_manifest_signature(const Program& program, std::string message,
                                                    std::string signature, std::string keyId) {
  CO_TRY(require_updates(program));
  SignedReleaseManifest manifest{std::move(message), std::move(signature), std::move(keyId)};
  // An error means that the check couldn't be made and goes to the page as such; false means that
  // the signature doesn't fit.
  bool verified = CO_TRY(verify_manifest_signature(program.publisher.manifest_keys, manifest));
  if (!verified) co_return false;
  auto kept = co_await rt::run_blocking(
      [&program, manifest = std::move(manifest)] { return store_verified_manifest(program, manifest); });
  // Only a warning, because the page asked about the signature, and that is valid.
  if (!kept) log.warn("[Update] Verified manifest not kept: {}", kept.error().text);
  co_return true;
}

Task<Result<std::vector<std::string>>> update_prune_downloaded_artifacts(const Program& program,
                                                                         std::optional<std::string> keep) {
  std::optional<fs::path> kept;
  // Without `keep`, or if it is blank, no file is spared. A path outside the update folder fails
  // here, before anything is deleted.
  if (keep && !trimmed(*keep).empty())
    kept = CO_TRY(ensure_inside_update_dir(program.data_folder, trimmed(*keep)));
  co_return co_await rt::run_blocking(
      [&program, kept = std::move(kept)] { return prune_update_dir(program.data_folder, kept); });
}

/// Whether this build installs updates.
bool is_supported(const Program& program) { return require_updates(program).has_value(); }

/// Reports that the pages work. After three starts without this report, vostel goes back to the previous
/// release.
Task<> update_report_frontend_ready(RunConfirmation& run) {
  // `co_await` only fetches this coroutine's executor here; the report itself isn't awaited.
  run.report_frontend_ready(co_await rt::asio::this_coro::executor);
}

}  // namespace

void add_commands(bridge::Commands& commands) {
  // Only the main window may download, install or submit a manifest; the commands for all windows
  // are listed after these.
  commands.add("update_download_artifact", bridge::main_window, update_download_artifact, {"payload"});
  commands.add("update_install_downloaded", bridge::main_window, update_install_downloaded, {"payload"});
  commands.add("update_verify_manifest_signature", bridge::main_window, update_verify_manifest_signature,
               {"message", "signature", "keyId"});
  commands.add("update_prune_downloaded_artifacts", bridge::all_windows, update_prune_downloaded_artifacts,
               {"keep"});
  commands.add("update.is_supported", bridge::all_windows, is_supported);
  commands.add("update_report_frontend_ready", bridge::all_windows, update_report_frontend_ready);

  // The two commands left out return no Result, so they have no error to log.
  commands.add_error_log(log, "[Update] {command}: {error}",
                         {"update_download_artifact", "update_install_downloaded",
                          "update_verify_manifest_signature", "update_prune_downloaded_artifacts"});
}

}  // namespace vostel::update
