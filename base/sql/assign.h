#pragma once

#include <string_view>

#include "base/records/records.h"
#include "base/sql/value.h"

/// Conversions from database values to plain variables. A number that does not fit its variable is an error that
/// `Is(text::ErrRange)`, and leaves the variable alone; only 64-bit ones take the bits of the other sign.
namespace lumeris::sql {

/// Stores a value into a plain or optional variable, or into one that scans, by way of its text where the kinds differ.
Result<> ConvertAssign(records::Ref destination, const Value& source);

/// Stores into an integer variable.
Result<> AssignInteger(records::Ref destination, int64_t value);

/// Read a decimal text into an integer variable, and into a float variable.
Result<> ParseIntegerInto(std::string_view digits, records::Ref destination);
Result<> ParseFloatInto(std::string_view digits, records::Ref destination);

/// Has `Result<> fill(records::Ref)` fill a new value, which becomes the optional's only if that succeeds.
template <class Fill>
Result<> SetThroughOptional(records::Ref optional, Fill fill) {
  const records::Type& type = *optional.type;
  const records::Box fresh(type);
  TRY(fill(records::Ref(type.element(), type.append(fresh.Get().value))));
  type.copy(optional.value, fresh.Get().value);
  return {};
}

/// "int8" also for an enumeration over it.
std::string NumberName(const records::Type& type);

}  // namespace lumeris::sql
