/*
 * Opens an SFTP session over a byte stream and offers file operations on it. `start` exchanges
 * versions, notes which known extensions the server has, and asks for its limits if it can; the
 * session keeps the outcome as its offer. After that, a typical method packs its arguments into a
 * request with `with_paths` and hands it to `ask` along with the function that reads the answer.
 * Operations that need an extension go through `ask_extended`, which looks at the offer first.
 */
#include "wire/sftp/client.h"

#include "rt/threads.h"
#include "wire/sftp/listing.h"
#include "wire/sftp/write_behind.h"

namespace vostel::wire::sftp {
namespace {

static_assert(listing_too_large == ListingGuard::message);

struct Extension {
  std::string_view name, version;
  bool Offer::* offered;
};
constexpr Extension limits{"limits@openssh.com", "1", &Offer::limits};
constexpr Extension fsync{"fsync@openssh.com", "1", &Offer::fsync};
constexpr Extension posix_rename{"posix-rename@openssh.com", "1", &Offer::posix_rename};
constexpr Extension hardlink{"hardlink@openssh.com", "1", &Offer::hardlink};
constexpr Extension statvfs{"statvfs@openssh.com", "2", &Offer::statvfs};
constexpr Extension expand_path{"expand-path@openssh.com", "1", &Offer::expand_path};

/// The server's version packet: pairs of an extension's name and its version.
Result<Offer, Failure> read_offer(const Packet& packet, Offer offer) {
  auto in = TRY(read_body(packet, Type::version));
  while (in.left() > 0) {
    auto name = in.text(), version = in.text();
    for (const Extension& known : {limits, fsync, posix_rename, hardlink, statvfs, expand_path})
      if (name == known.name && version == known.version) offer.*known.offered = true;
  }
  if (!in.ok()) return std::unexpected(Failure{Failure::Kind::unexpected});
  return offer;
}

/// Smaller limits are ignored: every server must accept 32 KiB, and a file that is read or written in pieces
/// of a few bytes would need hundreds of thousands of requests at a time.
constexpr uint64_t least_limit = 4 * 1024;

/// A limit of 0 means that the server doesn't state one.
Result<Offer, Failure> read_limits(const Packet& packet, Offer offer) {
  auto in = TRY(read_body(packet, Type::extended_reply));
  uint64_t longest_packet = in.u64(), read = in.u64(), write = in.u64(), handles = in.u64();
  if (!in.ok()) return std::unexpected(Failure{Failure::Kind::unexpected});
  // Doesn't go above the limit that is already in the offer. A stated limit of 1000 becomes 4096.
  if (longest_packet) offer.longest_packet = std::clamp(longest_packet, least_limit, offer.longest_packet);
  // A packet needs room for its header fields beside the file's bytes.
  uint64_t content = offer.longest_packet - std::min<uint64_t>(offer.longest_packet / 2, 1024);
  // Raised to the least limit first and capped by the packet afterwards, so the packet has the
  // last word. With packets of 4096 bytes, `content` is 4096 - 1024 = 3072, and a stated 1000
  // becomes 4096 and then 3072. The cap also applies to values the server left unstated.
  if (read) offer.longest_read = std::max(read, least_limit);
  if (write) offer.longest_write = std::max(write, least_limit);
  offer.longest_read = std::min(offer.longest_read, content);
  offer.longest_write = std::min(offer.longest_write, content);
  if (handles) offer.most_handles = handles;
  return offer;
}

/// Runs on the session's strand, where the offer may be changed.
auto accept(std::shared_ptr<Session> session, Result<Offer, Failure> (*read)(const Packet&, Offer)) {
  // The lambda keeps the session alive until the answer is read. `read` works on a copy of the
  // offer, so a failure leaves the session's as it was.
  return [session, read](const Packet& answer) -> Result<void, Failure> {
    session->accept(TRY(read(answer, session->offer())));
    return {};
  };
}

template <class Field>
bool has_nul(const Field& field) {
  // Numbers and attributes may well contain zero bytes, so only fields that convert to a text are
  // searched.
  if constexpr (std::convertible_to<Field, std::string_view>) return std::string_view(field).contains('\0');
  return false;
}

/// A request in which every text is a path, or the name of an extension.
template <class... Fields>
Request with_paths(Type type, const Fields&... fields) {
  return {.packet = packet(type, fields...), .has_bad_path = (has_nul(fields) || ...)};
}

// `fields` are taken by value because the coroutine may still run when the caller's strings are
// gone. `extension` can be a reference, since the callers pass constants.
template <class T, class... Fields>
Task<Result<T, Failure>> ask_extended(std::shared_ptr<Session> session, const Extension& extension,
                                      Result<T, Failure> (*read)(const Packet&), Fields... fields) {
  // Without the offer nothing is sent, and the caller gets a status failure that names the
  // extension.
  if (!(session->offer().*extension.offered))
    co_return std::unexpected(
        Failure{Failure::Kind::status, std::string(extension.name), Status::unsupported});
  co_return co_await ask(session, with_paths(Type::extended, extension.name, fields...), read);
}

}  // namespace

Task<Result<std::shared_ptr<Client>, Failure>> Client::start(std::unique_ptr<ByteStream> stream,
                                                             Options options) {
  auto session =
      std::make_shared<Session>(std::move(stream), options.strand ? options.strand : rt::new_wire_strand(),
                                Patience{options.start_limit, options.answer_limit, options.sync_limit},
                                options.light_load ? std::optional(LightLoad()) : std::nullopt);
  // Made before the handshake, so that its destructor closes the session if a step below fails.
  std::shared_ptr<Client> client(new Client(session));
  // Comes before the session starts, because later changes to the offer belong on its strand.
  session->accept({.most_handles = options.most_handles});
  session->start();
  CO_TRY(co_await ask(session, {packet(Type::init)}, accept(session, read_offer)));
  if (session->offer().limits)
    CO_TRY(co_await ask(session, {packet(Type::extended, limits.name)}, accept(session, read_limits)));
  co_return client;
}

Client::~Client() { close(); }

bool Client::is_open() const { return session_->is_open(); }

Task<> Client::ended() { return rt::on(session_->strand(), Session::ended(session_)); }

void Client::close() { session_->close({Failure::Kind::channel, "The SFTP channel is closed"}); }

Task<Result<FileReader, Failure>> Client::open_reader(std::string path, std::optional<uint64_t> size) {
  auto handle = co_await open(session_, with_paths(Type::open, path, uint32_t{flag_read}, Attributes{}));
  co_return FileReader(CO_TRY(std::move(handle)), size);
}

Task<Result<FileWriter, Failure>> Client::open_writer(std::string path, Write how, Attributes attributes) {
  // Indexed by `Write`, so the rows must stay in the order of its values. The exclusive flag makes
  // the server refuse a file that already exists.
  static constexpr uint32_t flags[] = {
      flag_write | flag_create | flag_truncate,
      flag_read | flag_write | flag_create | flag_truncate | flag_exclusive,
      flag_write | flag_create | flag_append,
      flag_write,
  };
  auto handle = co_await open(session_, with_paths(Type::open, path, flags[size_t(how)], attributes));
  FileWriter writer(CO_TRY(std::move(handle)), how == Write::append);
  if (how == Write::append) {
    // Some servers use the request's offset even for a file opened for appending.
    auto known = co_await writer.stat();
    // For a file of 1000 bytes, writing begins at offset 1000. A failed `stat` isn't treated as an
    // error; the writer then keeps the offset it was made with.
    if (known && known->size) writer.behind_->begin_at(*known->size);
  }
  co_return writer;
}

Task<Result<std::vector<Entry>, Failure>> Client::read_directory(std::string path, size_t enough) {
  auto directory = co_await open(session_, with_paths(Type::opendir, path));
  co_return co_await Listing::read(CO_TRY(std::move(directory)), enough);
}

// Not a coroutine, like the other methods that return `ask` directly: the packet is built during
// the call, so it doesn't depend on `path` afterwards.
Task<Result<void, Failure>> Client::make_directory(std::string path, Attributes attributes) {
  return ask(session_, with_paths(Type::mkdir, path, attributes), read_ok);
}

Task<Result<void, Failure>> Client::remove_directory(std::string path) {
  return ask(session_, with_paths(Type::rmdir, path), read_ok);
}

Task<Result<Attributes, Failure>> Client::stat(std::string path) {
  return ask(session_, with_paths(Type::stat, path), read_attributes);
}

// Describes a symbolic link itself, where `stat` describes its target.
Task<Result<Attributes, Failure>> Client::lstat(std::string path) {
  return ask(session_, with_paths(Type::lstat, path), read_attributes);
}

Task<Result<void, Failure>> Client::set_stat(std::string path, Attributes changes) {
  return ask(session_, with_paths(Type::setstat, path, changes), read_ok);
}

Task<Result<void, Failure>> Client::remove(std::string path) {
  return ask(session_, with_paths(Type::remove, path), read_ok);
}

// Waits for no answer, so the caller doesn't learn whether the file was removed.
void Client::discard(std::string path) { session_->post(with_paths(Type::remove, path)); }

Task<Result<void, Failure>> Client::rename(std::string from, std::string to) {
  return ask(session_, with_paths(Type::rename, from, to), read_ok);
}

Task<Result<std::string, Failure>> Client::real_path(std::string path) {
  return ask(session_, with_paths(Type::realpath, path), read_one_name);
}

Task<Result<std::string, Failure>> Client::read_link(std::string path) {
  return ask(session_, with_paths(Type::readlink, path), read_one_name);
}

// Unlike `rename`, this replaces an existing target. The extension needs its `sftp::`, since the
// bare name would mean this method.
Task<Result<void, Failure>> Client::posix_rename(std::string from, std::string to) {
  return ask_extended(session_, sftp::posix_rename, read_ok, std::move(from), std::move(to));
}

Task<Result<void, Failure>> Client::hard_link(std::string existing, std::string link) {
  return ask_extended(session_, hardlink, read_ok, std::move(existing), std::move(link));
}

Task<Result<FileSystem, Failure>> Client::file_system(std::string path) {
  return ask_extended(session_, statvfs, read_file_system, std::move(path));
}

// Also resolves a leading `~`, which `real_path` isn't required to do.
Task<Result<std::string, Failure>> Client::expand_path(std::string path) {
  return ask_extended(session_, sftp::expand_path, read_one_name, std::move(path));
}

}  // namespace vostel::wire::sftp
