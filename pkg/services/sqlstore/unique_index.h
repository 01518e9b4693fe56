#pragma once

#include <string_view>

#include "base/errors/error.h"

namespace lumeris::migrator {
class Dialect;
}

namespace lumeris::sqlstore {

/// Whether a row was refused because of the unique index that ends with this column.
bool IsTaken(const migrator::Dialect& dialect, const Error& error, std::string_view lastColumn);

}  // namespace lumeris::sqlstore
