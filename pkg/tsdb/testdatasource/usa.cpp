/*
 * Answers each query of a request with numbers computed from the time, a measure and a state.
 * DoStateQuery parses the query and fills in defaults, then StateData lays the numbers out in the
 * shape that the mode asks for. They come from Values, which the time series call for each point
 * and the other shapes once per measure, at the end of the time range. One Budget serves all
 * queries of the request.
 */
#include "pkg/tsdb/testdatasource/usa.h"

#include <cmath>

#include "base/json/json.h"
#include "base/time/duration_text.h"

namespace lumeris::testdatasource {
namespace {

struct USAQuery {
  std::string Mode;
  std::string Period = "30m";
  std::vector<std::string> Fields;  ///< The measures.
  std::vector<std::string> States;
};
DESCRIBE(USAQuery, FIELD(Mode, .json = "mode"), FIELD(Period, .json = "period"), FIELD(Fields, .json = "fields"),
         FIELD(States, .json = "states"));

struct USAQueryWrapper {
  USAQuery USA;
};
DESCRIBE(USAQueryWrapper, FIELD(USA, .json = "usa"));

const std::vector<std::string>& AllStates() {
  static const std::vector<std::string> states = {
      "AL", "AK", "AZ", "AR", "CA", "CO", "CT", "DE", "DC", "FL", "GA", "HI", "ID", "IL", "IN", "IA", "KS",
      "KY", "LA", "ME", "MT", "NE", "NV", "NH", "NJ", "NM", "NY", "NC", "ND", "OH", "OK", "OR", "MD", "MA",
      "MI", "MN", "MS", "MO", "PA", "RI", "SC", "SD", "TN", "TX", "UT", "VT", "VA", "WA", "WV", "WI", "WY"};
  return states;
}

// Any measure but "bar" and "baz" gets the sine, "foo" and unknown names alike.
double Wave(std::string_view measure, double angle) {
  return measure == "bar" ? std::cos(angle) : measure == "baz" ? std::tan(angle) : std::sin(angle);
}

/// Makes the frames of one query.
class StateData {
 public:
  StateData(USAQuery model, Duration period, const backend::DataQuery& query, Budget& budget)
      : model(std::move(model)), period(static_cast<double>(period.count())), query(query), budget(budget) {}

  Result<data::Frames> Frames() const {
    if (model.Mode == "timeseries") {
      return TimeSeries();
    }
    if (model.Mode == "timeseries-wide") {
      return Wide(TRY(TimeSeries()));
    }
    if (model.Mode == "values-as-fields" || model.Mode == "values-as-labeled-fields") {
      return OneFieldPerState(model.Mode == "values-as-labeled-fields");
    }
    // Any other mode ends here, an empty or unknown one too.
    return OneRowPerState();
  }

 private:
  /// The value of each state. The sums and the order of all steps decide the last digits, so keep them.
  std::vector<double> Values(const Time& time, std::string_view measure) const {
    // The states are spread evenly over one period. With three states and 30m the step is 10
    // minutes, so at time 0 the positions are 10, 20 and 30 minutes, and the remainder by the
    // period turns the last into 0.
    const double step = period / static_cast<double>(model.States.size());
    // Present-day times are above 2^60 nanoseconds, where neighbouring doubles are 256 apart, so
    // the additions below round. Multiplying the step by an index instead could give other values.
    auto position = static_cast<double>(time.UnixNano());
    std::vector<double> values;
    values.reserve(model.States.size());
    for (size_t state = 0; state < model.States.size(); ++state) {
      position += step;
      const double value = Wave(measure, std::fmod(std::trunc(position), period));
      // Cuts to ten decimals towards zero: -0.00000000001 becomes -0 and then 0.
      values.push_back(std::trunc(value * 1e10) / 1e10 + 0.0);  // The sum turns -0 into 0.
    }
    return values;
  }

