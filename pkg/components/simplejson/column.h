#pragma once

#include <string_view>

#include "base/errors/result.h"

namespace lumeris::sql {
class Value;
}

namespace lumeris::simplejson {

/// For the `Scan` of what is stored as JSON: the column's text or bytes. Any other kind of value is an error.
Result<std::string_view> DocumentIn(const sql::Value& column);

}  // namespace lumeris::simplejson
