/*
 * Checks how frames become series and how results become frames again. The first tests feed
 * `Series::FromFrame` frames that it accepts or refuses, comparing text or error messages. The
 * others look at sharing: equal times must end up in the same memory, while names, reference ids
 * and other headings must stay separate.
 */
#include "pkg/expr/mathexp/values.h"

#include <limits>

#include "base/testkit/expect.h"
#include "pkg/expr/mathexp/testkit/values.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::mathexp {
namespace {

using data::NewField;
using data::Optional;

const data::FieldPtr Times = NewField<Time>("time", {}, {Time::FromUnix(1), Time::FromUnix(2), Time::FromUnix(3)});

TEST(Series, IsMadeOfATimeFieldAndOneThatReadsAsNumbers) {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // The fields may come in either order, and null stays apart from NaN. Labels that are set but
  // empty print as "{}". In the text field, "x" doesn't read as a number, so the "3" after it is
  // null too. Two empty fields make a series without points.
  const std::pair<std::vector<data::FieldPtr>, std::string_view> cases[] = {
      {{NewField<double>("v", data::Labels{{"a", "b"}}, {1, nan, 3}), Times}, "series v{a=b} 1:1 2:NaN 3:3"},
      {{Times, NewField<Optional<double>>("v", {}, {1.0, {}, nan})}, "series v 1:1 2:null 3:NaN"},
      {{Times, NewField<int64_t>("v", data::Labels{}, {1, 2, 3})}, "series v{} 1:1 2:2 3:3"},
      {{Times, NewField<Optional<bool>>("v", {}, {true, {}, false})}, "series v 1:1 2:null 3:0"},
      {{Times, NewField<std::string>("v", {}, {"1", "x", "3"})}, "series v 1:1 2:null 3:null"},
      {{NewField<Optional<Time>>("t", {}, {Time::FromUnix(5)}), NewField<float>("v", {}, {1.5F})}, "series v 5:1.5"},
      {{NewField<Time>("t"), NewField<double>("v")}, "series v"},
  };
  for (const auto& [fields, text] : cases) {
    EXPECT_EQ(testkit::Text({{MUST(Series::FromFrame(*data::NewFrame("", fields)))}}), text);
  }
  // The frame's name goes before the field's, and it is given to a field of the series' own, so
  // the source still says "v".
  const data::FramePtr named = data::NewFrame("cpu", {Times, NewField<double>("v", {}, {1, 2, 3})});
  EXPECT_EQ(testkit::Text({{MUST(Series::FromFrame(*named))}}), "series cpu 1:1 2:2 3:3");
  EXPECT_EQ(named->Fields[1]->Name, "v");
}

TEST(Series, RefusesFramesOfAnotherShape) {
  const data::FieldPtr numbers = NewField<double>("v", {}, {1, 2, 3});
  // A second time field takes the place of the first and leaves no values. Text that starts with
  // "x" has no leading number and so isn't a value field. The empty integer field is refused as
  // well, unlike the empty float64 one above.
  const std::pair<std::vector<data::FieldPtr>, std::string_view> cases[] = {
      {{Times, numbers, numbers}, "frame must have exactly two fields to be a series, has 3"},
      {{numbers, numbers}, "no time column found in frame cpu"},
      {{Times, Times}, "no float64 value column found in frame cpu"},
      {{Times, NewField<std::string>("v", {}, {"x", "2", "3"})}, "no float64 value column found in frame cpu"},
      {{NewField<Time>("t"), NewField<int64_t>("v")}, "no float64 value column found in frame cpu"},
      {{NewField<Optional<Time>>("t", {}, {Optional<Time>()}), NewField<double>("v", {}, {1})},
       "time series with null time stamps are not supported"},
      {{Times, NewField<double>("v", {}, {1})},
       "frame has different field lengths, field 0 is len 3 but field 1 is len 1"},
  };
  for (const auto& [fields, message] : cases) {
    EXPECT_FAILS(Series::FromFrame(*data::NewFrame("cpu", fields)), std::string(message));
  }
}

TEST(Series, SharesItsTimesWithANeighbour) {
  // Compares addresses, as equal times alone wouldn't show that the memory is shared.
  const auto cells = [](const Series& series) { return series.Times().data(); };
  const auto frame = [](int64_t second, std::string name) {
    return data::NewFrame(
        "", {NewField<Time>(std::move(name), {}, {Time::FromUnix(second)}), NewField<double>("", {}, {1})});
  };
  const Series first = MUST(Series::FromFrame(*frame(1, "t")));
  // The times match but the names differ: the cells must be the first series' and the heading this
  // one's own. With another time, as in `other`, nothing may be taken from the neighbour.
  const Series same = MUST(Series::FromFrame(*frame(1, "time"), &first));
  const Series other = MUST(Series::FromFrame(*frame(2, "t"), &first));
  EXPECT_EQ(cells(same), cells(first));
  EXPECT_EQ(same.AsDataFrame()->Fields[0]->Name, "time");
  EXPECT_EQ(other.Times()[0], Time::FromUnix(2));
}

TEST(Results, BecomeFramesWithHeadersOfTheirOwn) {
  const data::FramePtr source = data::NewFrame("cpu", {Times, NewField<Optional<double>>("v", {}, {1.0, {}, 3.0})});
  source->RefID = "A";
  source->EnsureMeta().ExecutedQueryString = "select";
  source->Fields[1]->EnsureConfig().Unit = "s";
  // `NoData` holds `source` itself, not a copy, so an id written to its frame directly would show
  // up in `source`.
  const Results results{{MUST(Series::FromFrame(*source)), NoData(source), Scalar{"s", 1}}};

  const data::Frames first = results.AsDataFrames("B");
  // Made before the first frames are checked: if the two calls shared frames, the "B" of the first
  // would have become "C".
  const data::Frames second = results.AsDataFrames("C");
  EXPECT_EQ(source->RefID, "A");
  for (size_t i = 0; i < first.size(); ++i) {
    EXPECT_EQ(first[i]->RefID, "B");
    EXPECT_EQ(second[i]->RefID, "C");
  }
  EXPECT_EQ(first[0]->Meta->ExecutedQueryString, "select");
  // The unit survives because a nullable float64 field is kept with its config rather than made
  // anew.
  EXPECT_EQ(first[0]->Fields[1]->Config->Unit, "s");
}

}  // namespace
}  // namespace lumeris::mathexp
