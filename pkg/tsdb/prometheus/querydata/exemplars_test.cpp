/*
 * Checks the sampling of exemplars through ProcessExemplars alone. Series builds an input frame
 * from pairs of seconds and values, and Sample runs such frames through and writes the remaining
 * rows as "seconds:value". The first test looks at which rows are kept, the second at how the
 * frames are merged and what happens to labels, errors and other frames.
 */
#include "pkg/tsdb/prometheus/querydata/exemplars.h"

#include <cmath>

#include "base/testkit/expect.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::querydata {
namespace {

using data::NewField;

// The custom resultType is what makes ProcessExemplars take the frame for exemplars. The cast cuts
// off fractions of a millisecond, so 1.0005 seconds are stored as 1000 ms.
data::FramePtr Series(std::string job, const std::vector<std::pair<double, double>>& exemplars) {
  std::vector<Time> times;
  std::vector<double> values;
  for (const auto& [seconds, value] : exemplars) {
    times.push_back(Time::FromUnixMilli(static_cast<int64_t>(seconds * 1000)));
    values.push_back(value);
  }
  const data::FramePtr frame = data::NewFrame(
      "", {NewField("Time", {}, std::move(times)), NewField("Value", data::Labels{{"job", job}}, std::move(values))});
  frame->EnsureMeta().Custom = json::Value::Object({{"resultType", "exemplar"}});
  return frame;
}

/// The times in seconds and the values that are left.
std::string Sample(data::Frames frames, Duration step = 10s) {
  const backend::DataResponse sampled =
      ProcessExemplars({.Step = step}, backend::DataResponse{.Frames = std::move(frames)});
  // The merged frame is appended last, after all others.
  const data::Frame& frame = *sampled.Frames->back();
  std::string text;
  for (int64_t row = 0; row < frame.Rows(); ++row) {
    text += text::Format("%v:%v ", MUST(frame.FloatAt(0, row)) / 1000, MUST(frame.FloatAt(1, row)));
  }
  return text;
}

TEST(PrometheusExemplars, KeepTheGreatestOfEachStepAndWhatLiesFarBelow) {
  // The deviation is a little over 4.
  const std::vector<std::pair<double, double>> one = {{1, 9}, {2, 0.5}, {3, 10}, {4, 0}, {11, 5}};
  // Twice the deviation is about 9.28. In the first step 10 is kept, 9 is too close, 0.5 lies 9.5
  // below and is kept, and 0 is too close to 0.5.
  EXPECT_EQ(Sample({Series("a", one)}), "2:0.5 3:10 11:5 ");
  // Exemplars of several series compete, and those with equal times keep the order of the values.
  EXPECT_EQ(Sample({Series("a", {{1, 0}, {1, 100}}), Series("b", {{1, 99}, {2, 98}, {12, 97}})}), "1:100 1:0 12:97 ");
  // Among equal values the one added first wins, not the earliest.
  EXPECT_EQ(Sample({Series("a", {{2, 7}, {1, 7}, {13, 7}})}), "2:7 13:7 ");
  // The NaN makes the deviation NaN too, so only the greatest real number is left.
  EXPECT_EQ(Sample({Series("a", {{1, NAN}, {2, 1}, {3, NAN}, {4, 9}})}), "4:9 ");
  // A step below a millisecond is cut to zero. Then only exemplars of the same millisecond share a
  // bucket.
  EXPECT_EQ(Sample({Series("a", {{1, 7}, {1.0005, 7}, {2, 7}})}, 1us), "1:7 2:7 ");
}

TEST(PrometheusExemplars, ShareOneFrameWithAllLabels) {
  const data::FramePtr first = Series("a", {{1, 1}, {21, 2}});
  first->Fields.push_back(NewField<std::string>("trace", {}, {"x", ""}));
  const data::FramePtr second = Series("b", {{11, 3}});
  // Has the same name as the label of the series, "b", and must win over it: the row at 11 seconds
  // says "own".
  second->Fields.push_back(NewField<std::string>("job", {}, {"own"}));
  // Only the last frame has a RefID, and the output must take it over.
  second->RefID = "A";
  const data::FramePtr other = data::NewFrame("other");
  const data::FramePtr none = Series("c", {});
  // The frame has no rows, so this label must not become a column.
  none->Fields.push_back(NewField<std::string>("unseen"));
  const backend::DataResponse sampled = ProcessExemplars(
      {.Step = 10s},
      backend::DataResponse{.Frames = data::Frames{none, first, other, second}, .Error = errors::New("kept")});
  ASSERT_EQ(sampled.Frames->size(), 2);
  EXPECT_EQ(sampled.Frames->front(), other);
  EXPECT_EQ(sampled.Error->Text(), "kept");
  EXPECT_EQ(data::testkit::FrameText(*sampled.Frames->back()),
            R"("exemplar" "A" {"custom":{"resultType":"exemplar"}}
"Time" []time.Time null null: 1970-01-01T00:00:01Z 1970-01-01T00:00:11Z 1970-01-01T00:00:21Z
"Value" []float64 null null: 1 3 2
"job" []string null null: a own a
"trace" []string null null: x  
)");

  // No empty "exemplar" frame may take the place of the input.
  const data::Frames empty{Series("a", {})};
  EXPECT_EQ(*ProcessExemplars({.Step = 10s}, backend::DataResponse{.Frames = empty}).Frames, empty);
}

}  // namespace
}  // namespace lumeris::querydata
