#pragma once

#include "base/tmpl/function.h"

namespace lumeris::tmpl {

/// The functions of the language, but for "and" and "or", which evaluate their own arguments.
const FuncMap& BuiltInFunctions();

}  // namespace lumeris::tmpl
