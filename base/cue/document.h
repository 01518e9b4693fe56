#pragma once

#include "base/cue/syntax.h"

namespace lumeris::cue {

/// The one JSON value that the source's text is.
Result<Expr> ReadDocument(Source& source);

}  // namespace lumeris::cue
