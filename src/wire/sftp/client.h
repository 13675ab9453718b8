#pragma once

#include <vector>

#include "wire/sftp/file.h"
#include "wire/ssh/stream.h"

namespace vostel::wire::sftp {

struct Options {
  /// How long the server may be silent while it owes an answer, counted from the last byte that came from it.
  std::chrono::steady_clock::duration answer_limit = std::chrono::seconds(10);
  /// The same while it owes bytes of a file, or word that it took some: a line that falls silent for a while
  /// need not cost a transfer.
  std::chrono::steady_clock::duration content_limit = std::chrono::seconds(60);
  /// The same while a flush waits for the server's disk.
  std::chrono::steady_clock::duration sync_limit = std::chrono::minutes(5);
  /// Keeps the line so free that others on it, as somebody who types, don't notice the files that travel.
  bool light_load = false;
  /// Where the client works; a strand of its own unless given.
  rt::Executor strand = {};
};

/// What the failure of a listing says that was ended because it had no end: over 100,000 entries, 64 MiB or
/// 4,096 answers.
inline constexpr std::string_view listing_too_large = "vostel: directory listing too large";

/// How a file is opened for writing. It is made when there is none.
enum class Write {
  replace,  ///< empties the file
  create,   ///< fails when there is one
  append,   ///< adds to its end
};

/// An SFTP client, protocol version 3, over any stream of bytes:
///
///     auto client = CO_TRY(co_await Client::start(std::move(stream)));
///     auto file = CO_TRY(co_await client->open_reader("notes.txt"));
///     while (size_t count = CO_TRY(co_await file.read(buffer))) …
///
/// Any number of tasks share it, from any thread. Each call can be cancelled while it waits; what it then
/// opened is closed. Paths and names are bytes as the server has them; relative paths begin where the server
/// put the session.
///
/// Dropping the client closes it: the stream ends, and every wait with it, those of its files too.
class Client {
 public:
  static Task<Result<std::shared_ptr<Client>, Failure>> start(std::unique_ptr<ByteStream> stream,
                                                              Options options = {});
  ~Client();
  void close();
  /// Whether the server can still be asked, as far as this side knows. From any thread.
  bool is_open() const;
  /// Waits until it is closed, or the server or the line has ended it.
  Task<> ended();

  /// Who knows the file's size, from a listing say, spares the server a question and reads that never end in
  /// anything. It may be wrong.
  Task<Result<FileReader, Failure>> open_reader(std::string path, std::optional<uint64_t> size = {});
  /// A new file gets these attributes; without any, the server's defaults.
  Task<Result<FileWriter, Failure>> open_writer(std::string path, Write how, Attributes attributes = {});

  /// All entries of a directory but "." and "..". Stops as soon as there are `enough`.
  Task<Result<std::vector<Entry>, Failure>> read_directory(std::string path, size_t enough = SIZE_MAX);
  Task<Result<void, Failure>> make_directory(std::string path, Attributes attributes = {});
  Task<Result<void, Failure>> remove_directory(std::string path);

  Task<Result<Attributes, Failure>> stat(std::string path);   ///< follows links
  Task<Result<Attributes, Failure>> lstat(std::string path);  ///< does not
  /// Changes only what is set.
  Task<Result<void, Failure>> set_stat(std::string path, Attributes changes);

  Task<Result<void, Failure>> remove(std::string path);
  /// Removes a file without waiting for word of it; for destructors.
  void discard(std::string path);
  /// With most servers this fails when there is something at `to`.
  Task<Result<void, Failure>> rename(std::string from, std::string to);
  Task<Result<std::string, Failure>> real_path(std::string path);
  /// Where a link says that it leads.
  Task<Result<std::string, Failure>> read_link(std::string path);

  // Extensions of OpenSSH. Each fails with Status::unsupported when the server did not offer it.
  /// Puts `from` in the place of what is at `to`.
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
