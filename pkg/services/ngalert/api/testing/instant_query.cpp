#include "pkg/services/ngalert/api/testing/instant_query.h"

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/quote.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::ngalert::api {
namespace {

/// A pair of seconds, as a number, and a value, as a text.
struct Scalar {
  Time T;
  double V = 0;

  Result<> ReadJSON(json::Reader& reader) {
    const json::Value written = reader.ReadValue();
    TRY(reader.Status());
    const std::span<const json::Value> pair = written.IsArray() ? written.Items() : std::span<const json::Value>();
    if (pair.size() != 2) {
      return errors::Format("unexpected number of scalar encoded values: %d", pair.size());
    }
    const std::optional<double> time = pair[0].AsDouble();
    const std::optional<int64_t> seconds = time ? data::Truncate<int64_t>(*time) : std::nullopt;
    if (!seconds) {
      return errors::Format("first value in scalar uncoercible to timestamp: %v", pair[0]);
    }
    if (!pair[1].IsString()) {
      return errors::Format("second value in scalar not string encoded: %v", pair[1]);
    }
    T = Time::FromUnix(*seconds);
    V = TRY(text::ParseFloat(pair[1].String()));
    return {};
  }
};
DESCRIBE_OPAQUE(Scalar);

struct Sample {
  data::Labels Metric;
  Scalar Value;
};
DESCRIBE(Sample, FIELD(Metric, .json = "metric"), FIELD(Value, .json = "value"));

struct QueryData {
  std::string ResultType;
  json::Raw Result;
};
DESCRIBE(QueryData, FIELD(ResultType, .json = "resultType"), FIELD(Result, .json = "result"));

struct InstantQueryResponse {
  std::string Status;
  QueryData Data;
  std::string Error;
};
DESCRIBE(InstantQueryResponse, FIELD(Status, .json = "status"), FIELD(Data, .json = "data"),
         FIELD(Error, .json = "error"));

Result<std::vector<Sample>> ReadSamples(const QueryData& data) {
  std::vector<Sample> samples;
  if (data.ResultType == "scalar") {
    TRY(json::Unmarshal(data.Result.Text, samples.emplace_back().Value));
  } else if (data.ResultType == "vector") {
    TRY(json::Unmarshal(data.Result.Text, samples));
  } else {
    return errors::Format("unexpected response type: %s", data.ResultType);
  }
  return samples;
}

std::string ExtractEvalString(const Sample& sample) {
  std::vector<std::string> labels;
  for (const auto& [name, value] : sample.Metric) {
    labels.push_back(text::Format("%s=%q", name, value));
  }
  return text::Format("[ labels={%s} value=%v ]",
                      labels.empty() ? "" : text::Concat("{", text::Join(labels, ", "), "}"), sample.Value.V);
}

}  // namespace

Result<eval::Results> InstantQueryResults(std::string_view answer) {
  InstantQueryResponse response;
  TRY(json::Unmarshal(answer, response));
  if (!response.Error.empty() || response.Status != "success") {
    return errors::New(response.Error);
  }
  eval::Results results;
  for (const Sample& sample : TRY(ReadSamples(response.Data))) {
    results.push_back({.Instance = sample.Metric,
                       .State = eval::State::Alerting,
                       .EvaluatedAt = sample.Value.T,
                       .EvaluationString = ExtractEvalString(sample)});
  }
  return results;
}

}  // namespace lumeris::ngalert::api
