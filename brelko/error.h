#pragma once

#include "base/errors/error.h"

namespace lumeris::brelko {

inline constexpr errors::Named ErrParamsType{"Params type error"};
inline constexpr errors::Named ErrTableNotFound{"Table not found"};
inline constexpr errors::Named ErrUnSupportedType{"Unsupported type error"};
inline constexpr errors::Named ErrNotExist{"Record does not exist"};
/// The cached road does not apply; it never reaches the caller of a read.
inline constexpr errors::Named ErrCacheFailed{"Cache failed"};
inline constexpr errors::Named ErrNeedDeletedCond{"Delete action needs at least one condition"};
inline constexpr errors::Named ErrNotImplemented{"Not implemented"};
inline constexpr errors::Named ErrConditionType{"Unsupported condition type"};
inline constexpr errors::Named ErrNoElementsOnSlice{"No element on slice when insert"};

}  // namespace lumeris::brelko
