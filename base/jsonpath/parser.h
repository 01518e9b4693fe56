/*
 * Declares the step from a path's text to a `Query` tree, or an error.
 */
#pragma once

#include <string_view>

#include "base/errors/result.h"
#include "base/jsonpath/tree.h"

namespace lumeris::jsonpath {

Result<Query> ParsePath(std::string_view text);

}  // namespace lumeris::jsonpath
