/*
 * Finishes the frames of a log database answer, changing them in place. AdjustFrame looks at the
 * type of the second field and picks one of two paths: numbers go to the metric path, which names
 * the series, and everything else goes to the log path, which names fields and appends ids. Both
 * paths check the layout before they touch anything, so a refused frame stays as it was. Both then
 * read the figures out of the frame's custom metadata before they replace that metadata, and this
 * order must stay.
 */
#include "pkg/tsdb/zephrinlog/frame.h"

#include <algorithm>
#include <unordered_map>

#include "base/crypto/fnv.h"
#include "base/text/format.h"
#include "pkg/util/converter/names.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::zephrinlog {
namespace {

// One row of the table below. Block and Member are the two keys under "stats" where a figure is
// looked up; DisplayName and Unit go into the result unchanged.
struct Statistic {
  std::string_view Block;
  std::string_view Member;
  std::string_view DisplayName;
  std::string_view Unit;
};

// ParseStats walks this table from top to bottom, so its order is the order of the result. Members
// such as headChunkBytes occur under both "store" and "ingester", so it takes block and member
// together to tell a row.
constexpr Statistic Statistics[] = {
    {"summary", "bytesProcessedPerSecond", "Summary: bytes processed per second", "Bps"},
    {"summary", "linesProcessedPerSecond", "Summary: lines processed per second", ""},
    {"summary", "totalBytesProcessed", "Summary: total bytes processed", "decbytes"},
    {"summary", "totalLinesProcessed", "Summary: total lines processed", ""},
    {"summary", "execTime", "Summary: exec time", "s"},
    {"store", "totalChunksRef", "Store: total chunks ref", ""},
    {"store", "totalChunksDownloaded", "Store: total chunks downloaded", ""},
    {"store", "chunksDownloadTime", "Store: chunks download time", "s"},
    {"store", "headChunkBytes", "Store: head chunk bytes", "decbytes"},
    {"store", "headChunkLines", "Store: head chunk lines", ""},
    {"store", "decompressedBytes", "Store: decompressed bytes", "decbytes"},
    {"store", "decompressedLines", "Store: decompressed lines", ""},
    {"store", "compressedBytes", "Store: compressed bytes", "decbytes"},
    {"store", "totalDuplicates", "Store: total duplicates", ""},
    {"ingester", "totalReached", "Ingester: total reached", ""},
    {"ingester", "totalChunksMatched", "Ingester: total chunks matched", ""},
    {"ingester", "totalBatches", "Ingester: total batches", ""},
    {"ingester", "totalLinesSent", "Ingester: total lines sent", ""},
    {"ingester", "headChunkBytes", "Ingester: head chunk bytes", "decbytes"},
    {"ingester", "headChunkLines", "Ingester: head chunk lines", ""},
    {"ingester", "decompressedBytes", "Ingester: decompressed bytes", "decbytes"},
    {"ingester", "decompressedLines", "Ingester: decompressed lines", ""},
    {"ingester", "compressedBytes", "Ingester: compressed bytes", "decbytes"},
    {"ingester", "totalDuplicates", "Ingester: total duplicates", ""},
};

/// All figures of each block that is there; one that is missing is 0.
std::vector<data::QueryStat> ParseStats(const json::Value& custom) {
  std::vector<data::QueryStat> stats;
  for (const auto& [block, member, displayName, unit] : Statistics) {
    const json::Value& figures = custom["stats"][block];
    // A block that isn't an object adds no rows. With "summary" alone the result has the five
    // summary rows, and if execTime is missing there, its row is still added with 0.
    if (figures.IsObject()) {
      data::QueryStat& stat = stats.emplace_back();
      stat.DisplayName = displayName;
      stat.Unit = unit;
      stat.Value = figures[member].AsDouble().value_or(0);
    }
  }
  return stats;
}

// Takes exactly one time field followed by one float field, as everything below addresses them by
// position.
Result<> AdjustMetricFrame(data::Frame& frame, const ZephrinlogQuery& query) {
  if (frame.Fields.size() != 2 || frame.Fields[0]->Type() != data::types::Time ||
      frame.Fields[1]->Type() != data::types::Float64) {
    return errors::New("invalid fields in metric frame");
  }
  data::Field& times = *frame.Fields[0];
  data::Field& values = *frame.Fields[1];
  // Starts from the labels of the values and adds those of the times, so that the name can draw on
  // both.
  data::Labels labels = values.LabelsOrEmpty();
  labels.insert(times.LabelsOrEmpty().begin(), times.LabelsOrEmpty().end());
  // Without a legend format the name is the text of the labels; with one, the format is filled in
  // from them.
  frame.Name =
      query.LegendFormat.empty() ? converter::LabelsText(labels) : converter::FillInLegend(query.LegendFormat, labels);
  values.EnsureConfig().DisplayNameFromDS = frame.Name;

  data::FrameMeta& meta = frame.EnsureMeta();
  // Must come before Custom is cleared on the next line, as the figures are read from there.
  meta.Stats = ParseStats(meta.Custom);
  meta.Custom = nullptr;
  meta.ExecutedQueryString = "Expr: " + query.Expr;
  if (query.QueryType == QueryType::Range) {
    meta.ExecutedQueryString += "\nStep: " + FormatDuration(query.Step);
    // Step is kept in whole milliseconds, so the division loses nothing: a step of 15 seconds
    // gives 15000. An instant query gets neither this interval nor the line with the step.
    times.EnsureConfig().Interval = static_cast<double>(query.Step / 1ms);
  }
  return {};
}

/// Equal for equal lines at one time with the same labels.
std::string CalculateCheckSum(std::string_view time, std::string_view line, std::string_view labels) {
  // The hash of the line is carried into that of the underscore, and the result into that of the
  // labels, so one number covers all three in that order. The time stays in front as plain text.
  const uint32_t hash = crypto::Fnv1Hash32(labels, crypto::Fnv1Hash32("_", crypto::Fnv1Hash32(line)));
  return text::Format("%s_%x", time, hash);
}

// Builds one id per row from time, line, labels and refID. The fields are read at the same row
// numbers, so they must be equally long; AdjustLogsFrame checks that before the call.
data::FieldPtr MakeIdField(const data::Field& timeTexts, const data::Field& lines, const data::Field& labels,
                           std::string_view refID) {
  const data::FieldPtr ids = data::NewField<std::string>("id");
  ids->Reserve(lines.Len());
  // How often each checksum has come up so far in this frame.
  std::unordered_map<std::string, int64_t> earlier;
  for (int64_t row = 0; row < lines.Len(); ++row) {
    std::string id = CalculateCheckSum(*timeTexts.Find<std::string>(row), *lines.Find<std::string>(row),
                                       labels.Find<data::RawMessage>(row)->String());
    // The count is the one before this row. Three equal rows of query A with checksum "5_ab" get
    // "5_ab_A", "5_ab_1_A" and "5_ab_2_A", so repeated lines still have different ids.
    const int64_t count = earlier[id]++;
    ids->Push(id + (count > 0 ? text::Format("_%d_%s", count, refID) : text::Format("_%s", refID)));
  }
  return ids;
}

Result<> AdjustLogsFrame(data::Frame& frame, const ZephrinlogQuery& query) {
  constexpr data::FieldType Types[] = {data::types::JSON, data::types::Time, data::types::String, data::types::String};
  // The comparison covers number, order and types of the fields, so a frame with a fifth field is
  // refused too. That includes one that has already been through here, since the id field is
  // appended below.
  if (!std::ranges::equal(frame.Fields, Types, {}, [](const data::FieldPtr& field) { return field->Type(); }) ||
      !frame.RowLen().Ok()) {
    return errors::New("invalid fields in logs frame");
  }
  data::Field& labels = *frame.Fields[0];
  const data::Field& lines = *frame.Fields[2];
  data::Field& timeTexts = *frame.Fields[3];
  labels.Name = "labels";
  timeTexts.Name = "tsNs";

  data::FrameMeta& meta = frame.EnsureMeta();
  meta.Stats = ParseStats(meta.Custom);
  meta.Custom = json::Value::Object({{"frameType", "LabeledTimeValues"}});
  meta.ExecutedQueryString = "Expr: " + query.Expr;
  // Appended last, so the positions of the four fields before it don't change.
  frame.Fields.push_back(MakeIdField(timeTexts, lines, labels, query.RefID));
  return {};
}

}  // namespace

Result<> AdjustFrame(data::Frame& frame, const ZephrinlogQuery& query) {
  // The choice below reads the second field, so there must be one.
  if (frame.Fields.size() < 2) {
    return errors::New("missing fields in frame");
  }
  // A log frame has its time in second place, and thus never looks like a metric frame. Any other
  // type also goes to the log path, which refuses what doesn't fit.
  return frame.Fields[1]->Type() == data::types::Float64 ? AdjustMetricFrame(frame, query)
                                                         : AdjustLogsFrame(frame, query);
}

}  // namespace lumeris::zephrinlog