  /// A frame for each measure and state.
  Result<data::Frames> TimeSeries() const {
    const Steps range(query);
    const int64_t points = range.Count(TwiceMaxDataPoints(query));
    const auto valuesPerPoint = static_cast<int64_t>(model.Fields.size() * model.States.size());
    const data::FieldPtr times = data::NewField<Time>("Time");
    int64_t milliseconds = range.From;
    for (int64_t point = 0; point < points; ++point, milliseconds += range.Step) {
      // Asked before the point is stored or its values are computed, so a refusal comes before
      // that work.
      TRY(budget.TakeRow(1 + valuesPerPoint));
      times->Push(Time::FromUnixMilli(milliseconds).UTC());
    }

    data::Frames frames;
    for (const std::string& measure : model.Fields) {
      // The measure's frames start here, one per state in order: with 2 states, those of the
      // second measure are frames 2 and 3.
      const size_t first = frames.size();
      for (const std::string& state : model.States) {
        frames.push_back(data::NewFrame(
            measure, {times->ShareCells(), data::NewField<double>("Value", data::Labels{{"state", state}})}));
        TRY(budget.TakeFrame(*frames.back()));
      }
      // One call to Values gives a number for each state, so the loop goes by time and deals each
      // row out over the frames. That leaves every frame with as many values as times.
      for (const Time& time : times->Cells<Time>()) {
        size_t frame = first;
        for (const double value : Values(time, measure)) {
          frames[frame++]->Fields[1]->Push(value);
        }
      }
    }
    return frames;
  }

  // The frames have the same times, so the first one's do for all. The value fields are all called
  // "Value" until they take the measure's name here; the state label tells apart those of one
  // measure.
  static data::Frames Wide(const data::Frames& series) {
    const data::FramePtr wide = data::NewFrame("", {series.front()->Fields[0]});
    for (const data::FramePtr& frame : series) {
      wide->Fields.push_back(frame->Fields[1]);
      wide->Fields.back()->Name = frame->Name;
    }
    return {wide};
  }

  Result<data::Frames> OneFieldPerState(bool labeled) const {
    data::Frames frames;
    for (const std::string& measure : model.Fields) {
      frames.push_back(data::NewFrame(measure));
      TRY(budget.TakeFrame(*frames.back()));
      auto state = model.States.begin();
      for (const double value : Values(query.TimeRange.To, measure)) {
        const std::string& name = *state++;
        frames.back()->Fields.push_back(labeled ? data::NewField<double>("", data::Labels{{"state", name}}, {value})
                                                : data::NewField<double>(name, {}, {value}));
        TRY(budget.TakeField(*frames.back()->Fields.back()));
      }
    }
    return frames;
  }

  Result<data::Frames> OneRowPerState() const {
    const data::FramePtr frame = data::NewFrame("", {data::NewField<std::string>("state", {}, model.States)});
    TRY(budget.TakeFrame(*frame));
    for (const std::string& measure : model.Fields) {
      TRY(budget.TakeRow(static_cast<int64_t>(model.States.size())));
      // Values keeps the order of the states, so each number lands in the row of its state.
      frame->Fields.push_back(data::NewField<double>(measure, {}, Values(query.TimeRange.To, measure)));
      TRY(budget.TakeField(*frame->Fields.back()));
    }
    return data::Frames{frame};
  }

  const USAQuery model;
  const double period;  ///< Nanoseconds.
  const backend::DataQuery& query;
  Budget& budget;
};

Result<data::Frames> DoStateQuery(const backend::DataQuery& query, Budget& budget) {
  USAQuery model = TRY(json::Unmarshal<USAQueryWrapper>(query.JSON)).USA;
  const Duration period = TRY(ParsePlainDuration(model.Period.empty() ? "30m" : model.Period));
  // Values takes a remainder by the period, which for 0 would be NaN.
  if (period == 0s) {
    return errors::New("the period must not be 0");
  }
  // Neither list may be empty from here on: Values divides by the number of states, and Wide reads
  // the first frame.
  if (model.Fields.empty()) {
    model.Fields = {"foo", "bar", "baz"};
  }
  if (model.States.empty()) {
    model.States = AllStates();
  }
  return StateData(std::move(model), period, query, budget).Frames();
}

}  // namespace

Result<backend::QueryDataResponse> HandleUSAScenario(const Context& ctx, const backend::QueryDataRequest& request) {
  // Unlike elsewhere, the last of several queries with one reference id has the entry to itself.
  backend::QueryDataResponse response;
  Budget budget(ctx);
  for (const backend::DataQuery& query : request.Queries) {
    backend::DataResponse& entry = response.Responses[query.RefID] = {};
    Result<data::Frames> frames = DoStateQuery(query, budget);
    TRY(ctx.Check());
    // Only this error stays with its query. Any other, a period of 0 included, ends the whole
    // request.
    if (frames.Is(ErrTooMuchData)) {
      entry.Error = ErrTooMuchData;
    } else {
      entry.Frames = TRY_OR(std::move(frames), errors::Format("failed to parse query json: %v", error));
    }
  }
  return response;
}

}  // namespace lumeris::testdatasource
