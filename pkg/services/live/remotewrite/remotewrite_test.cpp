/*
 * Turns data frames into remote-write series, writes each series as one line of text and compares
 * whole lines. `Converted` does both steps, and `Times` builds the frames' time column. Series,
 * labels and samples are compared in order, so a change of order fails a test too.
 */
#include "pkg/services/live/remotewrite/remotewrite.h"

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::remotewrite {
namespace {

using data::NewField;
using testing::ElementsAre;

/// Each series as "host=a __name__=cpu_v: 1@1000 2@2000".
std::vector<std::string> Converted(const data::FramePtr& frame) {
  const std::vector<std::shared_ptr<const data::Frame>> frames{frame};
  std::vector<std::string> described;
  for (const TimeSeries& series : TimeSeriesFromFramesLabelsColumn(frames)) {
    const auto label = [](const Label& one) { return text::Concat(one.Name, "=", one.Value); };
    const auto sample = [](const Sample& one) { return text::Format("%v@%d", one.Value, one.Timestamp); };
    described.push_back(
        text::Concat(text::Join(series.Labels, " ", label), ": ", text::Join(series.Samples, " ", sample)));
  }
  return described;
}

// A negative number stands for a missing time. The others get 999'999 ns on top: 1000 becomes
// 1000.999999 ms and must still come out as 1000, so the conversion has to round down.
data::FieldPtr Times(std::vector<int64_t> milliseconds) {
  data::FieldPtr field = NewField<data::Optional<Time>>("time");
  for (const int64_t time : milliseconds) {
    time < 0 ? field->PushNull() : field->Push(Time::FromUnixNano(time * 1'000'000 + 999'999));
  }
  return field;
}

TEST(RemoteWrite, MakesASeriesOfEachNameAndLabels) {
  // Rows 1 and 3 have the same labels and share a series, without `junk`, which has no `=`. Row 4
  // has no time and row 2 no value in `v w`, so `cpu_v_w` gets no series for `b=2`.
  const auto labels = NewField<std::string>("labels", {}, {"b=1, junk, a=x=y", "b=2", "b=1, junk, a=x=y", "b=2"});
  const auto values = NewField<data::Optional<double>>("v w", {}, {1.5, {}, 3, 4});
  const auto counts = NewField<uint64_t>("n", {}, {1, 2, 3, 4});
  EXPECT_THAT(Converted(data::NewFrame("cpu", {labels, Times({1000, 2000, 1500, -1}), values, counts,
                                               NewField<int32_t>("small", {}, {1, 2, 3, 4}),
                                               NewField<bool>("on", {}, {true, true, true, true})})),
              ElementsAre("b=1 a=x=y __name__=cpu_v_w: 1.5@1000 3@1500", "b=1 a=x=y __name__=cpu_n: 1@1000 3@1500",
                          "b=2 __name__=cpu_n: 2@2000"));
  // The 7 has no time in its row and is left out.
  EXPECT_THAT(Converted(data::NewFrame("mem", {NewField<int64_t>("v", data::Labels{{"b", "2"}, {"a", "1"}}, {5, 6, 7}),
                                               Times({1000, 2000})})),
              ElementsAre("a=1 b=2 __name__=mem_v: 5@1000 6@2000"));
  EXPECT_THAT(Converted(data::NewFrame("mem", {NewField<double>("v", {}, {5})})), ElementsAre());
}

TEST(RemoteWrite, LetsNoSmallFrameFillTheMemory) {
  // Each series repeats the label of 1 MiB that the frame holds once. The labels of 63 series stay
  // just under 64 MiB, those of all 1000 would take about 1000 MiB.
  const auto frame =
      data::NewFrame("cpu", {NewField<std::string>("labels", {}, {"a=" + std::string(1 << 20, 'a')}), Times({0})});
  for (int i = 0; i < 1000; ++i) {
    frame->Fields.push_back(NewField<double>(std::to_string(i), {}, {1}));
  }
  EXPECT_EQ(Converted(frame).size(), 63);
}

TEST(RemoteWrite, CleansNames) {
  // A digit is dropped only as the very first character, so `90cpu` keeps its 0. `ö` and `ß`
  // become one underscore each. Underscores at the end go when the name needed cleaning, but
  // `cpu:total__` was valid and keeps both.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"cpu", "usage idle", "cpu_usage_idle"},
      {"9cpu", "v", "cpu_v"},
      {"90cpu", "v", "0cpu_v"},
      {"", "v", "_v"},
      {"größe", "%", "gr__e"},
      {"cpu:total", "_", "cpu:total__"},
  };
  for (const auto& [frame, field, name] : cases) {
    EXPECT_THAT(Converted(data::NewFrame(frame, {Times({0}), NewField<double>(field, {}, {1})})),
                ElementsAre(text::Concat("__name__=", name, ": 1@0")));
  }
  EXPECT_THAT(Converted(data::NewFrame("%", {Times({0}), NewField<double>("%", {}, {1})})), ElementsAre());
}

}  // namespace
}  // namespace lumeris::remotewrite
