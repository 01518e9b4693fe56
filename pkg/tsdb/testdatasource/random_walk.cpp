#include "pkg/tsdb/testdatasource/random_walk.h"

#include <cmath>

#include "base/crypto/random.h"
#include "base/tasks/wait.h"
#include "base/time/duration_text.h"
#include "plugin-sdk/data/field_config.h"

namespace lumeris::testdatasource {
namespace {

using crypto::RandomFraction;
using data::Optional;
using simplejson::Json;

double StartValue(const Json& model) {
  return model.Get("startValue").MustFloat64(100 * RandomFraction());
}

std::string Trend(double delta) {
  return std::string(delta > 0 ? "up" : "down") + (std::abs(delta) > 0.4 ? " fast" : "");
}

Result<data::FramePtr> RandomWalkTable(const Json& model, const backend::DataQuery& query, Budget& budget) {
  const Steps range(query);
  const bool withNil = model.Get("withNil").MustBool();
  double walk = StartValue(model);

  data::FramePtr frame =
      data::NewFrame(query.RefID, {data::NewField<Optional<Time>>("Time"), data::NewField<Optional<double>>("Value"),
                                   data::NewField<Optional<double>>("Min"), data::NewField<Optional<double>>("Max"),
                                   data::NewField<Optional<std::string>>("Info")});
  TRY(budget.TakeFrame(*frame));
  int64_t time = range.From;
  for (int64_t row = 0; row < query.MaxDataPoints && time < range.To; ++row, time += range.Step) {
    TRY(budget.TakeRow(5, sizeof(std::string)));
    const double delta = RandomFraction() - 0.5;
    walk += delta;
    const double min = walk - (RandomFraction() * 2.5 + 0.01);
    const double max = walk + (RandomFraction() * 2.5 + 0.01);
    const bool mayBeNull = withNil && RandomFraction() > 0.8;

    frame->Fields[0]->Push(Time::FromUnixMilli(time));
    for (const auto& [field, value] : {std::pair(1, walk), {2, min}, {3, max}}) {
      data::Field& cells = *frame->Fields[static_cast<size_t>(field)];
      mayBeNull&& RandomFraction() > 0.2 ? cells.PushNull() : cells.Push(value);
    }
    frame->Fields[4]->Push(Trend(delta));
  }
  return frame;
}

Result<data::Frames> OneRandomWalk(const backend::DataQuery& query, Budget& budget) {
  const Json model = TRY_OR(simplejson::NewJson(query.JSON), data::Frames());
  const data::FramePtr frame = TRY(RandomWalk(model, ParseLabels(model), 0, query, budget));
  return data::Frames{frame};
}

}  // namespace

Result<data::FramePtr> RandomWalk(const Json& model, const data::Labels& labels, int64_t index,
                                  const backend::DataQuery& query, Budget& budget) {
  const Steps range(query);
  double walk = StartValue(model);
  const double spread = model.Get("spread").MustFloat64(1);
  const double noise = model.Get("noise").MustFloat64();
  const double drop = model.Get("drop").MustFloat64() / 100;
  const std::optional<double> min = model.Get("min").Float64().OrNothing();
  const std::optional<double> max = model.Get("max").Float64().OrNothing();

  const data::FieldPtr times = data::NewField<Optional<Time>>("time");
  times->EnsureConfig().Interval = static_cast<double>(range.Step);
  const data::FieldPtr values = data::NewField<Optional<double>>(FrameNameForQuery(model, index, query), labels);
  data::FramePtr frame = data::NewFrame("", {times, values});
  TRY(budget.TakeFrame(*frame));

  data::TypedVector<Optional<Time>>& timeCells = times->As<Optional<Time>>();
  data::TypedVector<Optional<double>>& valueCells = values->As<Optional<double>>();
  const int64_t steps = range.Count(10'000);
  timeCells.Reserve(steps);
  valueCells.Reserve(steps);
  int64_t time = range.From;
  for (int64_t step = 0; step < steps; ++step, time += range.Step) {
    TRY(budget.TakeRow(2));
    double value = walk + RandomFraction() * noise;
    if (min && value < *min) {
      value = walk = *min;
    }
    if (max && value > *max) {
      value = walk = *max;
    }
    if (drop <= 0 || drop <= RandomFraction()) {
      timeCells.Push(Time::FromUnixMilli(time));
      valueCells.Push(value);
    }
    walk += (RandomFraction() - 0.5) * spread;
  }
  return frame;
}

Result<backend::QueryDataResponse> HandleRandomWalkScenario(const Context& ctx,
                                                            const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const Json model = TRY_OR(simplejson::NewJson(query.JSON), data::Frames());
    const int64_t count = model.Get("seriesCount").MustInt64(1);
    const data::Labels labels = ParseLabels(model);
    data::Frames frames;
    for (int64_t i = 0; i < count; ++i) {
      frames.push_back(TRY(RandomWalk(model, labels, i, query, budget)));
    }
    return frames;
  });
}

Result<backend::QueryDataResponse> HandleRandomWalkTableScenario(const Context& ctx,
                                                                 const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const Json model = TRY_OR(simplejson::NewJson(query.JSON), data::Frames());
    const data::FramePtr frame = TRY(RandomWalkTable(model, query, budget));
    return data::Frames{frame};
  });
}

Result<backend::QueryDataResponse> HandleRandomWalkSlowScenario(const Context& ctx,
                                                                const backend::QueryDataRequest& request) {
  // All the sleeping comes first: who has a place (`tsdb::Allowance`) keeps others waiting.
  for (const backend::DataQuery& query : request.Queries) {
    const Json model = simplejson::NewJson(query.JSON).Or(Json());
    TRY(tasks::Sleep(ctx, ParsePlainDuration(model.Get("stringInput").MustString()).Or(Duration())));
  }
  return AnswerEach(ctx, request, OneRandomWalk);
}

Result<backend::QueryDataResponse> HandleRandomWalkWithErrorScenario(const Context& ctx,
                                                                     const backend::QueryDataRequest& request) {
  backend::QueryDataResponse response = TRY(AnswerEach(ctx, request, OneRandomWalk));
  for (auto& [refID, entry] : response.Responses) {
    if (!entry.Error) {
      entry.Error = errors::New("this is an error and it can include URLs http://localhost/");
    }
  }
  return response;
}

}  // namespace lumeris::testdatasource
