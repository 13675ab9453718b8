/*
 * Runs the updater's commands against a local release service and a temporary folder that holds
 * the program file and its updates. A normal update stores a signed manifest first, then downloads
 * the file that the service announces, and finally installs it over the program file. Each test
 * breaks one link of that chain, such as a signature, checksum, path or server answer, and expects
 * an exact refusal with the old program still in place. Others cover redirects, size limits and
 * the removal of old downloads.
 */
#include "update/commands.h"

#include <gmock/gmock.h>

#include "support/command_test.h"
#include "support/must.h"
#include "support/release_service.h"
#include "support/temp_folder.h"
#include "update/release_service.h"
#include "update/run_records.h"

namespace vostel::update {
namespace {

using namespace std::chrono_literals;
using test::must;
using testing::HasSubstr;
using Manner = test::WebServer::Answer::Manner;

constexpr std::string_view old_release = "the running program", new_release = "#!/bin/a-new-program";

// The members depend on each other in the order of their declaration: the program needs the folder
// and the service's publisher, the client needs the service's certificate, and the confirmation
// needs the program. The constructor leaves release 1.3.0 published and its manifest stored, so a
// test can download at once.
class Updates : public test::CommandTest {
 protected:
  Updates() {
    must(write_file(program.file, as_bytes(old_release), 0755));
    commands.share(program);
    commands.share(https);
    commands.share(run_confirmation);
    add_commands(commands);
    service.publish("1.3.0", std::string(new_release));
    keep_manifest("1.3.0", new_release);
  }

  // Has the command verify and store a manifest for `file`. A download is refused unless a stored
  // manifest names its version and checksum.
  void keep_manifest(std::string_view version, std::string_view file) {
    EXPECT_EQ(call("update_verify_manifest_signature", service.manifest(version, file)), true);
  }

  /// The arguments that a page sends, with `changes` to their members.
  json::object download_payload(json::object changes = {}) {
    json::object payload{{"endpoint", endpoint("targetVersion=1.3.0")},
                         {"expectedVersion", "1.3.0"},
                         {"releaseId", "r/1"},
                         {"expectedSha256", crypto::sha256_hex(as_bytes(new_release))}};
    for (auto& [key, value] : changes) payload[key] = value;
    return {{"payload", payload}};
  }
  // One placeholder is written plainly and the other percent-encoded, because the updater must
  // fill in both forms.
  std::string endpoint(std::string query) {
    return release_check_url(program.publisher) + "?" + query +
           "&target={{target}}&currentVersion=%7B%7Bcurrent_version%7D%7D";
  }
  // The installation gets the same members as the download, with the path of the file instead of
  // the release id.
  json::object install_payload(std::string_view path) {
    auto payload = download_payload({{"artifactPath", path}});
    payload["payload"].as_object().erase("releaseId");
    return payload;
  }

  std::string running() { return std::string(as_text(must(read_file(program.file)))); }
  bool downloaded_anything() { return fs::exists(folder / "updates/pending"); }

