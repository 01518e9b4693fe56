#pragma once

#include "pellow/type_info.h"

namespace lumeris::pellow {

/// What the bytes of a value mean.
struct Meaning {
  TypeID Id;
  uint8_t Scale = 0;
  pellow::Collation Collation{};
};

/// `ReadValue` for bytes that have been read already.
Result<> Decode(const Meaning& type, std::string_view bytes, sql::Value& out);

/// The bytes of a date or time; 0 for other types.
size_t SizeOfTime(TypeID id, int scale);

}  // namespace lumeris::pellow
