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

/// The pairs of values whose labels include each other, for each left value in turn. Two values without partners meet
/// all the same when they are the only ones. Takes room for what can come out of them.
Result<std::vector<Union>> Unite(const std::vector<Value>& left, const std::vector<Value>& right, Budget& budget);

}  // namespace lumeris::mathexp
