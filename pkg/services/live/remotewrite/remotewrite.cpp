/*
 * Turns data frames into time series and encodes these as the protobuf message of a Prometheus
 * remote write request, compressed with Snappy. One Conversion serves all frames of a call: Add
 * picks the time column and the labels, AddColumn goes through the rows of a numeric column, and
 * SeriesOf finds or starts the series for a sample. Rows of different frames with the same name
 * and labels therefore end up in one series. Encoding works from the inside out, since a nested
 * message follows its length.
 */
#include "pkg/services/live/remotewrite/remotewrite.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "base/crypto/fnv.h"
#include "base/snappy/snappy.h"
#include "base/text/byte_order.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "base/time/time.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::remotewrite {
namespace {

using Labels = std::vector<Label>;

bool IsValidFirst(char32_t rune) {
  return rune == ':' || rune == '_' || (rune >= 'A' && rune <= 'Z') || (rune >= 'a' && rune <= 'z');
}

bool IsValidLater(char32_t rune) {
  return IsValidFirst(rune) || (rune >= '0' && rune <= '9');
}

/// What of a name can stand in a metric's; empty when nothing can.
std::string Sanitize(std::string_view name) {
  // A name that is valid throughout keeps its underscores at the ends: a frame without a name and
  // a column "value" give "_value".
  if (!name.empty() && IsValidFirst(static_cast<unsigned char>(name.front())) &&
      std::ranges::all_of(name, [](char byte) { return IsValidLater(static_cast<unsigned char>(byte)); })) {
    return std::string(name);
  }
  // A first character that can't begin a name is dropped, later ones that don't fit become "_",
  // and underscores at the ends go: "1cpu %" gives "cpu__" and then "cpu".
  const text::DecodedRune first = text::DecodeRune(name);
  std::string sanitized;
  if (IsValidFirst(first.Rune)) {
    text::AppendRune(sanitized, first.Rune);
  }
  for (const char32_t rune : text::Runes(name.substr(first.Size))) {
    sanitized += IsValidLater(rune) ? static_cast<char>(rune) : '_';
  }
  return std::string(text::Trim(sanitized, "_"));
}

// Integers beyond 2^53 may lose precision as doubles. Cells without a value or of another type
// give nothing.
std::optional<double> SampleValue(const data::Concrete& cell) {
  if (!cell.Present) {
    return std::nullopt;
  }
  if (const auto* number = cell.Value.As<double>()) {
    return *number;
  }
  if (const auto* number = cell.Value.As<int64_t>()) {
    return static_cast<double>(*number);
  }
  if (const auto* number = cell.Value.As<uint64_t>()) {
    return static_cast<double>(*number);
  }
  return std::nullopt;
}

/// "host=a, zone=x". A part without "=" is none.
Labels ReadLabels(std::string_view text) {
  Labels labels;
  // A comma without a space after it doesn't separate labels.
  for (const std::string_view part : text::SplitViews(text, ", ")) {
    if (const auto [name, value, found] = text::Cut(part, "="); found) {
      labels.push_back({std::string(name), std::string(value)});
    }
  }
  return labels;
}

/// Each series has its own copy of the labels, so a small frame could fill the memory.
constexpr size_t MaxBytesOfLabels = 64 << 20;

/// The labels of a row or column, which several metrics may have.
struct CommonLabels {
  explicit CommonLabels(Labels labels) : List(std::move(labels)) {
    constexpr std::string_view Zero("\0", 1);
    for (const Label& label : List) {
      // The zero bytes keep names and values apart, or "ab" with "c" and "a" with "bc" would have
      // the same hash. The order of the labels counts too.
      for (const std::string_view piece : {std::string_view(label.Name), Zero, std::string_view(label.Value), Zero}) {
        Hash = crypto::Fnv1aHash64(piece, Hash);
      }
      Size += sizeof(label) + label.Name.size() + label.Value.size();
    }
  }

  Labels List;
  // The hash of nothing, from which the labels and then the metric's name are hashed on.
  uint64_t Hash = crypto::Fnv1aHash64("");
  size_t Size = 0;  ///< In bytes.
};

class Conversion {
 public:
  void Add(const data::Frame& frame) {
    const auto times = std::ranges::find_if(frame.Fields, [](const auto& field) { return field->Type().Time(); });
    if (times == frame.Fields.end()) {
      return;
    }
    std::optional<std::vector<CommonLabels>> rowLabels;
    // There is a first field, since a time column was found.
    const data::Field& first = *frame.Fields.front();
    if (first.Type() == data::types::String && first.Name == "labels") {
      rowLabels.emplace();
      for (const std::string& text : first.Cells<std::string>()) {
        rowLabels->emplace_back(ReadLabels(text));
      }
    }
    for (const data::FieldPtr& field : frame.Fields) {
      const std::string name = field->Type().Numeric() ? Sanitize(text::Concat(frame.Name, "_", field->Name)) : "";
      if (!name.empty()) {
        AddColumn(name, *field, **times, rowLabels);
      }
    }
  }

