#include "pkg/expr/mathexp/budget.h"

#include <algorithm>

#include "pkg/expr/mathexp/values.h"

namespace lumeris::mathexp {
namespace {

constexpr size_t MinPoints = 100;

}  // namespace

void Budget::Raise(const Results& answer) {
  for (const Value& value : answer.Values) {
    limit += std::max(value.Len(), MinPoints);
  }
}

Result<> Budget::Take(size_t points, size_t values) {
  points = std::max(points, MinPoints);
  if (values > 0 && points > (limit - taken) / values) {
    return errors::Format("would make more than %d points", limit);
  }
  taken += points * values;
  return {};
}

}  // namespace lumeris::mathexp
