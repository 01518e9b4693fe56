#pragma once

#include "pkg/services/ngalert/eval/eval.h"

namespace lumeris::ngalert::eval {

/// What the answer to a condition's queries says of each series. The results have no times yet.
Results ReadResults(const backend::QueryDataResponse& answer, const PreparedCondition& condition);

}  // namespace lumeris::ngalert::eval
