#pragma once

#include "record/record.h"

namespace vostel::cache {

/// An optional value as a record's member that is written as null when it is empty.
template <class T>
record::Nullable<T> or_null(std::optional<T> value) {
  record::Nullable<T> member;
  static_cast<std::optional<T>&>(member) = std::move(value);
  return member;
}

}  // namespace vostel::cache
