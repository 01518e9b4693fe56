#pragma once

#include "base/records/records.h"

/// The tests that decide whether a field of a bean counts as set. Conditions, inserts and updates each pick their own.
namespace lumeris::brelko {

/// A plain false, 0 or empty text, or what the type's own `IsZero` says (the zero time). Never a list, a map, an
/// absent optional or an enumeration.
bool IsZero(records::ConstRef value);

/// `IsZero`, or an absent optional, or an empty list or map.
bool IsZeroValue(records::ConstRef value);

/// A record whose fields are absent, zero records, or `IsZero`.
bool IsStructZero(records::ConstRef record);

/// A list or array whose elements, if any, are `IsZero`.
bool IsArrayValueZero(records::ConstRef list);

}  // namespace lumeris::brelko
