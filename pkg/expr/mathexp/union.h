#pragma once

#include <vector>

#include "pkg/expr/mathexp/budget.h"
#include "pkg/expr/mathexp/values.h"

namespace lumeris::mathexp {

/// Two values that an operator combines, by their indexes, and the labels of what comes out.
struct Union {
  size_t Left;
  size_t Right;
  SharedLabels Labels;
};

/// The pairs of values of which one has all labels of the other, for each left value in turn. If there are none, the
/// only value of one side meets the only one of the other. Takes room for what can come out of the pairs.
Result<std::vector<Union>> Unite(const std::vector<Value>& left, const std::vector<Value>& right, Budget& budget);

}  // namespace lumeris::mathexp
