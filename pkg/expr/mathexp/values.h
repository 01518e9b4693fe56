#pragma once

// What expressions compute on: numbers and time series with labels. They become data frames at the end. A null is the
// absence of a number, which NaN is not.

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "pkg/expr/mathexp/parse/return_type.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::mathexp {

using parse::ReturnType;

/// A number, or null.
using NullableFloat = std::optional<double>;

/// Labels, which the values that are computed from one another share. Null when there are none.
using SharedLabels = std::shared_ptr<const data::Labels>;

/// The mark of an empty answer.
struct NoData {
  NoData();
  /// Keeps what a data source says beside its empty answer.
  explicit NoData(data::FramePtr frame) : Frame(std::move(frame)) {}

  data::FramePtr AsDataFrame() const { return Frame; }

  data::FramePtr Frame;
};

/// A number without labels.
struct Scalar {
  data::FramePtr AsDataFrame() const;

  std::string Name;
  NullableFloat Value;
};

/// A number with labels.
struct Number {
  data::FramePtr AsDataFrame() const;

  std::string Name;
  SharedLabels Labels;
  NullableFloat Value;
  std::shared_ptr<data::FieldConfig> Config;
  std::shared_ptr<data::FrameMeta> Meta;
};

/// What a reduction does with the points that are null, NaN or infinite. It may also drop or replace its own result.
struct ReduceMapper {
  enum Kind { None, DropNonNumber, ReplaceNonNumberWithValue };

  Kind Mode = None;
  double Value = 0;
};

/// The points of a time series, in the order in which they came. It doesn't change, and copies share everything.
class Series {
 public:
  /// `times` is a field of times without null, which many series may share. `values` has a number for each; see
  /// numbers.h.
  Series(std::string_view name, SharedLabels labels, data::FieldPtr times, std::shared_ptr<const double[]> values);

  /// Of a frame with a time field and one that reads as numbers. The fields are kept, and may be shared. If
  /// `neighbour`, another series of the same answer, has the same times, both share them from then on.
  static Result<Series> FromFrame(const data::Frame& frame, const Series* neighbour = nullptr);

  const std::string& GetName() const { return content->Name; }
  const SharedLabels& GetLabels() const { return content->Labels; }
  size_t Len() const { return Times().size(); }

  std::span<const Time> Times() const { return std::as_const(*content->Times).Cells<Time>(); }
  const data::FieldPtr& TimeField() const { return content->Times; }
  /// The numbers, among which `Null` of numbers.h stands for null.
  std::span<const double> Values() const { return {content->Values.get(), Len()}; }
  /// The values' memory, for reuse by another series; null while a copy of this one exists.
  std::shared_ptr<double[]> ReuseValues() const;

  /// A time field, and a nullable field of values.
  data::FramePtr AsDataFrame() const;

  /// The series as one number. `reducer` is a name that `GetReduceFunc` knows.
  Result<Number> Reduce(std::string_view refID, std::string_view reducer, const ReduceMapper& mapper) const;

  /// The series at the times of `grid`, which ascend. The points between two of them belong to the later one, and
  /// `downsampler` makes one number of them: "mean", "max", "min" or "sum". Where there are none, `upsampler` says what
  /// is taken: the last point ("pad"), the next one ("backfilling") or null ("fillna").
  Result<Series> Resample(std::string_view refID, const data::FieldPtr& grid, std::string_view downsampler,
                          std::string_view upsampler) const;

 private:
  struct Content {
    std::string Name;
    SharedLabels Labels;
    data::FieldPtr Times;
    std::shared_ptr<const double[]> Values;
    data::FramePtr Source;  // What the data source gave, without a value field if that has to be made.
  };

  explicit Series(Content content) : content(std::make_shared<const Content>(std::move(content))) {}

  std::shared_ptr<const Content> content;
};

/// One value of any kind: `if (const auto* series = value.As<Series>())`.
class Value {
 public:
  Value(NoData value) : held(std::move(value)) {}
  Value(Scalar value) : held(std::move(value)) {}
  Value(Number value) : held(std::move(value)) {}
  Value(Series value) : held(std::move(value)) {}

  ReturnType Type() const;
  /// The points of a series, and 0 for anything else.
  size_t Len() const;
  data::FramePtr AsDataFrame() const;
  /// A scalar and no data never have any.
  const SharedLabels& GetLabels() const;

  template <class Kind>
  const Kind* As() const {
    return std::get_if<Kind>(&held);
  }

 private:
  std::variant<NoData, Scalar, Number, Series> held;
};

/// The values of one query or expression.
struct Results {
  std::vector<Value> Values;

  /// A new frame for each value, with this `refID`. Its fields may be shared.
  data::Frames AsDataFrames(std::string_view refID) const;
};

/// By the reference ids of the queries and expressions that they come from.
using Vars = std::map<std::string, Results, std::less<>>;

}  // namespace lumeris::mathexp