  test::TempFolder folder;
  test::ReleaseService service;
  Program program{"1.2.0+5", folder / "vostel", folder.path(), service.publisher()};
  // The short limit lets the test of a silent server fail after three seconds.
  wire::web::HttpsClient https{{.silence_limit = 3s, .trusted_certificate = service.certificate()}};
  RunConfirmation run_confirmation{program};
};

TEST_F(Updates, DownloadAndReplaceTheProgram) {
  auto artifact = call("update_download_artifact", download_payload());
  std::string path(artifact.at("path").as_string());
  // The slash in the release id "r/1" became an underscore, so the id can't add a folder level.
  EXPECT_EQ(path, folder / "updates/pending/r_1/vostel_201.3.0");
  EXPECT_EQ(artifact.at("sizeBytes"), new_release.size());
  EXPECT_EQ(running(), old_release);
  // The plus sign of "1.2.0+5" has to be sent as %2B, since a plain one in a query can be read as
  // a space.
  EXPECT_THAT(service.requests().front(), HasSubstr("&target=linux&currentVersion=1.2.0%2B5"));

  must(write_file(folder / "vostel.update.new-0123", {}));  // left by an interrupted installation
  // The system can't follow ".." through a file, so this path works only if it is normalized as
  // text before the file is opened. It then names the downloaded file again.
  EXPECT_EQ(call("update_install_downloaded", install_payload(path + "/../vostel_201.3.0")),
            json::value({{"version", "1.3.0"}, {"currentVersion", "1.2.0+5"}}));
  EXPECT_EQ(running(), new_release);
  EXPECT_EQ(fs::status(program.file).permissions(), fs::perms(0755));
  EXPECT_FALSE(fs::exists(folder / "vostel.update.new-0123"));
}

TEST_F(Updates, AreRejectedUnlessTheirPublisherSignedThem) {
  // The signature is made for `file`, whatever the service really sends, so a case can let the two
  // differ.
  auto signed_as = [&](std::string_view file, std::string comment, std::string key = "key") {
    return json::object{{"signature", service.sign(file, comment, key)}};
  };
  const std::string no_fit =
      "signature_invalid: The update does not verify against this build's updater key: ";
  // Each case changes the page's arguments, the service's announcement or the file it sends. When
  // only the signature is for "x", the signature check fails. When "x" is sent as well, the
  // signature fits, and only the checksum from the manifest reveals the exchange.
  const struct {
    json::object asked, announced;
    std::string refusal;
    test::WebServer::Answer file = {200, std::string(new_release)};
  } cases[] = {
      {{}, {{"version", "1.4.0"}}, "No eligible native update is currently available"},
      {{},
       signed_as(new_release, "version:1.3.0", "other"),
       no_fit + "The signature was made with another key"},
      {{}, signed_as("x", "version:1.3.0"), no_fit + "The signature does not match the file"},
      {{}, signed_as(new_release, "version:1.2.9"), no_fit + "The signature is for version 1.2.9, not 1.3.0"},
      {{}, signed_as(new_release, "a program"), no_fit + "The signature does not name a version"},
      {{}, {{"signature", "?"}}, no_fit + "The signature could not be read"},
      {{},
       signed_as("x", "version:1.3.0"),
       "checksum_mismatch: Downloaded update checksum did not match the signed release manifest",
       {200, "x"}},
      {{{"expectedSha256", crypto::sha256_hex({})}},
       {},
       "checksum_mismatch: No verified release manifest names this update"},
      {{{"endpoint", "https://localhost/api/releases/vostel-check?targetVersion=1.3.0"}},
       {},
       "Updater endpoint is not this build's release service"},
      {{{"endpoint", endpoint("targetVersion=1.3.0&targetVersion=1.3.0")}},
       {},
       "Updater endpoint is not pinned to the expected version"},
      {{}, {}, "Failed to download update: Download request failed with status: 503", {503, ""}},
      {{}, {}, "Failed to download update: The server did not answer in time.", {200, "", Manner::silent}},
  };
  for (auto& [asked, announced, refusal, file] : cases) {
    // Publishing anew gives each case a valid release to start from, without the changes of the
    // case before.
    service.publish("1.3.0", std::string(new_release));
    service.announce(announced);
    service.serve(file);
    EXPECT_EQ(error_of("update_download_artifact", download_payload(asked)), refusal);
    // Even the folder for downloads must be missing, so a refused file never stays on disk under
    // it.
    EXPECT_FALSE(downloaded_anything()) << refusal;
  }
  EXPECT_EQ(running(), old_release);
}

TEST_F(Updates, FollowRedirectsToTheFile) {
  test::WebServer server([](auto& request) -> test::WebServer::Answer {
    if (request.target == "/there/vostel") return {200, "a program"};
    // Covers both forms of a relative location: "/b?c" replaces the whole path of "/a", and
    // "there/vostel" replaces the last segment of "/b" and drops its query, which gives
    // "/there/vostel".
    return {302, "", {}, {{"Location", request.target == "/a" ? "/b?c" : "there/vostel"}}};
  });
  wire::web::HttpsClient client({.trusted_certificate = server.certificate()});
  auto file = run(download_release(client, {"1.3.0", server.url() + "/a", ""}));
  EXPECT_EQ(file ? as_text(*file) : file.error().text, "a program");
}

TEST_F(Updates, FailWhenTheFileIsTooLarge) {
  service.serve({200, "", Manner::endless});
  // The endless answer is chunked and declares no length, so the client must count while it reads.
  // The limit of 1 << 20 bytes is reached after 256 chunks of 4096 bytes.
  auto file = run(download_release(https, {"1.3.0", service.publisher().api + "/files/x", ""}, 1 << 20));
  EXPECT_EQ(file ? "" : file.error().text, "The server's answer is too large.");
}

TEST_F(Updates, VerifyTheDownloadAgainBeforeInstalling) {
  std::string path(call("update_download_artifact", download_payload()).at("path").as_string());
  auto refusal = [&](std::string_view artifact) {
    return error_of("update_install_downloaded", install_payload(artifact));
  };
  // The first path climbs from the file over "r_1" and "pending" to "updates", and ends at a
  // manifest that exists but isn't a download. The second one is relative.
  for (auto outside : {path + "/../../../manifests/1.3.0.json", std::string("vostel")})
    EXPECT_EQ(refusal(outside), "Download path is outside the managed update directory");
  // This path is inside the folder, so it passes the check of its location and fails only when the
  // file is read.
  EXPECT_EQ(refusal(path + "x"), "Failed to read downloaded update: No such file or directory");

  // The file on disk is unchanged here. The refusal shows that the installation asks the service
  // for the signature again instead of relying on the download's check.
  service.announce({{"signature", service.sign("x", "version:1.3.0")}});
  EXPECT_THAT(refusal(path), HasSubstr("signature_invalid: "));
  // The announced signature doesn't fit this content either, so the message also shows that the
  // checksum is compared first.
  must(write_file(path, as_bytes("changed since")));
  EXPECT_THAT(refusal(path), HasSubstr("checksum_mismatch: "));
  EXPECT_EQ(running(), old_release);
}

TEST_F(Updates, AreRejectedWhenTheyCannotBeLoaded) {
  std::string complete(as_text(must(read_file("/bin/true"))));
  // Returns a copy of the program with each `name` replaced. Both texts must have the same length,
  // or the offsets inside the ELF file would shift. The search resumes where it just replaced
  // something, so it ends only if `other` doesn't contain `name`.
  auto with = [&](std::string_view name, std::string_view other) {
    auto changed = complete;
    for (size_t at = 0; (at = changed.find(name, at)) != changed.npos;)
      changed.replace(at, name.size(), other);
    return changed;
  };
  auto refusal = [&](const std::string& release) {
    auto installed = install(program, as_bytes(release));
    return installed ? "" : installed.error().text;
  };
  EXPECT_EQ(refusal(with("libc.so.6", "libx.so.6")),
            "It requires libraries that this computer lacks: libx.so.6");
  EXPECT_EQ(refusal(with("GLIBC_2.34", "GLIBC_9.34")),
            "It requires libraries that this computer lacks: libc.so.6 (GLIBC_9.34)");
  auto for_another_processor = complete;
  // In an ELF header, the field for the processor type starts at byte 18.
  ++for_another_processor[18];
  for (auto& release : {std::string("garbage"), for_another_processor, complete.substr(0, 5000)})
    EXPECT_EQ(refusal(release), "This computer cannot run it.");
  EXPECT_EQ(running(), old_release);
  EXPECT_FALSE(fs::exists(folder / "vostel.update"));
  // The unchanged program is accepted, so the refusals above come from the changes and not from
  // the file itself.
  EXPECT_EQ(refusal(complete), "");
  EXPECT_EQ(running(), complete);
}

TEST_F(Updates, SayWhyThereAreNone) {
  EXPECT_EQ(call("update.is_supported"), true);
  // Even root can't create files in /proc, so this holds for every user who runs the tests. The
  // commands see the change because they share this object.
  program.file = "/proc/vostel";
  auto refusal = error_of("update_download_artifact", download_payload());
  EXPECT_EQ(refusal,
            "vostel does not have permission to replace its program file /proc/vostel. Update it the way you "
            "installed it.");
  program.publisher.updater_key = "";
  EXPECT_EQ(call("update.is_supported"), false);
  // The path "x" would be refused for its location, so getting this message instead shows that the
  // missing key is noticed earlier.
  for (auto& [name, arguments] : std::map<std::string, json::object>{
           {"update_download_artifact", download_payload()},
           {"update_install_downloaded", install_payload("x")},
           {"update_verify_manifest_signature", service.manifest("1.3.0", "x")}})
    EXPECT_EQ(error_of(name, arguments),
              "This build of vostel cannot be updated: it has no keys to verify updates with.");
  // Both kinds of refusal must come before anything is sent to the service.
  EXPECT_TRUE(service.requests().empty());
}

TEST_F(Updates, StoreOnlyManifestsThatTheirPublisherSigned) {
  // Gives "false" for a signature that doesn't verify, and the error's text for one that can't be
  // decoded.
  auto verify = [&](json::object changes) {
    auto manifest = service.manifest("1.3.0", "x");
    for (auto& [key, value] : changes) manifest[key] = value;
    auto verified = answer("update_verify_manifest_signature", manifest);
    return verified ? *verified : verified.error().text;
  };
  EXPECT_EQ(verify({{"message", "{}"}}), "false");
  // The signature can't be decoded here either, yet the answer is "false": an unknown key id, here
  // with a leading space, is noticed first.
  EXPECT_EQ(verify({{"keyId", " release-manifest-v1"}, {"signature", "?"}}), "false");
  EXPECT_EQ(verify({{"signature", "?"}}), "Invalid manifest signature encoding: not canonical base64");
  // Four base64 characters carry 24 bits, which are 3 bytes.
  EXPECT_EQ(verify({{"signature", "AAAA"}}), "Invalid manifest signature length: 3 bytes");
  // The signature is good, hence "true", but a version with only two numbers isn't stored.
  EXPECT_EQ(call("update_verify_manifest_signature", service.manifest("1.3", "x")), true);
  EXPECT_FALSE(fs::exists(folder / "updates/manifests/1.3.json"));

  auto kept = folder / "updates/manifests/1.3.0.json";
  auto text = std::string(as_text(must(read_file(kept))));
  // A manifest that was altered on disk must not count as verified any more, so the download finds
  // none that names the update.
  text.replace(text.find("1.3.0"), 5, "1.3.1");
  must(write_file(kept, as_bytes(text)));
  EXPECT_THAT(error_of("update_download_artifact", download_payload()), HasSubstr("checksum_mismatch: "));
}

TEST_F(Updates, RemoveAllDownloadsButOne) {
  auto pending = folder / "updates/pending";
  EXPECT_EQ(call("update_prune_downloaded_artifacts"), json::array());
  for (auto file : {"r1/a/kept", "r1/a/old", "r1/b", "r2/old"}) {
    fs::create_directories((pending / file).parent_path());
    must(write_file(pending / file, {}));
  }
  // The link leads to the folder with the program file. Pruning must remove the link itself and
  // not follow it.
  fs::create_directory_symlink(folder.path(), pending / "link");

  auto pruned = [&](std::string keep) {
    auto removed = call("update_prune_downloaded_artifacts", {{"keep", keep}}).as_array();
    // Folders are listed in no fixed order, so the removed paths are sorted before they are
    // compared.
    std::ranges::sort(removed, {}, [](auto& path) { return std::string(path.as_string()); });
    for (auto& path : removed) path = fs::path(path.as_string().c_str()).lexically_relative(pending).native();
    return removed;
  };
  // The file to keep must not be removed because its path is written differently.
  EXPECT_EQ(error_of("update_prune_downloaded_artifacts", {{"keep", "/elsewhere/r1/a/kept"}}),
            "Download path is outside the managed update directory");
  // The path to keep normalizes to "r1/a/kept". The folders above it stay, while "r2" is removed
  // as a whole and reported once, without its content.
  EXPECT_EQ(pruned((pending / "r2/../r1/a/kept/").native()), (json::array{"link", "r1/a/old", "r1/b", "r2"}));
  EXPECT_TRUE(fs::exists(program.file));
  // A blank path keeps nothing, so the last folder goes too.
  EXPECT_EQ(pruned(" "), json::array{"r1"});
}

TEST_F(Updates, AcceptThePayloadAsAnArray) {
  json::array list;
  // The array has no names, so the values must come in the order in which download_payload() lists
  // them. Without the last one, the checksum is missing.
  for (auto& [key, value] : download_payload().at("payload").as_object()) list.push_back(value);
  EXPECT_EQ(call("update_download_artifact", {{"payload", list}}).at("sizeBytes"), new_release.size());
  list.pop_back();
  EXPECT_THAT(error_of("update_download_artifact", {{"payload", list}}), HasSubstr("invalid args `payload`"));
}

}  // namespace
}  // namespace vostel::update
