#include "pkg/tsdb/testdatasource/predictable.h"

#include <limits>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::testdatasource {
namespace {

using simplejson::Json;

/// Nothing stands for null.
using Value = std::optional<double>;

/// One series of the "csvWave".
struct PCSVOptions {
  int64_t TimeStep = 0;  ///< Seconds.
  std::string ValuesCSV;
  std::string Labels;
  std::string Name;  ///< Instead of the usual one.
};
DESCRIBE(PCSVOptions, FIELD(TimeStep, .json = "timeStep"), FIELD(ValuesCSV, .json = "valuesCSV"),
         FIELD(Labels, .json = "labels"), FIELD(Name, .json = "name"));

/// A point at every multiple of so many seconds since 1970, from the last one before the time range on. `valueAt` gets
/// the number of the point within its cycle, which counts from 0, and down from 0 before 1970.
Result<data::FramePtr> PredictableSeries(std::string name, data::Labels labels, const backend::DataQuery& query,
                                         int64_t timeStep, int64_t cycleLength,
                                         const std::function<Result<Value>(int64_t)>& valueAt, Budget& budget) {
  int64_t step = 0;
  int64_t cycle = 0;
  if (timeStep <= 0 || cycleLength == 0 || __builtin_mul_overflow(timeStep, 1000, &step) ||
      __builtin_mul_overflow(step, cycleLength, &cycle)) {
    return errors::Format("no wave has cycles of %d steps of %d seconds", cycleLength, timeStep);
  }

  const data::FieldPtr times = data::NewField<data::Optional<Time>>("Time");
  const data::FieldPtr values = data::NewField<data::Optional<double>>("Value", std::move(labels));
  data::FramePtr frame = data::NewFrame(std::move(name), {times, values});
  TRY(budget.TakeFrame(*frame));
  const Steps range(query);
  int64_t time = range.From - range.From % step;
  for (int point = 0; point < 10'000 && time < range.To; ++point, time += step) {
    TRY(budget.TakeRow(2));
    const Value value = TRY(valueAt(time % cycle / step));
    times->Push(Time::FromUnixMilli(time));
    value ? values->Push(*value) : values->PushNull();
  }
  return frame;
}

Result<Value> FromStringOrNumber(const Json& node) {
  const std::string text = node.MustString();
  if (text == "null") {
    return Value();
  }
  if (text == "nan") {
    return Value(std::numeric_limits<double>::quiet_NaN());
  }
  return Value(TRY(node.Float64()));
}

Result<data::FramePtr> PredictablePulse(const Json& model, const backend::DataQuery& query, Budget& budget) {
  const Json pulse = model.Get("pulseWave");
  const int64_t timeStep = TRY(pulse.Get("timeStep").Int64());
  const int64_t onCount = TRY(pulse.Get("onCount").Int64());
  const int64_t offCount = TRY(pulse.Get("offCount").Int64());
  const Value onValue = TRY(FromStringOrNumber(pulse.Get("onValue")));
  const Value offValue = TRY(FromStringOrNumber(pulse.Get("offValue")));
  int64_t cycleLength = 0;
  if (__builtin_add_overflow(onCount, offCount, &cycleLength)) {
    return errors::New("the cycle of the pulse is too long");
  }
  return PredictableSeries(
      FrameNameForQuery(model, 0, query), ParseLabels(model), query, timeStep, cycleLength,
      [&](int64_t point) -> Result<Value> { return point >= 0 && point < onCount ? onValue : offValue; }, budget);
}

Result<std::vector<Value>> ParseValues(std::string_view csv) {
  std::vector<Value> values;
  for (const std::string_view part : text::SplitViews(text::TrimRight(text::TrimSpace(csv), ","), ",")) {
    const std::string_view text = text::TrimSpace(part);
    if (text == "null") {
      values.emplace_back();
    } else {
      values.emplace_back(TRY_OR(text::ParseFloat(text),
                                 errors::Format("failed to parse value '%v' into nullable float: %w", text, error)));
    }
  }
  return values;
}

Result<data::Frames> PredictableCSVWave(const Json& model, const backend::DataQuery& query, Budget& budget) {
  const Json wave = model.Get("csvWave");
  if (wave.IsZero()) {
    return errors::New("the query has no csvWave");
  }
  std::vector<PCSVOptions> series;
  TRY(json::FromValue(wave, series));
  data::Frames frames;
  for (const PCSVOptions& options : series) {
    const std::vector<Value> values = TRY(ParseValues(options.ValuesCSV));
    const auto valueAt = [&](int64_t point) -> Result<Value> {
      if (point < 0) {
        return errors::New("did not get value at point in waveform - should not be here");
      }
      return values[static_cast<size_t>(point)];
    };
    frames.push_back(TRY(PredictableSeries(options.Name.empty() ? FrameNameForQuery(model, 0, query) : options.Name,
                                           ParseLabelsString(options.Labels), query, options.TimeStep,
                                           static_cast<int64_t>(values.size()), valueAt, budget)));
  }
  return frames;
}

}  // namespace

Result<backend::QueryDataResponse> HandlePredictablePulseScenario(const Context& ctx,
                                                                  const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const Json model = TRY_OR(simplejson::NewJson(query.JSON), data::Frames());
    const Result<data::FramePtr> frame = PredictablePulse(model, query, budget);
    if (frame.Is(ErrTooMuchData)) {
      return ErrTooMuchData;
    }
    return frame ? data::Frames{*frame} : data::Frames();
  });
}

Result<backend::QueryDataResponse> HandlePredictableCSVWaveScenario(const Context& ctx,
                                                                    const backend::QueryDataRequest& request) {
  backend::QueryDataResponse response =
      TRY(AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
        const Json model = TRY(simplejson::NewJson(query.JSON));
        return PredictableCSVWave(model, query, budget);
      }));
  // A wave without any series is an answer too.
  for (const backend::DataQuery& query : request.Queries) {
    response.Responses.try_emplace(query.RefID);
  }
  return response;
}

}  // namespace lumeris::testdatasource
