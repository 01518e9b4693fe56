#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/json/value.h"
#include "base/records/records.h"
#include "base/text/text_type.h"
#include "plugin-sdk/data/field_config.h"

namespace lumeris::data {

/// The shape of a frame's data; empty when it is not stated. Data sources have kinds of their own beside those below.
struct FrameType : text::TextType<FrameType> {
  using TextType::TextType;

  bool IsTimeSeries() const;
  bool IsKnownType() const { return IsTimeSeries(); }
};
RECORD(FrameType);

inline const FrameType FrameTypeTimeSeriesWide{"timeseries-wide"};
inline const FrameType FrameTypeTimeSeriesLong{"timeseries-long"};
inline const FrameType FrameTypeTimeSeriesMany{"timeseries-many"};

/// A kind of panel, such as "logs".
struct VisType : text::TextType<VisType> {
  using TextType::TextType;
};
RECORD(VisType);

struct DataTopic : text::TextType<DataTopic> {
  using TextType::TextType;
};
RECORD(DataTopic);

/// A figure about a query, with the configuration by which it is shown.
struct QueryStat : FieldConfig {
  double Value = 0;
};
RECORD(QueryStat);

/// An enumeration whose JSON form is its text.
class NoticeSeverity {
 public:
  enum Level : int { Info, Warning, Error };

  constexpr NoticeSeverity(Level level = Info) : level(level) {}

  std::string_view String() const;
  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);

  friend constexpr bool operator==(NoticeSeverity, NoticeSeverity) = default;

 private:
  Level level;
};
RECORD(NoticeSeverity);

/// The tab of the browser's inspector that a notice points to. In JSON it is a number.
enum class InspectType : int64_t { None, Meta, Error, Data, Stats };

std::string_view String(InspectType type);

/// A message for the user about a result.
struct Notice {
  NoticeSeverity Severity;
  std::string Text;
  std::string Link;
  InspectType Inspect = InspectType::None;
};
RECORD(Notice);

struct FrameMeta {
  FrameType Type;
  std::string Path;
  std::string PathSeparator;
  json::Value Custom;  ///< The data source's own.
  std::vector<QueryStat> Stats;
  std::vector<Notice> Notices;
  std::string Channel;  ///< The address of a live channel that carries further rows.
  VisType PreferredVisualization;
  std::string ExecutedQueryString;
  data::DataTopic DataTopic;
};
RECORD(FrameMeta);

Result<FrameMeta> FrameMetaFromJSON(std::string_view text);

}  // namespace lumeris::data
