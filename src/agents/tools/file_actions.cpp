#include "agents/tools/file_actions.h"

#include "agents/rules/private_files.h"
#include "base/encoding.h"
#include "base/text.h"
#include "connect/host_words.h"
#include "sessions/files/remote_files.h"
#include "sessions/files/text_file.h"
#include "sessions/root/files_for_root.h"

namespace vostel::agents {
namespace {

constexpr size_t most_entries = 1000;
constexpr size_t longest_reason = 300;
constexpr uint64_t last_offset = INT64_MAX;     ///< the maximum size of a file
constexpr uint64_t largest_usual = 1ULL << 40;  ///< bytes

std::string_view type_of(const wire::sftp::Attributes& attributes) {
  if (attributes.is_directory()) return "directory";
  if (attributes.is_symlink()) return "symlink";
  return attributes.is_regular() ? "file" : "other";
}

/// Describes an entry, with its members sorted by name.
json::object described(const wire::sftp::Entry& entry) {
  auto& attributes = entry.attributes;
  json::object told;
  if (attributes.times) told["modified"] = attributes.times->modified;
  told["name"] = valid_text(entry.name);
  if (attributes.permissions) told["permissions"] = fmt::format("{:o}", *attributes.permissions & 07777);
  if (attributes.size) told["size"] = *attributes.size;
  told["type"] = type_of(attributes);
  return told;
}

using wire::sftp::Failure;

/// Reads until the buffer is full or the file ends. Returns the number of bytes.
Task<Result<size_t, Failure>> fill(wire::sftp::FileReader& file, std::span<uint8_t> buffer) {
  size_t filled = 0;
  while (filled < buffer.size()) {
    size_t count = CO_TRY(co_await file.read(buffer.subspan(filled)));
    if (count == 0) break;
    filled += count;
  }
  co_return filled;
}

/// Returns how much of a text to give to an agent, so that it doesn't end within a character. Otherwise the
/// whole text would count as binary. What isn't text stays whole.
size_t without_cut_character(ByteView bytes) {
  for (size_t cut = 0; cut < std::min<size_t>(4, bytes.size()); ++cut)
    if (is_utf8(bytes.first(bytes.size() - cut))) return bytes.size() - cut;
  return bytes.size();
}

/// Returns the content of a file that isn't too large to be written back.
Task<std::optional<Bytes>> read_old(wire::sftp::Client& client, std::string path) {
  auto found = co_await client.stat(path);
  uint64_t size = found ? found->size.value_or(0) : 0;
  if (size == 0 || size > FileActions::most_bytes) co_return std::nullopt;
  auto file = co_await client.open_reader(std::move(path));
  if (!file) co_return std::nullopt;
  Bytes old(FileActions::most_bytes + 1);  // it may have grown
  auto filled = co_await fill(*file, old);
  if (!filled || *filled == old.size()) co_return std::nullopt;
  old.resize(*filled);
  co_return old;
}

Task<Result<void, Failure>> write_and_close(wire::sftp::FileWriter file, ByteView content) {
  CO_TRY(co_await file.write(content));
  co_return co_await file.close();
}

}  // namespace

ActionResult FileActions::failed(std::string_view verb, const std::string& path,
                                 const Failure& failure) const {
  note(failure);
  return ActionResult::failed(fmt::format("Could not {} {}: {}", verb, valid_text(path),
                                          connect::host_words(failure.text(), longest_reason)));
}

void FileActions::note(const Failure& failure) const {
  // A server that is blocked, for example by a pipe without a writer, can't process other requests on this
  // channel.
  if (failure.kind != Failure::Kind::channel && failure.kind != Failure::Kind::timed_out) return;
  connection->forget(client);
  place = nullptr;
}

Task<ActionResult> FileActions::list(std::string path) const {
  auto entries = co_await client->read_directory(path, most_entries + 1);
  if (!entries) co_return failed("list", path, entries.error());
  bool truncated = entries->size() > most_entries;
  if (truncated) entries->resize(most_entries);
  std::ranges::sort(*entries, {}, &wire::sftp::Entry::name);
  json::array told;
  for (auto& entry : *entries) told.push_back(described(entry));
  co_return ActionResult{
      {record::indented({{"entries", std::move(told)}, {"path", path}, {"truncated", truncated}})}};
}

Task<Result<void>> FileActions::require_file(std::string path) {
  auto found = co_await client->stat(path);
  bool is_told = found && (found->permissions.value_or(0) & 0170000) != 0;
  if (is_told && !found->is_regular())
    co_return fail(fmt::format("Could not open {}: It is not a regular file.", path));
  if (!found || found->size != 0) co_return Result<void>();
  if (client != connection->root_files.client) {
    place = connection->forget(client);
    co_return Result<void>();
  }
  alone = co_await connection->root_files.taken.lock();
  if (client == connection->root_files.client) co_return Result<void>();
  co_return fail(fmt::format("Could not open {}: Another file has blocked the server. Try again.", path));
}

void FileActions::give_back() {
  if (place && !place->client) place->client = client;
}

Task<Result<std::string>> FileActions::find_target(std::string path, bool append, bool as_root) const {
  auto real = co_await client->real_path(path);
  if (!real) co_return fail(failed("open", path, real.error()).text);
  auto found = co_await client->lstat(*real);
  if (found && found->is_symlink())
    co_return fail(fmt::format("Could not open {}: The server does not say where this link leads.", path));
  // Other accounts could put a link in the file's place at any moment.
  if (append && as_root &&
      !co_await sessions::only_root_changes_folder_of(std::make_shared<sessions::RemoteFiles>(client), *real))
    co_return fail(
        fmt::format("Could not append to {}: As root, vostel appends only in folders that no other user can "
                    "change. Write the whole file instead.",
                    valid_text(*real)));
  co_return std::move(*real);
}

Task<ActionResult> FileActions::read(std::string path, uint64_t offset, uint64_t most) const {
  auto file = co_await client->open_reader(path);
  if (!file) co_return failed("open", path, file.error());
  auto attributes = co_await file->stat();
  uint64_t size = attributes ? attributes->size.value_or(0) : 0;
  // The system's own files have no size, or that of all memory. Links like /dev/core lead there, too.
  if (size == 0 || size > largest_usual) {
    auto real = co_await client->real_path(path);
    if (is_private(real ? *real : path))
      co_return ActionResult::failed(
          fmt::format("Could not read {}: It may contain passwords of running programs.", valid_text(path)));
  }
  size_t cap = std::min<uint64_t>(most, most_bytes);
  Bytes bytes;
  if (offset <= last_offset) {
    file->seek(offset);
    bytes.resize(cap + 1);  // one byte more shows whether the file continues
  }
  auto filled = co_await fill(*file, bytes);
  if (!filled) co_return failed("read", path, filled.error());
  bool truncated = *filled > cap;
  bytes.resize(std::min(*filled, cap));
  if (truncated) bytes.resize(without_cut_character(bytes));
  bool is_text = is_utf8(bytes);
  json::object told{{"encoding", is_text ? "utf-8" : "base64"},
                    {"content", is_text ? as_text(bytes) : to_base64(bytes)},
                    {"offset", offset},
                    {"bytes", bytes.size()}};
  if (attributes && attributes->size) told["fileSize"] = *attributes->size;
  told["truncated"] = truncated;
  co_return ActionResult{{record::indented(told)}};
}

/// Replaces a file as a whole, so that no link that another account creates meanwhile is followed.
Task<ActionResult> FileActions::replace(std::shared_ptr<sessions::Files> files, const Write& write) const {
  auto written = co_await sessions::write_text_file(
      std::move(files), write.path, std::string(as_text(write.content)), {}, sessions::Links::refuse);
  if (written) co_return ActionResult();
  auto text = fmt::format("Could not write {}: {}", valid_text(write.path),
                          connect::host_words(written.error().message, longest_reason));
  // The error doesn't tell whether the channel still works.
  if (auto answer = co_await client->real_path("/"); !answer) {
    note(answer.error());
    text += "; the new version may be there nevertheless. Check the file before you rely on it.";
  }
  co_return ActionResult::failed(std::move(text));
}

Task<ActionResult> FileActions::write(Write write) const {
  ActionResult done{
      {fmt::format("{} {} bytes to {}{}.", write.append ? "Appended" : "Wrote", write.content.size(),
                   valid_text(write.path), write.as_root ? " as root" : "")}};
  if (write.as_root && !write.append) {
    auto files = std::make_shared<sessions::RemoteFiles>(client);
    // Files that the system generates, such as those in /proc/sys, can't be replaced. They have no size.
    auto old = co_await client->lstat(write.path);
    bool in_place = old && old->is_regular() && old->size == 0 &&
                    co_await sessions::only_root_changes_folder_of(files, write.path);
    if (!in_place) {
      auto replaced = co_await replace(sessions::files_for_root(files, client), write);
      co_return replaced.is_error ? std::move(replaced) : std::move(done);
    }
  }
  // The file is written in place, to keep links, owner and permissions.
  using How = wire::sftp::Write;
  auto old = write.append ? std::nullopt : co_await read_old(*client, write.path);
  auto file = co_await client->open_writer(write.path, write.append ? How::append : How::replace);
  if (!file) co_return failed("open", write.path, file.error());
  auto written = co_await write_and_close(std::move(*file), write.content);
  if (written) co_return done;
  bool is_restored = false;
  if (old && written.error().kind == Failure::Kind::status)
    if (auto again = co_await client->open_writer(write.path, How::replace))
      is_restored = (co_await write_and_close(std::move(*again), *old)).has_value();
  co_return ActionResult::failed(failed("write", write.path, written.error()).text +
                                 (is_restored
                                      ? "; the file has its old content."
                                      : "; the file may be incomplete now. Check it before you rely on it."));
}

}  // namespace vostel::agents
