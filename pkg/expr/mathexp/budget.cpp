#include "pkg/expr/mathexp/budget.h"

#include <algorithm>

#include "pkg/expr/mathexp/values.h"

namespace lumeris::mathexp {
namespace {

constexpr size_t MaxPoints = 10'000'000;
constexpr size_t MinPoints = 100;

Budget::Room RoomFor(size_t points, size_t values) {
  return {.OfValues = MinPoints * values, .OfLength = (std::max(points, MinPoints) - MinPoints) * values};
}

}  // namespace

Budget::Room& Budget::Room::operator+=(const Room& other) {
  OfValues += other.OfValues;
  OfLength += other.OfLength;
  return *this;
}

Budget::Room& Budget::Room::operator-=(const Room& other) {
  OfValues -= other.OfValues;
  OfLength -= other.OfLength;
  return *this;
}

Budget::Budget(const Context& ctx)
    : ctx(ctx), allowance(ctx.Value(tsdb::AllowanceKey) != nullptr ? tsdb::AllowanceOf(ctx) : nullptr) {}

void Budget::Raise(const Results& answer) {
  for (const Value& value : answer.Values) {
    answered += RoomFor(value.Len(), 1);
  }
}

Result<> Budget::Take(size_t points, size_t values) {
  const size_t limit = MaxPoints + answered.Total();
  if (values > 0 && std::max(points, MinPoints) > (limit - taken.Total()) / values) {
    return errors::Format("would make more than %d points", limit);
  }
  taken += RoomFor(points, values);
  if (needsPlace) {
    return allowance->TakePlace(ctx);
  }
  return allowance && HoldsMuch() ? allowance->TakePoints(ctx, taken.Total()) : Result<>();
}

void Budget::StartAgain() {
  taken = {};
  needsPlace = true;
}

void Budget::ReleaseUnused() {
  if (allowance) {
    allowance->KeepPoints(taken.Total());
  }
}

bool Budget::HoldsMuch() const {
  const auto isMuch = [](size_t held, size_t given) { return held > 100'000 + 10 * given; };
  return isMuch(taken.OfValues, answered.OfValues) || isMuch(taken.OfLength, answered.OfLength);
}

}  // namespace lumeris::mathexp
