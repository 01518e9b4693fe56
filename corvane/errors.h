#pragma once

#include "base/errors/error.h"

namespace lumeris::corvane {

/// Every report of data that doesn't fit its schema has it as its cause.
inline constexpr errors::Named ErrInvalidData{"data not a valid instance of schema"};

// Why a value can't be bound.
inline constexpr errors::Named ErrValueNotExist{"cue value does not exist"};
inline constexpr errors::Named ErrValueNotALineage{"not a lineage"};
inline constexpr errors::Named ErrInvalidLineage{"invalid lineage"};

}  // namespace lumeris::corvane
