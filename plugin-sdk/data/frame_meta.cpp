/*
 * Ties the metadata of a frame to its JSON keys and gives the texts of its enumerations. A
 * severity travels as text: writing takes it from String, and reading looks for the level whose
 * String matches, so the two directions can't drift apart.
 */
#include "plugin-sdk/data/frame_meta.h"

#include "base/json/json.h"

namespace lumeris::data {

DESCRIBE_AS(FrameType, std::string);
DESCRIBE_AS(VisType, std::string);
DESCRIBE_AS(DataTopic, std::string);
DESCRIBE(QueryStat, EMBEDDED(FieldConfig), FIELD(Value, .json = "value"));
DESCRIBE_AS(NoticeSeverity, int);
DESCRIBE(Notice, FIELD(Severity, .json = "severity,omitempty"), FIELD(Text, .json = "text"),
         FIELD(Link, .json = "link,omitempty"), FIELD(Inspect, .json = "inspect,omitempty"));
// The key preferredVisualisationType is spelled with an s, unlike the member; readers of the JSON
// depend on the key.
DESCRIBE(FrameMeta, FIELD(Type, .json = "type,omitempty"), FIELD(Path, .json = "path,omitempty"),
         FIELD(PathSeparator, .json = "pathSeparator,omitempty"), FIELD(Custom, .json = "custom,omitempty"),
         FIELD(Stats, .json = "stats,omitempty"), FIELD(Notices, .json = "notices,omitempty"),
         FIELD(Channel, .json = "channel,omitempty"),
         FIELD(PreferredVisualization, .json = "preferredVisualisationType,omitempty"),
         FIELD(ExecutedQueryString, .json = "executedQueryString,omitempty"),
         FIELD(DataTopic, .json = "dataTopic,omitempty"));

bool FrameType::IsTimeSeries() const {
  return IsOneOf(FrameTypeTimeSeriesWide, FrameTypeTimeSeriesLong, FrameTypeTimeSeriesMany);
}

std::string_view NoticeSeverity::String() const {
  switch (level) {
    case Info:
      return "info";
    case Warning:
      return "warning";
    case Error:
      return "error";
  }
  // Reached only by a level outside the three, made by a cast.
  return "";
}

Result<> NoticeSeverity::WriteJSON(json::Writer& writer) const {
  return writer.String(String()).Status();
}

Result<> NoticeSeverity::ReadJSON(json::Reader& reader) {
  // A null is read as an empty text, which matches no level and so ends in the error below.
  const std::string_view text = reader.SkipNull() ? "" : reader.ReadString();
  // Checked first, so that a value that isn't a string gives the reader's own error.
  TRY(reader.Status());
  for (const NoticeSeverity known : {Info, Warning, Error}) {
    if (known.String() == text) {
      *this = known;
      return {};
    }
  }
  return errors::Format("unrecognized notice severity %v", text);
}

std::string_view String(InspectType type) {
  switch (type) {
    case InspectType::Meta:
      return "meta";
    case InspectType::Error:
      return "error";
    case InspectType::Data:
      return "data";
    case InspectType::Stats:
      return "stats";
    // Covers None as well as numbers outside the enumeration.
    default:
      return "";
  }
}

Result<FrameMeta> FrameMetaFromJSON(std::string_view text) {
  return json::Unmarshal<FrameMeta>(text);
}

}  // namespace lumeris::data
