/*
 * Turns a JSON answer into data frames in one pass. The entry point collects the envelope, lets
 * the kind of `data` and then the result type choose a reader, and weighs status and warnings at
 * the end. Faults go two ways: content that can't be used is dropped or becomes the response's
 * error, while a wrong shape fails the JSON reader. The sample and bucket readers go to the end of
 * their array before they report bad content, because whatever is read next starts where they
 * stop. Columns of one frame grow together, so their lengths agree even when the answer breaks
 * off.
 */
#include "pkg/util/converter/prometheus.h"

#include <algorithm>
#include <cmath>

#include "base/text/numbers.h"
#include "pkg/util/converter/columns.h"
#include "pkg/util/converter/tokens.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::converter {
namespace {

using backend::DataResponse;

data::RawMessage LabelsToRawJson(const data::Labels& labels) {
  return data::RawMessage(labels.MarshalJSON());
}

/// Whole milliseconds, cut toward zero.
Time TimeFromFloat(double seconds) {
  // A cast from a double beyond the range of int64_t is undefined, so the number is limited first;
  // 1e18 is well below the largest 64-bit value of about 9.2e18. The cast drops fractions: 1.005
  // seconds is slightly less than 1005 milliseconds as a double and becomes 1004.
  constexpr double Farthest = 1e18;
  return Time::FromUnixMilli(static_cast<int64_t>(std::clamp(seconds * 1000, -Farthest, Farthest))).UTC();
}

/// Nanoseconds since 1970. Texts that a 64-bit number may not hold are cut after the seconds.
Time TimeFromZephrinLogString(std::string_view text) {
  constexpr size_t SecondDigits = 10;
  constexpr size_t NanosecondDigits = 19;
  // With 19 digits and a leading 1 the number is below 2e18 and fits. Others of that length are
  // split, which gives the same instant: "2600000000000000001" is 2600000000 seconds and 1
  // nanosecond. A short text that is no number falls through to the checks below.
  if (text.size() < NanosecondDigits || (text.size() == NanosecondDigits && text.starts_with('1'))) {
    if (const Result<int64_t> nanoseconds = text::ParseInt(text)) {
      return Time::FromUnixNano(*nanoseconds).UTC();
    }
  }
  if (text.size() < SecondDigits) {
    return Time::FromUnix(0).UTC();
  }
  // A part that can't be parsed counts as 0. The rest may exceed a second: "16000000001000000001"
  // is 1600000000 seconds and 1000000001 nanoseconds, so one second more.
  return Time::FromUnix(text::ParseInt(text.substr(0, SecondDigits)).Or(0),
                        text::ParseInt(text.substr(SecondDigits)).Or(0))
      .UTC();
}

data::FrameMeta MetaOf(std::string_view resultType, data::FrameType type = {}) {
  data::FrameMeta meta;
  meta.Type = std::move(type);
  meta.Custom = json::Value::Object({{"resultType", resultType}});
  return meta;
}

data::FramePtr FrameOf(std::vector<data::FieldPtr> fields, data::FrameMeta meta) {
  data::FramePtr frame = data::NewFrame("", std::move(fields));
  frame->SetMeta(std::move(meta));
  return frame;
}

// Sets the frames even when the list is empty, because the readers push into `response.Frames`
// afterwards. ErrorResponse leaves them alone, and the code that adds stats and warnings checks
// for that.
DataResponse ResponseOf(data::Frames frames) {
  DataResponse response;
  response.Frames = std::move(frames);
  return response;
}

DataResponse ErrorResponse(Error error) {
  DataResponse response;
  response.Error = std::move(error);
  return response;
}

struct Sample {
  Time At;
  double Value = 0;
};

/// Nothing when the text is no number.
std::optional<Sample> ReadTimeValuePair(json::Reader& reader) {
  reader.BeginArray();
  ExpectItem(reader);
  const Time time = TimeFromFloat(reader.ReadDouble());
  ExpectItem(reader);
  const Result<double> value = text::ParseFloat(ReadText(reader));
  // The array is closed before the number is judged. A pair like [1, "x"] is thus read completely
  // and dropped, and the next pair can follow.
  ExpectArrayEnd(reader);
  return value ? std::optional(Sample{time, *value}) : std::nullopt;
}

/// The columns of a heatmap, a row for each bucket.
struct HistogramInfo {
  // Within this struct the member takes the name `Time`, so the type needs its namespace.
  data::FieldPtr Time = data::NewField<lumeris::Time>("xMax");
  data::FieldPtr YMin = data::NewField<double>("yMin");
  data::FieldPtr YMax = data::NewField<double>("yMax");
  data::FieldPtr Count = data::NewField<double>("count");
  data::FieldPtr YLayout = data::NewField<int8_t>("yLayout");

