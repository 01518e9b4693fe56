#pragma once

#include <string_view>

#include "pkg/services/ngalert/eval/eval.h"

namespace lumeris::ngalert::api {

/// What an external ruler answers to an instant query, as the results of an evaluation in which each sample is an
/// alert. Fails for other results than scalars and vectors.
Result<eval::Results> InstantQueryResults(std::string_view answer);

}  // namespace lumeris::ngalert::api
