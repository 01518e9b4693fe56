/*
 * Helps to compare two ways of answering the same queries, one buffered and one streaming. One
 * part describes a request as JSON with its secret values masked. The other compares the two
 * answers, logs whether they match and prints a coloured diff if they don't.
 */
#include "pkg/tsdb/prometheus/comparison.h"

#include "base/json/reader.h"
#include "base/os/console.h"
#include "pkg/components/dashdiffs/json_lines.h"

namespace lumeris::prometheus {
namespace {

json::Value Masked(const std::map<std::string, std::string>& secrets) {
  json::Value masked = json::Value::Object();
  for (const auto& [name, secret] : secrets) {
    // The names stay readable, and the fixed text gives away not even the length of a value.
    masked.Set(name, "xxxxx");
  }
  return masked;
}

/// A line for each element, those that differ with their sign and in colour.
std::string FormatDiff(const dashdiffs::Delta& delta) {
  using dashdiffs::ChangeType;
  constexpr std::string_view BlackOnGreen = "\x1b[30;42m";
  constexpr std::string_view BlackOnRed = "\x1b[30;41m";
  constexpr std::string_view Reset = "\x1b[0m";
  std::string text;
  const auto append = [&](const dashdiffs::JSONLine& line) {
    // A changed element shows up as an old and a new line, which are marked like a deleted and an
    // added one.
    const bool isNew = line.Change == ChangeType::Added || line.Change == ChangeType::New;
    const bool isOld = line.Change == ChangeType::Deleted || line.Change == ChangeType::Old;
    text += isNew ? BlackOnGreen : isOld ? BlackOnRed : "";
    text += isNew ? '+' : isOld ? '-' : ' ';
    // The sign comes before the indent, so all signs stand in the first column; a line at depth 3
    // follows with six spaces.
    text.append(2 * line.Indent, ' ');
    text += line.Text;
    // The colour ends before the line break, or the background could run on into the next line.
    text += isNew || isOld ? Reset : "";
    text += '\n';
  };
  dashdiffs::FormatLines(delta, append, dashdiffs::Layout::Terminal);
  return text;
}

}  // namespace

json::Value MaskedRequest(const backend::QueryDataRequest& request) {
  // The request must carry data source settings, as the pointer is followed without a check.
  const backend::DataSourceInstanceSettings& source = *request.PluginContext.DataSourceInstanceSettings;
  json::Value queries = json::Value::Array();
  for (const backend::DataQuery& query : request.Queries) {
    queries.Append(json::Value::Object({{"refId", query.RefID},
                                        {"from", query.TimeRange.From.UnixMilli()},
                                        {"to", query.TimeRange.To.UnixMilli()},
                                        {"maxDataPoints", query.MaxDataPoints},
                                        {"model", query.JSON}}));
  }
  return json::Value::Object({{"datasource", source.UID},
                              {"secureJsonData", Masked(source.DecryptedSecureJSONData)},
                              {"headers", Masked(request.Headers)},
                              {"queries", queries}});
}

void ReportDiff(const log::Logger& logger, const std::string& buffered, const backend::QueryDataResponse& streaming) {
  // The buffered answer comes as JSON already, so the streaming one is brought into the same form.
  // If that fails, the error is logged and nothing is compared.
  const std::string streamed =
      TRY_OR(streaming.MarshalJSON(),
             logger.Debug("PrometheusStreamingJSONParserTest error marshaling streaming data", "jsonErr", error));
  // The JSON tells all that frames hold.
  if (buffered == streamed) {
    logger.Debug("PrometheusStreamingJSONParserTest responses are the same");
    return;
  }
  logger.Debug("PrometheusStreamingJSONParserTest buffer and streaming data are different");
  // The buffered answer is the base, so "-" marks what only it has and "+" what only the streaming
  // one has.
  const json::Value base =
      TRY_OR(json::Parse(buffered), logger.Debug("PrometheusStreamingJSONParserTest unmarshall error", "err", error));
  const json::Value changed =
      TRY_OR(json::Parse(streamed), logger.Debug("PrometheusStreamingJSONParserTest diff error", "err", error));
  // Texts can differ while their parsed values don't, for example in white space; without a delta
  // nothing is printed.
  if (const std::optional<dashdiffs::Delta> delta = dashdiffs::Compare(base, changed)) {
    os::Print("%s\n", FormatDiff(*delta));
  }
}

}  // namespace lumeris::prometheus
