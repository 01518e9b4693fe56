/*
 * Turns the stored settings of an Elasticsearch data source into the immutable info that clients
 * are opened with. The JSON part must be an object with a usable version and a time field that
 * isn't empty, and the first of these that is wrong ends the reading with an error. Other members
 * read from it here are lenient: a missing one or one of the wrong kind becomes an empty text,
 * false or the default count.
 */
#include "pkg/tsdb/elasticsearch/settings.h"

#include <map>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::elasticsearch {
namespace {

constexpr int64_t DefaultConcurrentShardRequests = 256;

// Reading into a map makes anything but an object fail here, such as an array or an empty text, so
// the lookups later on can rely on members.
Result<json::Value> ParseObject(std::string_view text) {
  std::map<std::string, json::Value> members;
  TRY(json::Unmarshal(text, members));
  return json::Value::ObjectOf(members);
}

// A text is parsed as a semantic version and never reaches the switch. A number loses its fraction
// first: 56.9 becomes 56 and so 5.6.0, while 7.5 becomes 7, which isn't in the list and fails.
Result<semver::Version> CoerceVersion(const json::Value& value) {
  if (const std::optional<std::string_view> text = value.AsString()) {
    return semver::Parse(*text);
  }
  const std::optional<double> number = value.AsDouble();
  if (!number) {
    return errors::Format("elasticsearch version %v, cannot be cast to int", value);
  }
  const auto whole = data::TruncateClamped<int64_t>(*number);
  switch (whole) {
    case 2:
      return semver::Version{{2, 0, 0}};
    case 5:
      return semver::Version{{5, 0, 0}};
    case 56:
      return semver::Version{{5, 6, 0}};
    case 60:
      return semver::Version{{6, 0, 0}};
    case 70:
      return semver::Version{{7, 0, 0}};
    default:
      return errors::Format("elasticsearch version=%d is not supported", whole);
  }
}

// Takes a number or a text holding one, cut to a whole number: "12.7" gives 12. A text that
// doesn't parse, or any other kind, gives the default. Zero is kept, and 1e300 is clamped to the
// largest int64_t.
int64_t ConcurrentShardRequests(const json::Value& value) {
  std::optional<double> number = value.AsDouble();
  if (const std::optional<std::string_view> text = value.AsString()) {
    if (const Result<double> parsed = text::ParseFloat(*text)) {
      number = *parsed;
    }
  }
  return number ? data::TruncateClamped<int64_t>(*number) : DefaultConcurrentShardRequests;
}

}  // namespace

Result<std::shared_ptr<const es::DatasourceInfo>> NewDatasourceInfo(
    const Context& /*ctx*/, const backend::DataSourceInstanceSettings& settings) {
  const json::Value jsonData =
      TRY_OR(ParseObject(settings.JSONData), errors::Format("error reading settings: %w", error));
  // Can't tell a missing member from an empty text, so required members need a check of their own.
  const auto text = [&](std::string_view key) { return std::string(jsonData[key].AsString().value_or("")); };
  const auto flag = [&](std::string_view key) { return jsonData[key].AsBool().value_or(false); };

  es::DatasourceInfo info;
  info.ID = settings.ID;
  info.URL = settings.URL;
  info.Database = settings.Database;
  info.HTTPClientOpts = TRY_OR(settings.HTTPClientOptions(), errors::Format("error getting http options: %w", error));
  // Present only if the settings ask for signed requests. The signature covers the name of the
  // service, which the settings don't supply.
  if (info.HTTPClientOpts.SigV4) {
    info.HTTPClientOpts.SigV4->Service = "es";
  }
  info.ESVersion =
      TRY_OR(CoerceVersion(jsonData["esVersion"]), errors::Format("elasticsearch version is required, err=%v", error));
  // Checked before the text is read, since a number would otherwise be reported as an empty name.
  if (!jsonData["timeField"].IsString()) {
    return errors::New("timeField cannot be cast to string");
  }
  info.TimeField = text("timeField");
  if (info.TimeField.empty()) {
    return errors::New("elasticsearch time field name is required");
  }
  info.Interval = text("interval");
  info.TimeInterval = text("timeInterval");
  info.MaxConcurrentShardRequests = ConcurrentShardRequests(jsonData["maxConcurrentShardRequests"]);
  info.IncludeFrozen = flag("includeFrozen");
  info.XPack = flag("xpack");
  return std::make_shared<const es::DatasourceInfo>(std::move(info));
}

}  // namespace lumeris::elasticsearch
