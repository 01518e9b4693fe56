#pragma once

#include "base/cue/syntax.h"

namespace lumeris::cue {

/// The one JSON value that the source's text is. A key that comes again must have the same value.
Result<Expr> ReadDocument(Source& source);

}  // namespace lumeris::cue
