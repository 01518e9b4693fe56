/*
 * Turns the response of an evaluation into results. `ReadResults` first asks `FindMissingData`
 * whether a query brought nothing; if not, `ReadFrame` makes one result of each frame of the
 * condition. Results that share their labels are refused as a whole. `DescribeNumbers` then adds
 * the numbers behind each result, found with `Captures` among the numbers of all responses or, for
 * a classic condition, in its own frame. Problems come back as results in `State::Error`, so the
 * caller has one kind of answer to deal with.
 */
#include "pkg/services/ngalert/eval/evalimpl/results.h"

#include <algorithm>
#include <set>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/eval/evalimpl/captures.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::ngalert::eval {
namespace {

using data::Field;
using data::Frame;
using NullableFloat = data::Optional<double>;

/// In all results of an evaluation together, since a number without labels stands behind every series.
constexpr size_t MaxNumbers = 1'000'000;

lumeris::Error InvalidEvalResultFormatError(std::string_view refID, const lumeris::Error& reason) {
  return errors::Format("invalid format of evaluation results for the alert definition %s: %w", refID, reason);
}

bool IsNullableFloat(const Field& field) {
  return field.Type() == data::types::NullableFloat64;
}

std::string ValueText(const std::optional<double>& value) {
  return value ? text::FormatFloat(*value, text::FloatLayout::General) : "null";
}

/// A result for each data source with a query that brought no frames. Expressions only work on what queries bring.
Results FindMissingData(const backend::QueryDataResponse& answer, const PreparedCondition& condition) {
  // Both maps view texts of the arguments, which outlive them.
  std::map<std::string_view, std::string_view> sources;
  for (const models::AlertQuery& query : condition.Queries) {
    if (!query.IsExpression()) {
      sources[query.RefID] = query.DatasourceUID;
    }
  }
  std::map<std::string_view, std::vector<std::string_view>> missing;
  for (const auto& [refID, response] : answer.Responses) {
    const auto source = sources.find(refID);
    // No frames and an empty list count alike. The loop goes over responses, so a query without
    // one makes no result here.
    const bool isEmpty = !response.Frames || response.Frames->empty();
    if (isEmpty && source != sources.end()) {
      missing[source->second].push_back(refID);
    }
  }
  Results results;
  // If A and B both read td and bring nothing, they share one result with the ref_id "A,B".
  for (const auto& [source, refIDs] : missing) {
    results.push_back({.Instance = {{"datasource_uid", std::string(source)}, {"ref_id", text::Join(refIDs, ",")}},
                       .State = State::NoData});
  }
  return results;
}

std::vector<NumberValueCapture> CaptureNumbers(const backend::QueryDataResponse& answer) {
  std::vector<NumberValueCapture> numbers;
  for (const auto& [refID, response] : answer.Responses) {
    for (const data::FramePtr& frame : response.Frames.value_or(data::Frames())) {
      // Passes over time series and tables: they hold no single number.
      if (frame->Fields.size() != 1 || !frame->Fields[0] || !IsNullableFloat(*frame->Fields[0])) {
        continue;
      }
      const Field& field = *frame->Fields[0];
      // A field with no row or several, or with a null, still counts, as a number without a value
      // that is shown as null.
      const double* value = field.Len() == 1 ? field.Find<double>(0) : nullptr;
      numbers.push_back({.Var = frame->RefID,
                         .Labels = field.LabelsOrEmpty(),
                         .Value = value != nullptr ? std::optional(*value) : std::nullopt});
    }
  }
  return numbers;
}

/// Of a classic condition, whose frame lists what matched it.
void DescribeMatches(const Frame& frame, Result& result) {
  std::vector<std::string> entries;
  for (const json::Value& match : frame.Meta->Custom.Items()) {
    NumberValueCapture number{.Var = frame.RefID, .Labels = {}, .Value = {}};
    for (const json::Member& label : match["labels"].Members()) {
      number.Labels.emplace(label.Key(), label.GetValue().String());
    }
    number.Value = text::ParseFloat(match["value"].String()).OrNothing();
    // All matches have the same ref ID, so they are numbered to be kept apart in `Values`: B0, B1
    // and so on.
    std::string name = text::Format("%s%d", frame.RefID, entries.size());
    entries.push_back(text::Format("[ var='%s' metric='%s' labels={%s} value=%s ]", name, match["metric"].String(),
                                   number.Labels, ValueText(number.Value)));
    // Moves the name and the number, so it must follow the text made of them.
    result.Values.emplace(std::move(name), std::move(number));
  }
  result.EvaluationString = text::Join(entries, ", ");
}

void DescribeCaptures(const std::vector<const NumberValueCapture*>& numbers, Result& result) {
  std::vector<std::string> entries;
  for (const NumberValueCapture* number : numbers) {
    entries.push_back(
        text::Format("[ var='%s' labels={%s} value=%s ]", number->Var, number->Labels, ValueText(number->Value)));
    // The last number of a `Var` wins: with B for disk=1 and then disk=2 behind one series, the
    // text lists both while `Values` holds that of disk=2.
    result.Values.insert_or_assign(number->Var, *number);
  }
  result.EvaluationString = text::Join(entries, ", ");
}

Result Refuse(const Frame& frame, const lumeris::Error& reason) {
  return {.State = State::Error, .Error = InvalidEvalResultFormatError(frame.RefID, reason)};
}

/// Without the numbers behind it.
Result ReadFrame(const Frame& frame) {
  const int64_t rows =
      TRY_OR(frame.RowLen(), Refuse(frame, errors::Format("unable to get frame row length: %w", error)));
  // Comes before the checks for no rows, so an empty time series is refused too and not taken for
  // missing data.
  if (!frame.TypeIndices({data::types::Time, data::types::NullableTime}).empty()) {
    return Refuse(frame, errors::New("looks like time series data, only reduced data can be alerted on."));
  }
  if (rows == 0 && frame.Fields.empty()) {
    return {.State = State::NoData};
  }
  const Field& field = *frame.Fields[0];
  // Keeps the labels, so the missing data belongs to its series. An empty frame with several
  // fields goes on and is refused by the check of the field count.
  if (rows == 0 && frame.Fields.size() == 1) {
    return {.Instance = field.LabelsOrEmpty(), .State = State::NoData};
  }
  if (rows > 1) {
    return Refuse(frame, errors::Format("unexpected row length: %d instead of 0 or 1", rows));
  }
  if (frame.Fields.size() > 1) {
    return Refuse(frame, errors::Format("unexpected field length: %d instead of 1", frame.Fields.size()));
  }
  if (!IsNullableFloat(field)) {
    return Refuse(frame, errors::Format("invalid field type: %s", field.Type()));
  }
  // Here there is exactly one row and one field. Null means no data, 0 is normal, and everything
  // else alerts, such as 0.5, -1 or NaN.
  const double* value = field.Find<double>(0);
  const State state = value == nullptr ? State::NoData : *value == 0 ? State::Normal : State::Alerting;
  return {.Instance = field.LabelsOrEmpty(), .State = state};
}

/// The labels that a result has in common with an earlier one.
const data::Labels* FindDuplicate(const Results& results) {
  const auto less = [](const data::Labels* left, const data::Labels* right) { return *left < *right; };
  std::set<const data::Labels*, decltype(less)> seen;
  // Refused frames have no labels, so two of them count as duplicates.
  const auto repeated =
      std::ranges::find_if(results, [&](const Result& result) { return !seen.insert(&result.Instance).second; });
  return repeated != results.end() ? &repeated->Instance : nullptr;
}

/// Says of each result which numbers are behind it. Frames and results belong together by their places.
lumeris::Result<> DescribeNumbers(const backend::QueryDataResponse& answer, const data::Frames& frames,
                                  Results& results) {
  // Made by the first result that needs it; classic conditions bring their own matches and don't.
  std::optional<Captures> captures;
  // Holds pointers into `results` and `captures`, so neither may change until the texts are made.
  std::vector<std::pair<Result*, std::vector<const NumberValueCapture*>>> captured;
  size_t count = 0;
  for (size_t i = 0; i < results.size(); ++i) {
    const Frame& frame = *frames[i];
    if (results[i].Error || frame.Rows() == 0) {
      continue;
    }
    if (frame.Meta && frame.Meta->Custom.IsArray()) {
      DescribeMatches(frame, results[i]);
      continue;
    }
    if (!captures) {
      captures.emplace(CaptureNumbers(answer));
    }
    captured.emplace_back(&results[i], captures->Behind(results[i].Instance));
    count += captured.back().second.size();
    // Checked before `DescribeCaptures` makes any text. With 1,000 unlabelled numbers behind each
    // of 2,000 series, the 1,001st series goes over the limit.
    if (count > MaxNumbers) {
      return errors::Format("more than %d numbers stand behind the series of %s", MaxNumbers, frame.RefID);
    }
  }
  for (const auto& [result, numbers] : captured) {
    DescribeCaptures(numbers, *result);
  }
  return {};
}

}  // namespace

Results ReadResults(const backend::QueryDataResponse& answer, const PreparedCondition& condition) {
  // Comes first: when a query brought nothing, what expressions made of it isn't looked at.
  if (Results missing = FindMissingData(answer, condition); !missing.empty()) {
    return missing;
  }
  const auto deciding = answer.Responses.find(condition.RefID);
  if (deciding == answer.Responses.end() || !deciding->second.Frames || deciding->second.Frames->empty()) {
    return {{.State = State::NoData}};
  }
  const data::Frames& frames = *deciding->second.Frames;
  Results results;
  for (const data::FramePtr& frame : frames) {
    results.push_back(ReadFrame(*frame));
  }
  if (const data::Labels* labels = FindDuplicate(results)) {
    // Copies the labels, as the pointer ends with `results`.
    return {{.Instance = *labels,
             .State = State::Error,
             .Error = InvalidEvalResultFormatError(
                 "", errors::Format("frame cannot uniquely be identified by its labels: has duplicate results with "
                                    "labels {%s}",
                                    *labels))}};
  }
  // One failure replaces all results, even those already described.
  TRY_OR(DescribeNumbers(answer, frames, results), Results{{.State = State::Error, .Error = error}});
  return results;
}

}  // namespace lumeris::ngalert::eval
