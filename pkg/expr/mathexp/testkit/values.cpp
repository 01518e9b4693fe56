/*
 * Builds values from short literals and turns results back into text, so that tests can compare
 * whole results as strings. `SeriesOf` goes through a frame and `Series::FromFrame`, as an answer
 * from a data source does, and `Text` goes through `AsDataFrames`, so both conversions are
 * exercised along the way.
 */
#include "pkg/expr/mathexp/testkit/values.h"

#include "base/text/strings.h"

namespace lumeris::mathexp {

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// `Results`, outside `testkit`.
void PrintTo(const Results& results, std::ostream* out) {
  *out << testkit::Text(results);
}

namespace testkit {

Value SeriesOf(std::string name, const data::Labels& labels,
               const std::vector<std::pair<int64_t, NullableFloat>>& points) {
  const data::FieldPtr times = data::NewField<Time>("time");
  const data::FieldPtr values = data::NewField<data::Optional<double>>(std::move(name));
  // Without labels the field's stay unset, which prints no braces; a set but empty map prints
  // "{}".
  if (!labels.empty()) {
    values->Labels = labels;
  }
  for (const auto& [second, value] : points) {
    times->Push(Time::FromUnix(second));
    value ? values->Push(*value) : values->PushNull();
  }
  return MUST(Series::FromFrame(*data::NewFrame("", {times, values})));
}

Value NumberOf(const data::Labels& labels, NullableFloat value) {
  return Number{"n", labels.empty() ? nullptr : std::make_shared<const data::Labels>(labels), value};
}

std::string Text(const Results& results) {
  // Indexed by the number of the `ReturnType`, so the order must follow that enum.
  constexpr std::string_view Kinds[] = {"string", "scalar", "number", "series", "variant", "no data"};
  std::vector<std::string> lines;
  const data::Frames frames = results.AsDataFrames("X");
  for (size_t i = 0; i < frames.size(); ++i) {
    const data::Frame& frame = *frames[i];
    std::string& line = lines.emplace_back(Kinds[static_cast<size_t>(results.Values[i].Type())]);
    if (frame.Fields.empty()) {
      continue;
    }
    const data::Field& values = *frame.Fields.back();
    line += " " + values.Name + (values.Labels ? "{" + values.Labels->String() + "}" : "");
    for (int64_t row = 0; row < values.Len(); ++row) {
      const double* value = values.As<data::Optional<double>>().Find(row);
      // Two fields mean a series, with the times first; a number or a scalar has the value field
      // alone.
      line += frame.Fields.size() == 2 ? text::Format(" %d:", frame.Fields[0]->As<Time>().Find(row)->Unix()) : " ";
      line += value != nullptr ? text::ToString(*value) : "null";
    }
  }
  return text::Join(lines, "\n");
}

}  // namespace testkit
}  // namespace lumeris::mathexp
