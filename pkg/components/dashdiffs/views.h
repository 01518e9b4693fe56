#pragma once

#include <string>

#include "pkg/components/dashdiffs/delta.h"

namespace lumeris::dashdiffs {

// Both views are parts of a page of the front end, which would evaluate expressions in what users have written.
// So users' texts stand only in elements with "ng-non-bindable", which prevents that.

/// Every line, with its numbers and a sign of its change.
std::string RenderLines(const Delta& document);

/// The changed members with links to their lines.
Result<std::string> RenderSummary(const Delta& document);

}  // namespace lumeris::dashdiffs
