#pragma once

#include <vector>

#include "wire/sftp/file.h"
#include "wire/ssh/stream.h"

namespace vostel::wire::sftp {

struct Options {
  /// How long the server may take to start.
  std::chrono::steady_clock::duration start_limit = std::chrono::seconds(10);
  /// How long it may then stay silent while a request is unanswered, counted from the last byte received.
  /// Long enough for transfers to survive a short network outage.
  std::chrono::steady_clock::duration answer_limit = std::chrono::seconds(60);
  /// The same while a flush waits for the server's disk.
  std::chrono::steady_clock::duration sync_limit = std::chrono::minutes(5);
  /// Limits the data in flight, so that transfers don't delay other traffic on the connection, such as
  /// typing.
  bool light_load = false;
  /// For servers that can't tell more open files apart. Further calls that open one wait.
  uint64_t most_handles = UINT64_MAX;
  /// The strand on which the client runs; by default one of its own.
  rt::Executor strand = {};
};

/// The message of the failure when a listing exceeds 100,000 entries, 64 MiB or 4,096 answers.
inline constexpr std::string_view listing_too_large = "vostel: directory listing too large";

/// How a file is opened for writing. A missing file is created.
enum class Write {
  replace,  ///< empties the file
  create,   ///< fails if the file exists
  append,   ///< adds to its end
  update,   ///< keeps its content; fails if there is no file
};

/// An SFTP client, protocol version 3, over any stream of bytes:
///
///     auto client = CO_TRY(co_await Client::start(std::move(stream)));
///     auto file = CO_TRY(co_await client->open_reader("notes.txt"));
///     while (size_t count = CO_TRY(co_await file.read(buffer))) …
///
/// Any number of tasks share it, from any thread. Each call can be cancelled while it waits; a file or
/// directory that the server still opens for it is closed. Paths and names are bytes as the server has them;
/// relative paths start at the directory in which the server started the session.
///
/// Dropping the client closes it: this ends the stream and all pending calls, including those on its files.
class Client {
 public:
  static Task<Result<std::shared_ptr<Client>, Failure>> start(std::unique_ptr<ByteStream> stream,
                                                              Options options = {});
  ~Client();
  void close();
  /// Whether requests can still be sent, as far as this side knows. May be called from any thread.
  bool is_open() const;
  /// Waits until the client is closed, or the server or the network has ended it.
  Task<> ended();

  /// A caller that knows the file's size, for example from a listing, saves a request for it and reads past
  /// the end. The size may be wrong.
  Task<Result<FileReader, Failure>> open_reader(std::string path, std::optional<uint64_t> size = {});
  /// A new file gets these attributes; without any, the server's defaults.
  Task<Result<FileWriter, Failure>> open_writer(std::string path, Write how, Attributes attributes = {});

  /// All entries of a directory but "." and "..". Stops once there are at least `enough`.
  Task<Result<std::vector<Entry>, Failure>> read_directory(std::string path, size_t enough = SIZE_MAX);
  Task<Result<void, Failure>> make_directory(std::string path, Attributes attributes = {});
  Task<Result<void, Failure>> remove_directory(std::string path);

  Task<Result<Attributes, Failure>> stat(std::string path);   ///< follows links
  Task<Result<Attributes, Failure>> lstat(std::string path);  ///< does not
  /// Changes only what is set.
  Task<Result<void, Failure>> set_stat(std::string path, Attributes changes);

  Task<Result<void, Failure>> remove(std::string path);
  /// Removes a file without waiting for the answer; for destructors.
  void discard(std::string path);
  /// With most servers this fails if `to` exists.
  Task<Result<void, Failure>> rename(std::string from, std::string to);
  Task<Result<std::string, Failure>> real_path(std::string path);
  /// The target of a link, as written in the link.
  Task<Result<std::string, Failure>> read_link(std::string path);

  // Extensions of OpenSSH. Each fails with Status::unsupported when the server did not offer it.
  /// Renames `from` to `to` and replaces an existing file there.
  Task<Result<void, Failure>> posix_rename(std::string from, std::string to);
  Task<Result<void, Failure>> hard_link(std::string existing, std::string link);
  Task<Result<FileSystem, Failure>> file_system(std::string path);
  /// Like `real_path`, and "~" and "~user" are home folders.
  Task<Result<std::string, Failure>> expand_path(std::string path);

 private:
  explicit Client(std::shared_ptr<class Session> session) : session_(std::move(session)) {}
  std::shared_ptr<Session> session_;
};

}  // namespace vostel::wire::sftp
