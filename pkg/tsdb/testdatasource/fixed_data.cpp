#include "pkg/tsdb/testdatasource/fixed_data.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"
#include "base/io/io.h"
#include "pkg/tsdb/testdatasource/csv_data.h"
#include "plugin-sdk/data/arrow.h"

namespace lumeris::testdatasource {
namespace {

using data::Optional;
using simplejson::Json;

/// Ten buckets with random counts, named by their bounds.
Result<data::Frames> RandomHeatmapData(int64_t (*bound)(int64_t bucket), const backend::DataQuery& query,
                                       Budget& budget) {
  constexpr int64_t Buckets = 10;
  const data::FramePtr frame = data::NewFrame("data", {data::NewField<Optional<Time>>("time")});
  for (int64_t bucket = 0; bucket < Buckets; ++bucket) {
    frame->Fields.push_back(data::NewField<Optional<double>>(std::to_string(bound(bucket))));
  }
  TRY(budget.TakeFrame(*frame));
  const Steps range(query);
  int64_t time = range.From;
  for (int row = 0; row < 100 && time < range.To; ++row, time += 50 * range.Step) {
    TRY(budget.TakeRow(1 + Buckets));
    frame->Fields[0]->Push(Time::FromUnixMilli(time));
    for (size_t bucket = 1; bucket < frame->Fields.size(); ++bucket) {
      frame->Fields[bucket]->Push(static_cast<double>(crypto::RandomBelow(100)));
    }
  }
  return data::Frames{frame};
}

}  // namespace

Result<backend::QueryDataResponse> HandleExponentialHeatmapBucketDataScenario(
    const Context& ctx, const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) {
    return RandomHeatmapData([](int64_t bucket) { return int64_t{1} << bucket; }, query, budget);
  });
}

Result<backend::QueryDataResponse> HandleLinearHeatmapBucketDataScenario(const Context& ctx,
                                                                         const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) {
    return RandomHeatmapData([](int64_t bucket) { return 10 * bucket; }, query, budget);
  });
}

Result<backend::QueryDataResponse> HandleDatapointsOutsideRangeScenario(const Context& ctx,
                                                                        const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget&) -> Result<data::Frames> {
    const Json model = TRY_OR(simplejson::NewJson(query.JSON), data::Frames());
    return data::Frames{data::NewFrame(
        FrameNameForQuery(model, 0, query),
        {data::NewField<Time>("Time", {}, {query.TimeRange.From - 1h}), data::NewField<double>("Value", {}, {10})})};
  });
}

Result<backend::QueryDataResponse> HandleCSVMetricValuesScenario(const Context& ctx,
                                                                 const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const Json model = TRY_OR(simplejson::NewJson(query.JSON), data::Frames());
    const std::string line = model.Get("stringInput").MustString();
    TRY(budget.TakeRow(2 * (1 + std::ranges::count(line, ','))));
    const data::FieldPtr values = CsvLineToField(line);
    values->Name = FrameNameForQuery(model, 0, query);

    // The first value lies on the start of the range, the last on its end.
    const Steps range(query);
    const int64_t step = values->Len() > 1 ? (range.To - range.From) / (values->Len() - 1) : 0;
    const data::FieldPtr times = data::NewField<Time>("time");
    for (int64_t row = 0; row < values->Len(); ++row) {
      times->Push(Time::FromUnixMilli(range.From + row * step));
    }
    return data::Frames{data::NewFrame("", {times, values})};
  });
}

Result<backend::QueryDataResponse> HandleServerError500Scenario(const Context& ctx,
                                                                const backend::QueryDataRequest& request) {
  for (const backend::DataQuery& query : request.Queries) {
    const Result<Json> model = simplejson::NewJson(query.JSON);
    if (model.Ok() && model->Get("stringInput").MustString().empty()) {
      errors::Fail("Test Data Panic!");
    }
  }
  return HandleCSVMetricValuesScenario(ctx, request);
}

Result<backend::QueryDataResponse> HandleArrowScenario(const Context& ctx, const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const Json model = TRY(simplejson::NewJson(query.JSON));
    const std::string input = model.Get("stringInput").MustString();
    if (input.empty()) {
      return data::Frames();
    }
    const std::string file = TRY(crypto::Base64Decode(input));
    TRY(budget.TakeRow(0, file.size()));
    const data::FramePtr frame = TRY(data::UnmarshalArrowFrame(file));
    return data::Frames{frame};
  });
}

Result<backend::QueryDataResponse> HandleTableStaticScenario(const Context& ctx,
                                                             const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const data::FramePtr frame =
        data::NewFrame(query.RefID, {data::NewField<Time>("Time"), data::NewField<std::string>("Message"),
                                     data::NewField<std::string>("Description"), data::NewField<double>("Value")});
    TRY(budget.TakeFrame(*frame));
    const Steps range(query);
    int64_t time = range.From;
    for (int row = 0; row < 10 && time < range.To; ++row, time += range.Step) {
      TRY(budget.TakeRow(4));
      frame->AppendRow({Time::FromUnixMilli(time), "This is a message", "Description", 23.1});
    }
    return data::Frames{frame};
  });
}

Result<backend::QueryDataResponse> HandleCsvContentScenario(const Context& ctx,
                                                            const backend::QueryDataRequest& request) {
  return AnswerEach(ctx, request, [](const backend::DataQuery& query, Budget& budget) -> Result<data::Frames> {
    const Json model = TRY_OR(simplejson::NewJson(query.JSON), errors::Format("failed to parse query json: %v", error));
    const std::string content = model.Get("csvContent").MustString();
    if (content.empty()) {
      return data::Frames();
    }
    io::StringReader reader(content);
    const data::FramePtr frame = TRY(LoadCsvContent(reader, model.Get("alias").MustString(), budget));
    return data::Frames{frame};
  });
}

}  // namespace lumeris::testdatasource