  data::FramePtr ToFrame(const data::Labels& labels) const {
    // The labels are set only here, since "metric" may come after the histograms in the answer.
    // They go to one column and not to all five.
    YMin->Labels = labels;
    data::FrameMeta meta;
    meta.Type = data::FrameType("heatmap-cells");
    return FrameOf({Time, YMin, YMax, Count, YLayout}, std::move(meta));
  }
};

int8_t ReadInt8(json::Reader& reader) {
  const int64_t number = reader.ReadInt64();
  // The cast wraps numbers that are out of range, and the comparison notices it: 400 becomes -112,
  // which differs. This fails the whole answer, unlike a bucket text that is no number.
  if (number != static_cast<int8_t>(number)) {
    reader.Fail("number is not an 8-bit integer");
  }
  return static_cast<int8_t>(number);
}

/// The array is taken to its end, whatever is wrong in it.
Result<> ReadBucket(json::Reader& reader, Time time, const HistogramInfo& histogram) {
  reader.BeginArray();
  ExpectItem(reader);
  const int8_t layout = ReadInt8(reader);
  const auto readNumber = [&] {
    ExpectItem(reader);
    return text::ParseFloat(ReadText(reader));
  };
  // All three are read before any is judged. To return at the first bad one would leave the reader
  // in the middle of the bucket.
  const Result<double> low = readNumber();
  const Result<double> high = readNumber();
  const Result<double> count = readNumber();
  bool tooLong = false;
  for (; reader.NextItem(); reader.Skip()) {
    tooLong = true;
  }
  // The reader keeps its own error, so a broken answer is not reported a second time as the
  // response's error. Nothing is pushed for such a bucket.
  if (reader.Failed()) {
    return {};
  }
  const double yMin = TRY(low);
  const double yMax = TRY(high);
  const double number = TRY(count);
  if (tooLong) {
    return errors::New("expected close array");
  }
  // No return lies between these pushes, and all checks are done. That keeps the five columns at
  // one length.
  histogram.Time->Push(time);
  histogram.YMin->Push(yMin);
  histogram.YMax->Push(yMax);
  histogram.Count->Push(number);
  histogram.YLayout->Push(layout);
  return {};
}

/// What follows a failure is passed over, so that the next sample can be read.
Result<> ReadHistogram(json::Reader& reader, const HistogramInfo& histogram) {
  Result<> outcome;
  reader.BeginArray();
  ExpectItem(reader);
  const Time time = TimeFromFloat(reader.ReadDouble());
  ExpectItem(reader);
  ForEachMember(reader, [&](std::string_view key) {
    if (key != "buckets") {
      reader.Skip();
      return;
    }
    ForEachItem(reader, [&] {
      // The first fault in a sample decides its outcome. Buckets before it keep their rows; those
      // after it are skipped but still consumed.
      if (outcome) {
        outcome = ReadBucket(reader, time, histogram);
      } else {
        reader.Skip();
      }
    });
  });
  // The sample should end after its object. Surplus items are consumed too, and they are an error
  // only if no bucket had one before.
  for (; reader.NextItem(); reader.Skip()) {
    if (outcome) {
      outcome = errors::New("expected to be done");
    }
  }
  return outcome;
}

/// Reads a series object and hands its samples to `take`. Returns its heatmap, if it has histograms; their last
/// error goes into `failure`.
template <class Taker>
data::FramePtr ReadSeries(json::Reader& reader, data::Labels& labels, std::optional<Error>& failure, Taker take) {
  std::optional<HistogramInfo> histogram;
  const auto readPair = [&] {
    if (const std::optional<Sample> sample = ReadTimeValuePair(reader)) {
      take(*sample);
    }
  };
  const auto readHistogram = [&] {
    if (const Result<> outcome = ReadHistogram(reader, *histogram); !outcome) {
      failure = outcome.Err();
    }
  };
  ForEachMember(reader, [&](std::string_view key) {
    if (key == "values") {
      ForEachItem(reader, readPair);
    } else if (key == "value") {
      readPair();
    } else if (key == "metric") {
      ReadLabels(reader, labels);
    } else if (key == "histogram" || key == "histograms") {
      // The key alone makes the heatmap, so an empty list of histograms still gives a frame
      // without rows. Later histograms of the series add to the same columns.
      if (!histogram) {
        histogram.emplace();
      }
      if (key == "histogram") {
        readHistogram();
      } else {
        ForEachItem(reader, readHistogram);
      }
    } else {
      reader.Skip();
    }
  });
  // The labels are complete only after the last member, wherever "metric" stood. A null frame
  // tells the caller that the series has plain samples only.
  return histogram ? histogram->ToFrame(labels) : nullptr;
}

DataResponse ReadMatrixOrVectorMulti(json::Reader& reader, std::string_view resultType) {
  DataResponse response = ResponseOf({});
  ForEachItem(reader, [&] {
    const data::FieldPtr times = data::NewField<Time>("Time");
    const data::FieldPtr values = data::NewField<double>("Value", data::Labels());
    auto& timeCells = times->As<Time>();
    auto& valueCells = values->As<double>();
    // The labels are read straight into those of the value column, so nothing has to be copied
    // when "metric" is found after the samples.
    data::FramePtr frame = ReadSeries(reader, *values->Labels, response.Error, [&](const Sample& sample) {
      timeCells.Push(sample.At);
      valueCells.Push(sample.Value);
    });
    // A series with histograms is represented by its heatmap alone; plain samples next to them go
    // away with the two columns.
    if (!frame) {
      frame = FrameOf({times, values}, MetaOf(resultType, data::FrameTypeTimeSeriesMany));
    }
    response.Frames->push_back(std::move(frame));
  });
  return response;
}

DataResponse ReadMatrixOrVectorWide(json::Reader& reader, std::string_view resultType) {
  DataResponse response = ResponseOf({});
  WideSeries wide;
  ForEachItem(reader, [&] {
    // This reference points into a vector that grows with the next series, so it must not be kept
    // beyond this item.
    data::Labels& labels = wide.BeginSeries();
    const auto take = [&](const Sample& sample) { wide.AddValuePairToFrame(sample.At, sample.Value); };
    if (data::FramePtr heatmap = ReadSeries(reader, labels, response.Error, take)) {
      response.Frames->push_back(std::move(heatmap));
    }
  });
  // One heatmap is enough to leave out the plain samples of all series. Without any, a wide frame
  // is made even for an empty result, with a time column and no rows.
  if (response.Frames->empty()) {
    if (Result<std::vector<data::FieldPtr>> fields = wide.ToFields()) {
      response.Frames->push_back(FrameOf(std::move(*fields), MetaOf(resultType, data::FrameTypeTimeSeriesWide)));
    } else {
      // A frame that would be too sparse fails the reader, so the caller finds it in the reader's
      // status and not in the response's error.
      reader.Fail(fields.Err());
    }
  }
  return response;
}

DataResponse ReadScalar(json::Reader& reader) {
  const data::FieldPtr times = data::NewField<Time>("Time");
  const data::FieldPtr values = data::NewField<double>("Value", data::Labels());
  // A text that is no number gives a frame with two empty columns, not an error.
  if (const std::optional<Sample> sample = ReadTimeValuePair(reader)) {
    times->Push(sample->At);
    values->Push(sample->Value);
  }
  return ResponseOf({FrameOf({times, values}, MetaOf("scalar", data::FrameTypeTimeSeriesMany))});
}

DataResponse ReadString(json::Reader& reader) {
  reader.BeginArray();
  ExpectItem(reader);
  const Time time = TimeFromFloat(reader.ReadDouble());
  ExpectItem(reader);
  std::string text(ReadText(reader));
  ExpectArrayEnd(reader);
  return ResponseOf({FrameOf({data::NewField<Time>("Time", {}, {time}),
                              data::NewField<std::string>("Value", data::Labels(), {std::move(text)})},
                             MetaOf("string", data::FrameTypeTimeSeriesMany))});
}

DataResponse ReadStream(json::Reader& reader) {
  const data::FieldPtr labels = data::NewField<data::RawMessage>("__labels");
  const data::FieldPtr times = data::NewField<Time>("Time");
  const data::FieldPtr lines = data::NewField<std::string>("Line");
  const data::FieldPtr timeTexts = data::NewField<std::string>("TS");

  // Kept across streams: a stream without labels of its own takes those read last, and lines
  // before the first "stream" member have an empty object. Within a stream, the labels hold for
  // the "values" that follow them.
  data::RawMessage streamLabels = LabelsToRawJson({});
  const auto readEntry = [&] {
    reader.BeginArray();
    ExpectItem(reader);
    // Copied at once, because the text that was read need not outlast the next read.
    std::string time(ReadText(reader));
    ExpectItem(reader);
    std::string line(ReadText(reader));
    ExpectArrayEnd(reader);
    // The four columns grow in one go after the entry is read, whether or not the reader failed in
    // it. The time text is moved last, as its parsed form is needed before.
    labels->Push(streamLabels);
    times->Push(TimeFromZephrinLogString(time));
    lines->Push(std::move(line));
    timeTexts->Push(std::move(time));
  };
  ForEachItem(reader, [&] {
    ForEachMember(reader, [&](std::string_view key) {
      if (key == "stream") {
        data::Labels own;
        ReadLabels(reader, own);
        streamLabels = LabelsToRawJson(own);
      } else if (key == "values") {
        ForEachItem(reader, readEntry);
      } else {
        reader.Skip();
      }
    });
  });
  return ResponseOf({FrameOf({labels, times, lines, timeTexts}, {})});
}

/// A number as it is printed, whatever its notation in the answer.
std::string TextOf(const json::Value& value) {
  // Numbers get the general layout, so 1000000 becomes "1e+06" and 0.00001 becomes "1e-05".
  if (const std::optional<double> number = value.AsDouble()) {
    return text::FormatFloat(*number, text::FloatLayout::General);
  }
  return value.IsNull() ? "" : value.String();
}

using TextPairs = std::vector<std::pair<std::string, std::string>>;

data::FramePtr ReadExemplars(json::Reader& reader) {
  const data::FieldPtr times = data::NewField<Time>("Time");
  const data::FieldPtr values = data::NewField<double>("Value");
  data::FramePtr frame = FrameOf({times, values}, MetaOf("exemplar"));
  TextColumns labels;
  ForEachItem(reader, [&] {
    // Made anew for each item, so nothing carries over from the one before. An exemplar without a
    // value has 0, and one without a timestamp has the default time.
    Sample exemplar;
    ForEachMember(reader, [&](std::string_view key) {
      if (key == "labels") {
        ForEachMember(reader, [&](std::string_view name) {
          std::string label(name);
          labels.Put(label, std::string(ReadText(reader)));
        });
      } else if (key == "timestamp") {
        exemplar.At = TimeFromFloat(reader.ReadDouble());
      } else if (key == "value") {
        exemplar.Value = text::ParseFloat(ReadText(reader)).Or(0);
      } else {
        data::Notice notice;
        notice.Severity = data::NoticeSeverity::Error;
        // The key goes into the text before Skip() reads on, since it may not last longer than
        // that.
        notice.Text = text::Format("unable to parse key: %s in response body", key);
        frame->AppendNotices({std::move(notice)});
        reader.Skip();
      }
    });
    times->Push(exemplar.At);
    values->Push(exemplar.Value);
    // Ends the row in step with the two pushes above. The label columns get their length from the
    // number of ended rows, so this is needed for exemplars without labels too.
    labels.EndRow();
  });
  if (const Result<> added = labels.AddTo(*frame); !added) {
    reader.Fail(added.Err());
  }
  return frame;
}

/// One object of an array: the exemplars of a series as a frame, or else the names and values of a label set.
data::FramePtr ReadLabelsOrExemplars(json::Reader& reader, TextPairs& pairs) {
  data::FramePtr exemplars;
  data::Labels seriesLabels;
  ForEachMember(reader, [&](std::string_view key) {
    if (key == "seriesLabels") {
      ReadLabels(reader, seriesLabels);
    } else if (key == "exemplars") {
      exemplars = ReadExemplars(reader);
    } else {
      std::string name(key);
      pairs.emplace_back(std::move(name), TextOf(reader.ReadValue()));
    }
  });
  // Exemplars win over the other members, which the caller then ignores. The series labels may
  // come after them and so are attached last, to the value column, which ReadExemplars puts
  // second.
  if (exemplars) {
    exemplars->Fields[1]->Labels = std::move(seriesLabels);
  }
  return exemplars;
}

// Sorts the items by what they are: plain values share one column, label sets share one table, and
// each object with exemplars has its own frame. The frame of plain values comes last, wherever
// they stood.
DataResponse ReadArrayData(json::Reader& reader) {
  DataResponse response = ResponseOf({});
  const data::FieldPtr values = data::NewField<std::string>("Value");
  const data::FramePtr labelFrame = data::NewFrame("");
  bool hasLabels = false;
  TextColumns labels;
  ForEachItem(reader, [&] {
    if (reader.Peek() != json::Kind::Object) {
      values->Push(TextOf(reader.ReadValue()));
      return;
    }
    TextPairs pairs;
    if (data::FramePtr exemplars = ReadLabelsOrExemplars(reader, pairs)) {
      response.Frames->push_back(std::move(exemplars));
      return;
    }
    if (pairs.empty()) {
      return;
    }
    // The table enters the response at the place of the first label set, still without columns.
    // The pointer is shared, so the columns added after the loop appear there.
    if (!std::exchange(hasLabels, true)) {
      response.Frames->push_back(labelFrame);
    }
    for (auto& [name, text] : pairs) {
      labels.Put(name, std::move(text));
    }
    labels.EndRow();
  });
  if (const Result<> added = labels.AddTo(*labelFrame); !added) {
    reader.Fail(added.Err());
  }
  if (values->Len() > 0) {
    response.Frames->push_back(data::NewFrame("", {values}));
  }
  return response;
}

DataResponse ReadResult(json::Reader& reader, std::string_view resultType, Options options) {
  if (resultType == "matrix" || resultType == "vector") {
    const bool wide = resultType == "matrix" ? options.WideMatrix : options.WideVector;
    return wide ? ReadMatrixOrVectorWide(reader, resultType) : ReadMatrixOrVectorMulti(reader, resultType);
  }
  if (resultType == "scalar") {
    return ReadScalar(reader);
  }
  if (resultType == "string") {
    return ReadString(reader);
  }
  if (resultType == "streams") {
    return ReadStream(reader);
  }
  // The result is passed over whole, so the rest of the envelope can still be read and the error
  // belongs to the response.
  reader.Skip();
  return ErrorResponse(errors::Format("unknown result type: %s", resultType));
}

std::optional<DataResponse> ReadPrometheusData(json::Reader& reader, Options options) {
  const json::Kind kind = reader.Peek();
  if (reader.Failed()) {
    return std::nullopt;
  }
  if (kind == json::Kind::Array) {
    return ReadArrayData(reader);
  }
  if (kind != json::Kind::Object) {
    // The value stays where it is, which ends the reading of the whole answer.
    return ErrorResponse(errors::New("expected object type"));
  }
  std::optional<DataResponse> response;
  std::string resultType;
  ForEachMember(reader, [&](std::string_view key) {
    if (key == "resultType") {
      resultType = ReadText(reader);
    } else if (key == "result") {
      // The type must have been read by now. A result that stands before its type meets an empty
      // one and ends as an unknown type.
      response = ReadResult(reader, resultType, options);
    } else if (key == "stats") {
      const json::Value stats = reader.ReadValue();
      // Stats go to the first frame only and replace its custom data, the result type included.
      // They are read but dropped when no frame exists yet, as when they stand before the result.
      if (response && response->Frames && !response->Frames->empty()) {
        response->Frames->front()->EnsureMeta().Custom = json::Value::Object({{"stats", stats}});
      }
    } else {
      reader.Skip();
    }
  });
  return response;
}

std::vector<data::Notice> ReadWarnings(json::Reader& reader) {
  std::vector<data::Notice> warnings;
  if (reader.Peek() != json::Kind::Array) {
    reader.Skip();
    return warnings;
  }
  ForEachItem(reader, [&] {
    // Items that are no strings are skipped without an error: ["w1", 2, "w2"] gives two warnings.
    if (reader.Peek() != json::Kind::String) {
      reader.Skip();
      return;
    }
    data::Notice& warning = warnings.emplace_back();
    warning.Severity = data::NoticeSeverity::Warning;
    warning.Text = reader.ReadString();
  });
  return warnings;
}

}  // namespace

// Nothing is decided before the last member, as an error status or warnings may come after the
// data. When a member is repeated, the later one replaces the earlier.
std::optional<DataResponse> ReadPrometheusStyleResult(json::Reader& tokenizer, Options options) {
  std::string status;
  std::string errorType;
  std::string error;
  std::vector<data::Notice> warnings;
  std::optional<DataResponse> response;
  ForEachMember(tokenizer, [&](std::string_view key) {
    if (key == "status") {
      status = ReadText(tokenizer);
    } else if (key == "errorType") {
      errorType = ReadText(tokenizer);
    } else if (key == "error") {
      error = ReadText(tokenizer);
    } else if (key == "warnings") {
      warnings = ReadWarnings(tokenizer);
    } else if (key == "data") {
      response = ReadPrometheusData(tokenizer, options);
    } else {
      tokenizer.Skip();
    }
  });
  // An error status wins over any data that was read along with it.
  if (status == "error") {
    return ErrorResponse(errors::Format("%s: %s", errorType, error));
  }
  if (response && response->Frames && !warnings.empty()) {
    for (const data::FramePtr& frame : *response->Frames) {
      frame->EnsureMeta().Notices = warnings;
    }
  }
  return response;
}

}  // namespace lumeris::converter
