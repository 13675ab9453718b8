/*
 * Sets up what the log says when commands for files and transfers run. It logs nothing itself:
 * each entry ties a command and a moment, when it begins, succeeds or fails, to a level and a
 * text. The names in braces stand for values that are known only when the command runs, such as
 * its arguments, its result or its error. Loops add the texts that several commands share, and two
 * tables add the rest.
 */
#include "sessions/files/commands.h"

namespace vostel::sessions {

// A command may have several entries, even for the same moment. The start of sftp_mkdir, for
// example, has one under each of the two log names.
void add_file_log(bridge::Commands& commands) {
  using enum bridge::LogLine::When;
  using enum Log::Level;
  // The second name is also the one that the code for changing entries and for opening copies logs
  // under, so the lines about one operation appear under the same name.
  constexpr Log log{"vostel_lib::sftp::commands"}, manager{"vostel_lib::sftp::manager"};

  // {command} is part of the text and isn't filled in by the loop, so one text serves the whole
  // list.
  for (auto command : {"sftp_get_session_state", "sftp_list_jobs", "sftp_list_transfer_batches"})
    commands.add_log(log, {{command, begins, debug, "[SFTP] Command: {command} for session {sessionId}"}});
  // Commands in this list need arguments called `sessionId` and `path`, because the text names
  // both.
  for (auto command :
       {"sftp_list_dir", "sftp_check_exists", "sftp_mkdir", "sftp_create_file", "sftp_read_file"})
    commands.add_log(
        log, {{command, begins, debug, "[SFTP] Command: {command} for session {sessionId} path {path}"}});
  // These act on a job and not on a session, so the job's ID is all that the text names.
  for (auto command : {"sftp_pause_job", "sftp_resume_job", "sftp_cancel_job", "sftp_retry_job"})
    commands.add_log(log, {{command, begins, info, "[SFTP] Command: {command} for {jobId}"}});
  // Covers only failures. Several of these commands are also in the lists or tables for the start,
  // and so get a line for each moment. sftp_rename is left to the table below, where its text also
  // names both paths.
  for (auto command :
       {"sftp_get_session_state", "sftp_set_current_directory", "sftp_list_dir", "sftp_mkdir",
        "sftp_create_file", "sftp_read_file", "sftp_open_with_external", "sftp_enqueue_upload",
        "sftp_enqueue_download", "sftp_enqueue_directory_upload", "sftp_enqueue_directory_download"})
    commands.add_log(
        log, {{command, fails, error, "[SFTP] Command: {command} failed for session {sessionId}: {error}"}});
  // Files on this computer belong to no session, so the text has no ID. Only failures are logged
  // for these commands here.
  for (auto command :
       {"local_list_dir", "local_get_path_info", "local.read_link", "local_create_dir", "local_create_file",
        "local_rename", "local_delete", "local.trash", "local_read_text_file", "local_write_text_file"})
    commands.add_log(
        log, {{command, fails, error, "[SFTP] Command: {command} failed for this computer: {error}"}});

  // Texts that fit only one command, because they name its own arguments. A dot reaches into a
  // value: {input.hostEntryId} is the field `hostEntryId` of the argument `input`. When an
  // argument of a command gets another name, its text here has to change as well.
  commands.add_log(
      log,
      {{"sftp_open_session", begins, info, "[SFTP] Command: sftp_open_session for host {input.hostEntryId}"},
       {"sftp_open_session", fails, error,
        "[SFTP] Command: sftp_open_session failed for host {input.hostEntryId}: {error}"},
       {"sftp_close_session", begins, info, "[SFTP] Command: sftp_close_session for {sessionId}"},
       {"sftp_close_session", fails, error,
        "[SFTP] Command: sftp_close_session failed for {sessionId}: {error}"},
       {"sftp_set_current_directory", begins, debug,
        "[SFTP] Command: sftp_set_current_directory for session {sessionId} to {path}"},
       {"sftp_rename", begins, info,
        "[SFTP] Command: sftp_rename for session {sessionId} from {from} to {to}"},
       {"sftp_rename", fails, error,
        "[SFTP] Command: sftp_rename failed for session {sessionId} from {from} to {to}: {error}"},
       {"sftp_write_file", fails, error, "[SFTP Command] sftp_write_file error: {error}"},
       {"sftp_open_with_external", begins, debug,
        "[SFTP] Command: sftp_open_with_external for session {sessionId} path {remotePath}"},
       {"sftp_write_watched_file", fails, error,
        "[SFTP] Command: sftp_write_watched_file failed for {watchId}: {error}"},
       {"sftp_enqueue_upload", begins, debug,
        "[SFTP] Command: sftp_enqueue_upload for session {sessionId} local {localPath} → remote {remotePath} "
        "(batch: {parentBatchId})"},
       {"sftp_enqueue_download", begins, debug,
        "[SFTP] Command: sftp_enqueue_download for session {sessionId} remote {remotePath} → local "
        "{localPath} (batch: {parentBatchId})"},
       {"sftp_enqueue_directory_upload", begins, info,
        "[SFTP] Command: sftp_enqueue_directory_upload for session {sessionId} local {localPath} → remote "
        "{remotePath}"},
       {"sftp_enqueue_directory_download", begins, info,
        "[SFTP] Command: sftp_enqueue_directory_download for session {sessionId} remote {remotePath} → local "
        "{localPath}"},
       {"sftp_clear_finished_jobs", begins, info,
        "[SFTP] Command: sftp_clear_finished_jobs for session {sessionId}"},
       {"sftp_resolve_conflict", begins, info,
        "[SFTP] Command: sftp_resolve_conflict for job {jobId} with policy {policy}"}});

  // The steps of the work, in contrast to the commands above. The lines for success matter here:
  // making a folder, creating a file and renaming pass no text for success to tell(), which logs
  // only their failures. Deleting and changing permissions have no entries, because their own code
  // logs both outcomes. An entry for them here would log the same success twice.
  commands.add_log(
      manager,
      {{"sftp_get_session_state", begins, debug,
        "[SFTP] get_session_state: Getting state for session {sessionId}"},
       {"sftp_get_session_state", succeeds, debug, "[SFTP] get_session_state: Current directory is {result}"},
       {"sftp_set_current_directory", begins, debug,
        "[SFTP] set_current_directory: Setting directory for session {sessionId} to {path}"},
       {"sftp_set_current_directory", succeeds, debug,
        "[SFTP] set_current_directory: Successfully updated to {path}"},
       {"sftp_open_session", succeeds, info,
        "[SFTP] open_session_from_host_entry: SFTP connected, remote home: {result.remoteHome}"},
       {"sftp_list_dir", begins, debug, "[SFTP] list_dir: Listing directory {path} for session {sessionId}"},
       {"sftp_list_dir", succeeds, debug,
        "[SFTP] list_dir: Returning {result.entries} entries for {result.path}"},
       {"sftp_mkdir", begins, debug, "[SFTP] mkdir: Creating directory {path} for session {sessionId}"},
       {"sftp_mkdir", succeeds, debug, "[SFTP] mkdir: Successfully created directory {path}"},
       {"sftp_create_file", begins, debug,
        "[SFTP] create_file: Creating file {path} for session {sessionId}"},
       {"sftp_create_file", succeeds, debug, "[SFTP] create_file: Successfully created file {path}"},
       {"sftp_rename", begins, info, "[SFTP] rename: Renaming {from} → {to} for session {sessionId}"},
       {"sftp_rename", succeeds, debug, "[SFTP] rename: Successfully renamed {from} → {to}"},
       {"sftp_read_file", begins, debug, "[SFTP] read_file: Reading {path} for session {sessionId}"},
       {"sftp_write_file", begins, debug, "[SFTP] write_file: Writing {path} for session {sessionId}"},
       {"sftp_open_with_external", begins, debug,
        "[SFTP] open_with_external: {remotePath} with {programPath}"}});
}

}  // namespace vostel::sessions
