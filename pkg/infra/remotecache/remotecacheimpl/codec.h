#pragma once

#include <string>
#include <string_view>

#include "base/records/records.h"

/// The form in which values lie in the cache: the name of the type, then the value. Every value begins with a letter
/// for its kind, and a record's fields go by name. So instances of different versions can share a cache: a field that
/// the reader lacks is skipped, one that the writer lacked stays as new, and one whose kind has changed is an error.
namespace lumeris::remotecache {

/// Fails for an opaque type without a JSON form.
Result<std::string> Encode(records::ConstRef value);

/// Into a new value of the type that was encoded. The bytes may be anything.
Result<> Decode(std::string_view bytes, records::Ref value);

}  // namespace lumeris::remotecache
