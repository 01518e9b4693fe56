#pragma once

#include "base/tmpl/function.h"

namespace lumeris::tmpl {

/// The functions of the language, but for "and" and "or", which evaluate their own arguments.
const FuncMap& BuiltInFunctions();

/// Whether the built-in function of that name makes texts of its arguments, however large they are.
bool PrintsArguments(std::string_view name);

}  // namespace lumeris::tmpl
