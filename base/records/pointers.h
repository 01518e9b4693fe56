#pragma once

#include "base/records/records.h"

namespace lumeris::records {

/// Lets a record carry a plain pointer, which no codec follows. Include it where the record is described, and keep the
/// member from the codecs with its tags: `FIELD(HTTPRequest, .json = "-")`.
template <class T>
const Type& DescribeType(Of<T*>) {
  static constexpr Type type = detail::Basics<T*>(Kind::Opaque, "pointer");
  return type;
}

}  // namespace lumeris::records