  std::vector<TimeSeries> Series;

 private:
  void AddColumn(const std::string& name, const data::Field& field, const data::Field& times,
                 const std::optional<std::vector<CommonLabels>>& rowLabels) {
    Labels ofColumn;
    for (const auto& [label, value] : field.LabelsOrEmpty()) {
      ofColumn.push_back({label, value});
    }
    const CommonLabels own(std::move(ofColumn));
    // The shortest column involved sets the number of rows, so none is read past its end.
    const auto labelled = rowLabels ? static_cast<int64_t>(rowLabels->size()) : field.Len();
    for (int64_t row = 0; row < std::min({field.Len(), times.Len(), labelled}); ++row) {
      const std::optional<double> value = SampleValue(field.ConcreteAt(row));
      const auto* time = times.Find<Time>(row);
      if (!value || time == nullptr) {
        continue;
      }
      // The labels of the row replace those of the column, they aren't merged. The pointer holds
      // only until the next call, which may move the series.
      if (TimeSeries* series = SeriesOf(name, rowLabels ? (*rowLabels)[static_cast<size_t>(row)] : own)) {
        series->Samples.push_back({*value, time->UnixNano() / 1'000'000});
      }
    }
  }

  /// Null when there is no room for a new one.
  TimeSeries* SeriesOf(const std::string& name, const CommonLabels& labels) {
    // The name is hashed on top of the labels' hash, which is worked out once and serves several
    // metrics.
    const uint64_t key = crypto::Fnv1aHash64(name, labels.Hash);
    if (const auto known = places.find(key); known != places.end()) {
      return &Series[known->second];
    }
    // Series that exist still take samples once the limit is reached, and a later one with fewer
    // labels may still fit.
    if (sizeOfLabels + labels.Size > MaxBytesOfLabels) {
      return nullptr;
    }
    sizeOfLabels += labels.Size;
    // Noted before the series is added, while the size is still its index. An index stays right
    // when the vector grows, unlike a pointer.
    places.emplace(key, Series.size());
    TimeSeries& series = Series.emplace_back(labels.List);
    series.Labels.push_back({"__name__", name});
    return &series;
  }

  std::unordered_map<uint64_t, size_t> places;
  size_t sizeOfLabels = 0;
};

// The protocol's messages are so small that they need no generated code. A key is the field's number times 8, plus 0
// for a varint, 1 for eight bytes and 2 for what follows its length.

void AppendMessage(std::string& out, std::string_view message, char key) {
  // One byte holds the key as long as the field's number is below 16.
  out += key;
  text::AppendVarint(out, message.size());
  out += message;
}

// The name is field 1 and the value field 2: "a" and "b" give the bytes 0a 01 61 12 01 62.
std::string Encode(const Label& label) {
  std::string message;
  AppendMessage(message, label.Name, 0x0a);
  AppendMessage(message, label.Value, 0x12);
  return message;
}

std::string Encode(const Sample& sample) {
  // The value is field 1 with eight bytes, so its key is 1 * 8 + 1 = 9. The time is field 2 as a
  // varint, with the key 2 * 8 + 0 = 0x10.
  std::string message(1, 0x09);
  text::AppendLittleEndian(message, std::bit_cast<uint64_t>(sample.Value));
  message += '\x10';
  // A time before 1970 becomes a huge unsigned number of ten bytes, which is how protobuf writes a
  // negative int64.
  text::AppendVarint(message, static_cast<uint64_t>(sample.Timestamp));
  return message;
}

std::string Encode(const TimeSeries& series) {
  std::string message;
  for (const Label& label : series.Labels) {
    AppendMessage(message, Encode(label), 0x0a);
  }
  for (const Sample& sample : series.Samples) {
    AppendMessage(message, Encode(sample), 0x12);
  }
  return message;
}

}  // namespace

// The pointers must not be null. The order of the frames decides that of the series and their
// samples, as nothing is sorted by time.
std::vector<TimeSeries> TimeSeriesFromFramesLabelsColumn(std::span<const std::shared_ptr<const data::Frame>> frames) {
  Conversion conversion;
  for (const std::shared_ptr<const data::Frame>& frame : frames) {
    conversion.Add(*frame);
  }
  return std::move(conversion.Series);
}

// Each series is an entry of the repeated field 1, so the encoded series simply follow one
// another. Without any, an empty message is compressed.
std::string TimeSeriesToBytes(std::span<const TimeSeries> series) {
  std::string request;
  for (const TimeSeries& one : series) {
    AppendMessage(request, Encode(one), 0x0a);
  }
  return snappy::Compress(request);
}

}  // namespace lumeris::remotewrite
