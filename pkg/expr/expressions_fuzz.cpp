#include <cstdint>

#include "base/text/strings.h"
#include "pkg/expr/mathexp/expr.h"
#include "plugin-sdk/data/frame_json.h"

namespace lumeris::mathexp {
namespace {

data::FieldPtr Times(std::initializer_list<int64_t> seconds) {
  data::FieldPtr times = data::NewField<Time>("time");
  for (const int64_t second : seconds) {
    times->Push(Time::FromUnix(second));
  }
  return times;
}

Value SeriesOf(data::Labels labels, const data::FieldPtr& times, std::vector<data::Optional<double>> values) {
  return MUST(
      Series::FromFrame(*data::NewFrame("", {times, data::NewField("v", std::move(labels), std::move(values))})));
}

const Vars& Variables() {
  static const data::FieldPtr times = Times({1, 2, 3});
  static const Vars vars{
      {"A", {{SeriesOf({{"a", "1"}}, times, {1.0, {}, -0.5}), SeriesOf({{"a", "2"}}, times, {0.0, 1e308, 3.0})}}},
      {"B", {{SeriesOf({{"a", "1"}, {"b", "x"}}, Times({3, 1, 1}), {7.0, 8.0, {}}), NoData()}}},
      {"C", {{Number{"c", nullptr, 3}, Number{"c", std::make_shared<data::Labels>(data::Labels{{"b", "x"}}), {}}}}},
      {"D", {{NoData()}}},
      {"E", {}},
  };
  return vars;
}

}  // namespace
}  // namespace lumeris::mathexp

// The input is an expression. What it computes must become frames that can be written.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace lumeris;
  const Result<mathexp::Expr> expression = mathexp::Expr::New({reinterpret_cast<const char*>(data), size});
  // Each operator can double the values, and thousands of operators on the most that are allowed take minutes.
  if (!expression.Ok() || expression->VarNames().size() > 12) {
    return 0;
  }
  mathexp::Budget budget;
  if (const Result<mathexp::Results> results = expression->Execute({}, "X", mathexp::Variables(), budget);
      results.Ok()) {
    for (const data::FramePtr& frame : results->AsDataFrames("X")) {
      MUST(frame->MarshalJSON());
    }
  }
  return 0;
}
