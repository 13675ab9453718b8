/*
 * Makes a series of connections and file operations fail against a test server and then examines
 * the log captured meanwhile. Expected lines must appear in the order of the actions, with others
 * allowed between them. Passwords, the content of a file and the private key must not appear, nor
 * a number that gives away how long the password is.
 */
#include <gtest/gtest.h>

#include <regex>

#include "support/captured_log.h"
#include "support/terminal_page.h"

namespace vostel::test {
namespace {

/// What support gets when a user sends their log: it must tell what failed and why, in order, and nothing
/// else that the user entrusted to the program.
TEST(FailedDay, CanBeReadInTheLogWithoutAnySecret) {
  // The password has 70,005 characters: 5 for "pass-" and 70,000 more. A payload with it and less
  // than 995 further bytes has a size from 70,005 to 70,999, which is what the pattern in the last
  // check finds.
  const std::string password = "pass-" + std::string(70'000, 'w'), draft = "my-draft",
                    root_password = "root-word";
  CapturedLog log;
  std::string private_key;
  {
    TerminalPage page({.password = "right"});
    auto& backend = page.backend;
    std::ifstream file(page.server.key());
    private_key = {std::istreambuf_iterator(file), {}};

    // The server accepts only "right", so this host fails at the password, after its key has been
    // accepted.
    page.add_host("wrong", page.server.port(), {{"authType", "password"}, {"password", password}});
    // Connecting stops at the question about the host key, so the call is only begun here and
    // awaited once the question is answered.
    auto terminal =
        backend.begin("ssh_connect_with_vault_entry", page.to_box("t1", {{"hostEntryId", "wrong"}}));
    auto question = backend.next_payload("ssh-fingerprint-mismatch-c-t1");
    backend.call("ssh_confirm_fingerprint", {{"connectionId", "c-t1"},
                                             {"accept", true},
                                             {"hostId", "wrong"},
                                             {"questionId", question.at("questionId")}});
    EXPECT_FALSE(backend.wait(terminal));

    auto in_files = [](json::object more) {
      more["sessionId"] = "f1";
      return more;
    };
    backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}, {"sessionId", "f1"}}}});
    backend.error_of("sftp_list_dir", in_files({{"path", "/missing"}}));
    backend.error_of("sftp_write_file", in_files({{"path", "/missing/notes"}, {"content", draft}}));
    backend.error_of("sftp_extract_archive",
                     in_files({{"archivePath", "/missing/a.zip"}, {"destinationDir", "/tmp"}}));
    (void)backend.wait(backend.begin("sftp_enable_elevation", in_files({{"password", root_password}})));
    auto job = backend.call("sftp_enqueue_upload",
                            in_files({{"localPath", "/missing/local"}, {"remotePath", "/tmp/copy"}}));
    // The command returns just the job's id; the upload fails later, which only the status
    // messages tell.
    while (backend.next_payload("sftp-job-status-" + std::string(job.as_string())).at("status") != "failed") {
    }
    // Now sftp_mkdir fails because its connection is lost, not because of its path.
    page.server.drop_connections();
    backend.error_of("sftp_mkdir", in_files({{"path", "/tmp/new"}}));
    backend.error_of("host_get_data", {{"hostId", "gone"}, {"includePassword", true}});
  }

  // Read after the page and its back end are gone, so what they log while ending is examined too.
  auto text = log.text();
  size_t at = 0;
  for (auto line : {
           "info vostel_lib::hosts::commands [HostManager] host_load: Host wrong loaded successfully\n",
           "info vostel_lib::ssh::host_key [SSH] User trusted the first-use host key\n",
           "error vostel_lib::ssh::commands [SSH] Connection failed: Authentication failed: ",
           "info vostel_lib::sftp::commands [SFTP] Command: sftp_open_session for host box\n",
           "error vostel_lib::sftp::commands [SFTP] Command: sftp_list_dir failed for session f1: ",
           "error vostel_lib::sftp::manager [SFTP] write_file: ",
           "error vostel_lib::sftp::commands [SFTP Command] sftp_write_file error: ",
           "error vostel_lib::sftp::commands [SFTP] Command: sftp_extract_archive failed for session f1: ",
           "error vostel_lib::sftp::manager [SFTP] execute_job_upload: Failed to open local file: ",
           "error vostel_lib::sftp::commands [SFTP] Command: sftp_mkdir failed for session f1: ",
           "error vostel_lib::hosts::commands [HostManager] host_get_data: Host not found: gone\n",
       }) {
    // Searching from the previous match on is what checks the order.
    auto found = text.find(line, at);
    ASSERT_NE(found, text.npos) << line << "in\n" << text.substr(at);
    at = found;
  }

  // Skips the first line of the key file, which is a fixed heading and no secret, and takes up to
  // 70 characters of the next.
  auto key_line = private_key.substr(private_key.find('\n') + 1, 70);
  // The first ten characters, "pass-wwwww", also find a password that was logged in shortened
  // form.
  for (auto& secret : {password.substr(0, 10), draft, root_password, key_line})
    EXPECT_FALSE(text.contains(secret)) << secret;
  // A payload's size would tell the length of the password in it.
  EXPECT_FALSE(std::regex_search(text, std::regex("\\b70[0-9]{3}\\b")));
}

}  // namespace
}  // namespace vostel::test
