#include "agents/tools/file_actions.h"

#include "base/encoding.h"
#include "base/text.h"
#include "connect/host_words.h"

namespace vostel::agents {
namespace {

constexpr size_t most_entries = 1000;
constexpr size_t longest_reason = 300;
constexpr uint64_t last_offset = INT64_MAX;  ///< the maximum size of a file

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

}  // namespace

ActionResult FileActions::failed(std::string_view verb, const std::string& path,
                                 const wire::sftp::Failure& failure) const {
  using Kind = wire::sftp::Failure::Kind;
  // A server that is blocked, for example by a pipe without a writer, can't process other requests on this
  // channel.
  if (failure.kind == Kind::channel || failure.kind == Kind::timed_out) {
    connection->forget(client);
    place = nullptr;
  }
  return ActionResult::failed(
      fmt::format("Could not {} {}: {}", verb, path, connect::host_words(failure.text(), longest_reason)));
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

Task<ActionResult> FileActions::read(std::string path, uint64_t offset, uint64_t most) const {
  auto file = co_await client->open_reader(path);
  if (!file) co_return failed("open", path, file.error());
  auto attributes = co_await file->stat();
  uint64_t end = std::min(attributes ? attributes->size.value_or(last_offset) : last_offset, last_offset);
  size_t cap = std::min<uint64_t>(most, most_bytes);
  Bytes bytes;
  // Nothing is read from beyond the end. Files that the system generates have no size, but from an offset,
  // /proc/PID/mem has what the user types in other programs.
  if (offset <= end) {
    file->seek(offset);
    bytes.resize(cap + 1);  // one byte more shows whether the file continues
  }
  size_t filled = 0;
  while (filled < bytes.size()) {
    auto count = co_await file->read(std::span(bytes).subspan(filled));
    if (!count) co_return failed("read", path, count.error());
    if (*count == 0) break;
    filled += *count;
  }
  bool truncated = filled > cap;
  bytes.resize(std::min(filled, cap));
  bool is_text = is_utf8(bytes);
  json::object told{{"encoding", is_text ? "utf-8" : "base64"},
                    {"content", is_text ? as_text(bytes) : to_base64(bytes)},
                    {"offset", offset},
                    {"bytes", bytes.size()}};
  if (attributes && attributes->size) told["fileSize"] = *attributes->size;
  told["truncated"] = truncated;
  co_return ActionResult{{record::indented(told)}};
}

Task<ActionResult> FileActions::write(Write write) const {
  auto how = write.append ? wire::sftp::Write::append : wire::sftp::Write::replace;
  auto file = co_await client->open_writer(write.path, how);
  if (!file) co_return failed("open", write.path, file.error());
  auto written = co_await file->write(write.content);
  if (written) written = co_await file->close();
  if (!written) {
    // The file is written in place, to keep links, owner and permissions.
    co_return ActionResult::failed(failed("write", write.path, written.error()).text +
                                   " The file may be incomplete now. Check it before you rely on it.");
  }
  co_return ActionResult{{fmt::format("{} {} bytes to {}{}.", write.append ? "Appended" : "Wrote",
                                      write.content.size(), write.path, write.as_root ? " as root" : "")}};
}

}  // namespace vostel::agents
