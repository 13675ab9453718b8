#pragma once

#include "wire/sftp/session.h"

namespace vostel::wire::sftp {

/// Reads an open directory to its end. Servers send about a hundred names at a time, so several pages are
/// requested at once: a distant folder with thousands of files opens in a few round trips.
class Listing : public std::enable_shared_from_this<Listing> {
 public:
  static Task<Result<std::vector<Entry>, Failure>> read(std::shared_ptr<Handle> directory, size_t enough);

  Listing(std::shared_ptr<Handle> directory, size_t enough)
      : directory_(std::move(directory)), enough_(enough) {}

 private:
  void ask();
  void answered(Result<std::vector<Entry>, Failure> page);

  std::shared_ptr<Handle> directory_;
  size_t enough_;  ///< entries
  std::shared_ptr<ListingGuard> guard_ = std::make_shared<ListingGuard>();
  std::vector<Entry> entries_;
  size_t under_way_ = 0, most_under_way_ = 2;
  bool at_end_ = false;
  Reply<Result<std::vector<Entry>, Failure>> result_;
};

}  // namespace vostel::wire::sftp
