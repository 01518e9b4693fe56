#pragma once

#include "base/errors/result.h"

namespace lumeris::brelko {

inline constexpr errors::Named ErrParamsType{"Params type error"};
inline constexpr errors::Named ErrTableNotFound{"Table not found"};
inline constexpr errors::Named ErrUnSupportedType{"Unsupported type error"};
inline constexpr errors::Named ErrNotExist{"Record does not exist"};
/// The cache cannot serve the query, which then goes to the database. Callers of a read never get this error.
inline constexpr errors::Named ErrCacheFailed{"Cache failed"};
inline constexpr errors::Named ErrNeedDeletedCond{"Delete action needs at least one condition"};
inline constexpr errors::Named ErrNotImplemented{"Not implemented"};
inline constexpr errors::Named ErrConditionType{"Unsupported condition type"};
inline constexpr errors::Named ErrNoElementsOnSlice{"No element on slice when insert"};

/// The payload of an insert's failure that came after rows were written. Its text is that of its cause.
struct PartialInsert {
  int64_t Rows = 0;
  Error Failure;

  std::string Text() const { return std::string(Failure.Text()); }
  Error Cause() const { return Failure; }
};

/// The rows that an insert wrote, even if it failed afterwards: at a later argument, or at a new id that does not fit
/// its field. They stay unless a transaction around them is rolled back.
inline int64_t RowsInserted(const Result<int64_t>& outcome) {
  const PartialInsert* partial = outcome.Ok() ? nullptr : outcome.Err().Payload<PartialInsert>();
  return partial != nullptr ? partial->Rows : outcome.Or(0);
}

}  // namespace lumeris::brelko
