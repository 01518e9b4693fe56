#pragma once

// Rows that are read into something other than a bean.

#include <span>
#include <string>

#include "base/records/records.h"
#include "base/sql/types.h"
#include "base/sql/value.h"

namespace lumeris::brelko {

class Engine;

/// The text form of a driver's value: empty for NULL, floats without an exponent, times as RFC 3339, and "0" for the
/// single byte 0, which is how a BIT column says false.
std::string Value2String(const sql::Value& value);

/// Reads a row into a list (a value for each column), a map by column name, or a single value (the first column).
/// NULL is a zero element of a list or map; as a single value it needs a destination that can hold it.
Result<> ScanValues(const Engine& engine, std::span<const sql::Column> columns, std::span<const sql::Value> row,
                    records::Ref destination);

}  // namespace lumeris::brelko
