/*
 * Adds up the names, bytes and answers of one listing and refuses further answers once a total
 * exceeds its limit.
 */
#include "wire/sftp/listing_guard.h"

#include "base/log.h"

namespace vostel::wire::sftp {
namespace {
constexpr Log log{"vostel_lib::sftp::listing_guard"};
}

bool ListingGuard::admits(const PacketReader::Start& answer) {
  // Answers without names, such as the final status, aren't counted.
  if (stopped_ || answer.type != Type::name) return !stopped_;
  entries_ += answer.names;
  bytes_ += answer.length;
  replies_ += 1;
  // A total may reach its limit: 100,002 entries pass, 100,003 don't.
  if (entries_ <= most_entries && bytes_ <= most_bytes && replies_ <= most_replies) return true;
  log.warn("[SFTP] directory listing stopped: over {} entries, {} bytes or {} replies", most_entries,
           most_bytes, most_replies);
  stopped_ = true;
  return false;
}

}  // namespace vostel::wire::sftp
