#include "pkg/services/live/convert/convert.h"

#include <map>
#include <unordered_map>

#include "base/tasks/clock.h"
#include "base/text/format.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/live/convert/line_protocol.h"

namespace lumeris::convert {
namespace {

template <class... Functions>
struct Overloaded : Functions... {
  using Functions::operator()...;
};

data::FieldType TypeOf(const FieldValue& field) {
  return std::visit(
      Overloaded{[](std::string_view text) {
                   return text == "NaN" ? data::types::NullableFloat64 : data::types::NullableString;
                 },
                 [](bool) { return data::types::NullableBool; }, [](auto) { return data::types::NullableFloat64; }},
      field.Value);
}

/// Adds the value to a column of its type.
void Append(data::Field& column, const FieldValue& field) {
  std::visit(
      Overloaded{[&](std::string_view text) {
                   if (column.Type() == data::types::NullableString) {
                     column.Push(std::string(text));
                   } else {
                     column.PushNull();
                   }
                 },
                 [&](bool flag) { column.Push(flag); }, [&](auto number) { column.Push(static_cast<double>(number)); }},
      field.Value);
}

Time TimeOf(const Metric& metric, const tasks::Clock& clock) {
  return metric.Time ? Time::FromUnixNano(*metric.Time) : clock.Now();
}

/// The frame of one measurement in the format "labels_column".
class Table {
 public:
  explicit Table(std::string_view name)
      : frame(data::NewFrame(std::string(name), {data::NewField<std::string>("labels"), data::NewField<Time>("time")})),
        labels(frame->Fields[0]->As<std::string>()),
        times(frame->Fields[1]->As<Time>()) {}

  void Append(const Metric& metric, Time time) {
    const int64_t row = labels.Len();
    labels.Push(LabelsText(metric.Tags));
    times.Push(time);
    for (const FieldValue& field : metric.Fields) {
      const data::FieldType type = TypeOf(field);
      data::Field& column = ColumnFor(field.Key, type);
      column.Extend(row - column.Len());
      if (column.Type() == type) {
        convert::Append(column, field);
      } else {
        AppendOther(column, field, type, metric.Line);
      }
    }
  }

  data::FramePtr Take() {
    for (const data::FieldPtr& column : frame->Fields) {
      column->Extend(labels.Len() - column->Len());
    }
    return std::move(frame);
  }

 private:
  static std::string LabelsText(const std::vector<Tag>& tags) {
    std::string text;
    for (const Tag& tag : tags) {
      text.append(text.empty() ? "" : ", ").append(tag.Key).append("=").append(tag.Value);
    }
    return text;
  }

  data::Field& ColumnFor(std::string_view key, data::FieldType type) {
    const auto [found, isNew] = columns.try_emplace(key, nullptr);
    if (isNew) {
      frame->Fields.push_back(data::NewFieldFromFieldType(type, 0));
      found->second = frame->Fields.back().get();
      found->second->Name = key;
    }
    return *found->second;
  }

  static void AppendOther(data::Field& column, const FieldValue& field, data::FieldType type, std::string_view line) {
    static const log::Logger logger = log::New("live.telemetry.telegraf");
    const std::string value = std::visit([](auto value) { return text::Format("%v", value); }, field.Value);
    logger.Warn("error appending values", "type", column.Type(), "expect", type, "value", value, "key", field.Key,
                "line", line);
    if (column.Type() == data::types::NullableString && value != "NaN") {
      column.Push(value);
    } else {
      column.PushNull();
    }
  }

  data::FramePtr frame;
  data::TypedVector<std::string>& labels;
  data::TypedVector<Time>& times;
  std::unordered_map<std::string_view, data::Field*> columns;
};

Result<data::Frames> ToTables(std::string_view body, const tasks::Clock& clock) {
  std::vector<Table> tables;
  std::unordered_map<std::string_view, size_t> places;
  LineReader reader(body);
  Metric metric;
  while (TRY(reader.Next(metric))) {
    const auto [place, isNew] = places.try_emplace(metric.Name, tables.size());
    if (isNew) {
      tables.emplace_back(metric.Name);
    }
    tables[place->second].Append(metric, TimeOf(metric, clock));
  }
  data::Frames frames;
  for (Table& table : tables) {
    frames.push_back(table.Take());
  }
  return frames;
}

Result<data::Frames> ToWideFrames(std::string_view body, const tasks::Clock& clock) {
  data::Frames frames;
  std::map<std::pair<std::string_view, Time>, data::Frame*> places;
  LineReader reader(body);
  Metric metric;
  while (TRY(reader.Next(metric))) {
    const Time time = TimeOf(metric, clock);
    data::Frame*& frame = places[{metric.Name, time}];
    if (frame == nullptr) {
      frames.push_back(data::NewFrame(std::string(metric.Name), {data::NewField<Time>("time", {}, {time})}));
      frame = frames.back().get();
    }
    data::Labels labels;
    for (const Tag& tag : metric.Tags) {
      labels.emplace_hint(labels.end(), tag.Key, tag.Value);
    }
    for (const FieldValue& field : metric.Fields) {
      const data::FieldPtr& column = frame->Fields.emplace_back(data::NewFieldFromFieldType(TypeOf(field), 0));
      column->Name = field.Key;
      column->Labels = labels;
      Append(*column, field);
    }
  }
  return frames;
}

}  // namespace

Result<data::Frames> Convert(std::string_view body, std::string_view frameFormat, const tasks::Clock& clock) {
  const bool isWide = frameFormat == "wide";
  if (!isWide && frameFormat != "labels_column") {
    return ErrUnsupportedFrameFormat;
  }
  return TRY_OR(isWide ? ToWideFrames(body, clock) : ToTables(body, clock),
                errors::Format("error converting metrics: error parsing metrics: %w", error));
}

}  // namespace lumeris::convert
