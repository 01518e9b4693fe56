#pragma once

#include "base/tmpl/function.h"

namespace lumeris::tmpl {

/// The methods of times and of the durations between them; null for any other type.
const Methods* MethodsOfTimes(const records::Type& type);

}  // namespace lumeris::tmpl
