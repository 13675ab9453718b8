/*
 * Plain records, one for each shape of arguments, that carry a tool call's input as typed values.
 * The description after each struct lists its members for code that reads them by name, so a new
 * member must be added there too, and renaming one changes what agents have to send.
 */
#pragma once

#include "record/record.h"

/// The arguments of the tools. The members are named as in the catalogue.
namespace vostel::agents {

using record::OrDefault;

struct ServerArgs {
  std::string server;
};
BOOST_DESCRIBE_STRUCT(ServerArgs, (), (server))

struct RunCommandArgs {
  std::string server, command;
  std::optional<uint64_t> timeout_seconds;
};
BOOST_DESCRIBE_STRUCT(RunCommandArgs, (), (server, command, timeout_seconds))

struct AwaitArgs {
  std::string request_id;
};
BOOST_DESCRIBE_STRUCT(AwaitArgs, (), (request_id))

struct ListDirectoryArgs {
  std::string server;
  std::optional<std::string> path;
  OrDefault<bool> as_root;
};
BOOST_DESCRIBE_STRUCT(ListDirectoryArgs, (), (server, path, as_root))

struct ReadFileArgs {
  std::string server, path;
  std::optional<uint64_t> offset, max_bytes;
  OrDefault<bool> as_root;
};
BOOST_DESCRIBE_STRUCT(ReadFileArgs, (), (server, path, offset, max_bytes, as_root))

struct WriteFileArgs {
  std::string server, path;
  // Both are optional here, so the type also admits neither or both; code that uses it has to tell
  // these cases apart.
  std::optional<std::string> content, content_base64;
  OrDefault<bool> append, as_root;
};
BOOST_DESCRIBE_STRUCT(WriteFileArgs, (), (server, path, content, content_base64, append, as_root))

struct TerminalArgs {
  std::string terminal_id;
};
BOOST_DESCRIBE_STRUCT(TerminalArgs, (), (terminal_id))

struct TerminalSendArgs {
  std::string terminal_id;
  // Kept apart so that a key's name can't be mistaken for text to type.
  std::optional<std::string> text, key;
  OrDefault<bool> enter;
};
BOOST_DESCRIBE_STRUCT(TerminalSendArgs, (), (terminal_id, text, key, enter))

struct TerminalReadArgs {
  std::string terminal_id;
  std::optional<uint64_t> wait_ms;
  OrDefault<bool> screen;
};
BOOST_DESCRIBE_STRUCT(TerminalReadArgs, (), (terminal_id, wait_ms, screen))

}  // namespace vostel::agents
