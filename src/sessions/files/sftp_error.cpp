/*
 * Puts the words for an error's kind before its message, and makes the Error that pages get.
 */
#include "sessions/files/sftp_error.h"

#include "sessions/files/page_path.h"

namespace vostel::sessions {

std::string SftpError::text() const {
  // Indexed by Kind, so the order must be that of the enum: not_found is 3 and gives "Not found:
  // ".
  static constexpr std::string_view kinds[] = {
      "IO error: ", "SSH error: ", "Invalid input: ", "Not found: ", "Internal error: "};
  return std::string(kinds[size_t(kind)]) + message;
}

SftpError::operator Error() const { return {to_page(text()), {}, told}; }

}  // namespace vostel::sessions
