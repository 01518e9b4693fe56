/*
 * Converts between data frames and the values that expressions compute on. On the way in,
 * `Series::FromFrame` copies the numbers into a flat array, with `Null` marking nulls, and keeps
 * the frame beside it as the source of headings and metadata. On the way out, `AsDataFrame` copies
 * that source or builds a new frame, and `Results::AsDataFrames` puts the reference id on a copy.
 * Cells are shared where possible, while names, labels and configs belong to each field.
 */
#include "pkg/expr/mathexp/values.h"

#include <algorithm>

#include "pkg/expr/mathexp/numbers.h"

namespace lumeris::mathexp {
namespace {

using data::Optional;

data::FieldPtr FieldOf(const std::string& name, const SharedLabels& labels, std::span<const double> values) {
  data::FieldPtr field = data::NewField<Optional<double>>(name);
  if (labels) {
    field->Labels = *labels;
  }
  field->Reserve(std::ssize(values));
  auto& cells = field->As<Optional<double>>();
  for (const double value : values) {
    IsNull(value) ? cells.PushNull() : cells.Push(value);
  }
  return field;
}

/// The same cells under another heading.
data::FieldPtr Relabelled(const data::Field& field, std::string name, std::optional<data::Labels> labels,
                          std::shared_ptr<data::FieldConfig> config) {
  data::FieldPtr relabelled = field.ShareCells();
  relabelled->Name = std::move(name);
  relabelled->Labels = std::move(labels);
  relabelled->Config = std::move(config);
  return relabelled;
}

// A field that can't hold nulls is passed on as it is. Otherwise the times are copied to a plain
// field, which keeps only the name, and a single null fails the whole series.
Result<data::FieldPtr> WithoutNulls(const data::FieldPtr& times) {
  if (!times->Nullable()) {
    return times;
  }
  std::vector<Time> present;
  for (const Optional<Time>& time : times->Cells<Optional<Time>>()) {
    if (!time) {
      return errors::New("time series with null time stamps are not supported");
    }
    present.push_back(*time);
  }
  return data::NewField<Time>(times->Name, {}, std::move(present));
}

/// The numbers of a field, or null. From the first row that doesn't read as a number on, all are null; it must not be
/// the first of all.
std::shared_ptr<const double[]> ReadNumbers(const data::Field& field) {
  const int64_t length = field.Len();
  // The memory starts uninitialised, so each branch below has to write all `length` numbers.
  std::shared_ptr<double[]> numbers = std::make_shared_for_overwrite<double[]>(static_cast<size_t>(length));
  if (field.Type() == data::types::NullableFloat64) {
    std::ranges::transform(field.Cells<Optional<double>>(), numbers.get(),
                           [](const Optional<double>& cell) { return cell ? FromOutside(*cell) : Null; });
  } else if (field.Type() == data::types::Float64) {
    std::ranges::transform(field.Cells<double>(), numbers.get(), FromOutside);
  } else {
    int64_t row = 0;
    for (; row < length; ++row) {
      const Result<NullableFloat> number = field.NullableFloatAt(row);
      if (!number.Ok()) {
        break;
      }
      numbers[row] = FromNullable(*number);
    }
    // Also true for an empty field, so an empty integer field is refused while an empty float64
    // one is accepted. With "1", "x", "3" the loop stops at row 1, and the result is 1, null,
    // null.
    if (row == 0) {
      return nullptr;
    }
    std::fill(numbers.get() + row, numbers.get() + length, Null);
  }
  return numbers;
}

}  // namespace

NoData::NoData() : Frame(data::NewFrame("no data")) {}

data::FramePtr Scalar::AsDataFrame() const {
  const double value = FromNullable(Value);
  return data::NewFrame("", {FieldOf(Name, {}, {&value, 1})});
}

data::FramePtr Number::AsDataFrame() const {
  const double value = FromNullable(Value);
  data::FramePtr frame = data::NewFrame("", {FieldOf(Name, Labels, {&value, 1})});
  frame->Fields[0]->Config = Config;
  frame->Meta = Meta;
  return frame;
}

Series::Series(std::string_view name, SharedLabels labels, data::FieldPtr times, std::shared_ptr<const double[]> values)
    : Series(Content{std::string(name), std::move(labels), std::move(times), std::move(values), nullptr}) {}

Result<Series> Series::FromFrame(const data::Frame& frame, const Series* neighbour) {
  if (frame.Fields.size() != 2) {
    return errors::Format("frame must have exactly two fields to be a series, has %v", frame.Fields.size());
  }
  // Fails when the fields differ in length. `Values()` takes its length from the times, so a
  // shorter value field would be read past its end.
  TRY(frame.RowLen());
  data::FieldPtr times;
  data::FieldPtr values;
  std::shared_ptr<const double[]> numbers;
  // The fields may come in either order. Two time fields leave `values` unset, and two number
  // fields leave `times` unset, so each pair ends in one of the errors below.
  for (const data::FieldPtr& field : frame.Fields) {
    if (field->Type().Time()) {
      times = field;
    } else if (std::shared_ptr<const double[]> read = ReadNumbers(*field)) {
      values = field;
      numbers = std::move(read);
    }
  }
  if (!times) {
    return errors::Format("no time column found in frame %v", frame.Name);
  }
  if (!values) {
    return errors::Format("no float64 value column found in frame %v", frame.Name);
  }
  times = TRY(WithoutNulls(times));
  // Equal times are replaced by the neighbour's cells under this field's own heading, so series
  // with the same time stamps hold one array between them.
  if (neighbour != nullptr && std::ranges::equal(neighbour->Times(), times->Cells<Time>())) {
    times = Relabelled(*neighbour->TimeField(), times->Name, times->Labels, times->Config);
  }

  const std::string& name = frame.Name.empty() ? values->Name : frame.Name;
  const SharedLabels labels = values->Labels ? std::make_shared<const data::Labels>(*values->Labels) : nullptr;
  auto source = std::make_shared<data::Frame>(frame);
  // The value field is kept only if it is already nullable float64, the type that `AsDataFrame`
  // promises. Any other leaves a source with one field, which tells `AsDataFrame` to make the
  // second.
  source->Fields = {times};
  if (values->Type() == data::types::NullableFloat64) {
    source->Fields.push_back(Relabelled(*values, name, values->Labels, values->Config));
  }
  return Series(Content{name, labels, std::move(times), std::move(numbers), std::move(source)});
}

// A count of 1 means that no copy of this series exists. It says nothing of other holders of the
// array, so an array must belong to one series and be allocated as non-const. Once the caller
// writes to it, this series' numbers are gone.
std::shared_ptr<double[]> Series::ReuseValues() const {
  return content.use_count() == 1 ? std::const_pointer_cast<double[]>(content->Values) : nullptr;
}

data::FramePtr Series::AsDataFrame() const {
  data::FramePtr frame;
  if (content->Source) {
    // A copy, because a field may be added below and the source is shared by all copies of the
    // series.
    frame = std::make_shared<data::Frame>(*content->Source);
  } else {
    frame = data::NewFrame("", {Relabelled(*content->Times, "Time", {}, {})});
  }
  if (frame->Fields.size() == 1) {
    frame->Fields.push_back(FieldOf(content->Name, content->Labels, Values()));
  }
  return frame;
}

ReturnType Value::Type() const {
  // In the order of the alternatives of `held`; a new kind has to be added at the same place in
  // both.
  constexpr ReturnType Types[] = {ReturnType::NoData, ReturnType::Scalar, ReturnType::NumberSet, ReturnType::SeriesSet};
  return Types[held.index()];
}

size_t Value::Len() const {
  const auto* series = As<Series>();
  return series != nullptr ? series->Len() : 0;
}

data::FramePtr Value::AsDataFrame() const {
  return std::visit([](const auto& value) { return value.AsDataFrame(); }, held);
}

const SharedLabels& Value::GetLabels() const {
  // Static, so that a reference can be returned for kinds without labels. The other references
  // last only as long as the value.
  static const SharedLabels none;
  const auto* number = As<Number>();
  const auto* series = As<Series>();
  return number != nullptr ? number->Labels : series != nullptr ? series->GetLabels() : none;
}

data::Frames Results::AsDataFrames(std::string_view refID) const {
  data::Frames frames;
  for (const Value& value : Values) {
    // `NoData` hands out the very frame it holds, so setting the id without a copy would change
    // the value and frames given out earlier.
    frames.push_back(std::make_shared<data::Frame>(*value.AsDataFrame()));
    frames.back()->RefID = refID;
  }
  return frames;
}

}  // namespace lumeris::mathexp
