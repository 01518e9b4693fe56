#pragma once

// What expressions compute on. Each value wraps one data frame, and copies of a value share it: whoever changes one
// must have made it. A null is the absence of a number, which NaN is not.

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "pkg/expr/mathexp/parse/return_type.h"
#include "plugin-sdk/data/frame.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::mathexp {

using parse::ReturnType;

/// A number, or null.
using NullableFloat = std::optional<double>;

class ReduceMapper;

/// What all kinds of value have in common.
class Framed {
 public:
  /// The value's own frame, not a copy.
  const data::FramePtr& AsDataFrame() const { return frame; }

  /// What the metadata hold of the value's maker; null when there is nothing.
  json::Value GetMeta() const;
  void SetMeta(json::Value custom);
  void AddNotice(data::Notice notice);

 protected:
  explicit Framed(data::FramePtr frame) : frame(std::move(frame)) {}

  data::FramePtr frame;
};

/// The mark of an empty answer.
class NoData : public Framed {
 public:
  static constexpr ReturnType Type = ReturnType::NoData;

  NoData();
  /// Keeps what a data source says beside its empty answer.
  explicit NoData(data::FramePtr frame) : Framed(std::move(frame)) {}
};

/// A number without labels.
class Scalar : public Framed {
 public:
  static constexpr ReturnType Type = ReturnType::Scalar;

  Scalar(std::string name, NullableFloat value);

  NullableFloat GetFloat64Value() const;
};

/// A number with labels.
class Number : public Framed {
 public:
  static constexpr ReturnType Type = ReturnType::NumberSet;

  Number(std::string name, std::optional<data::Labels> labels, NullableFloat value = {});

  NullableFloat GetFloat64Value() const;
  void SetValue(NullableFloat value);
};

/// The points of a time series, in the order in which they came.
class Series : public Framed {
 public:
  static constexpr ReturnType Type = ReturnType::SeriesSet;

  struct Point {
    Time At;
    NullableFloat Value;
  };

  /// Points with the zero time and null.
  Series(std::string name, std::optional<data::Labels> labels, int64_t length);

  const std::string& GetName() const;
  int64_t Len() const;

  /// Fail hard for an index that is not there.
  Point GetPoint(int64_t index) const;
  Time GetTime(int64_t index) const;
  NullableFloat GetValue(int64_t index) const;
  void SetPoint(int64_t index, const Time& time, NullableFloat value);
  void AppendPoint(const Time& time, NullableFloat value);

  /// Points of one time may end in any order.
  void SortByTime(bool descending);

  /// The series as one number named `refID`. `reducer` is a name that `GetReduceFunc` knows; `mapper` may be null.
  Result<Number> Reduce(std::string_view refID, std::string_view reducer, const ReduceMapper* mapper) const;

  /// The series on the grid of `from`, `from + window` and so on up to `to`. What falls between two points of the grid
  /// belongs to the later one; `downsampler` makes one number of it ("mean", "max", "min", "sum"). `upsampler` fills
  /// the points to which nothing belongs ("pad", "backfilling", "fillna").
  Result<Series> Resample(std::string_view refID, Duration window, std::string_view downsampler,
                          std::string_view upsampler, const Time& from, const Time& to) const;

 private:
  friend Result<Series> SeriesFromFrame(data::FramePtr frame);

  explicit Series(data::FramePtr frame) : Framed(std::move(frame)) {}
};

/// Makes a series of a frame with a time field and one that reads as numbers. The frame is rewritten and belongs to the
/// series from then on; its fields are not changed, so they may be shared.
Result<Series> SeriesFromFrame(data::FramePtr frame);

/// One value of any kind: `if (const auto* series = value.As<Series>())`.
class Value {
 public:
  template <std::derived_from<Framed> Kind>
  Value(Kind value) : held(std::move(value)) {}

  ReturnType Type() const;
  const data::FramePtr& AsDataFrame() const { return Base().AsDataFrame(); }

  /// None when there are none, as always for a scalar and for no data.
  const std::optional<data::Labels>& GetLabels() const;
  /// Changes nothing on a scalar and on no data.
  void SetLabels(std::optional<data::Labels> labels);

  json::Value GetMeta() const { return Base().GetMeta(); }
  void SetMeta(json::Value custom) { Base().SetMeta(std::move(custom)); }
  void AddNotice(data::Notice notice) { Base().AddNotice(std::move(notice)); }

  template <class Kind>
  const Kind* As() const {
    return std::get_if<Kind>(&held);
  }
  template <class Kind>
  Kind* As() {
    return std::get_if<Kind>(&held);
  }

 private:
  const Framed& Base() const;
  Framed& Base() { return const_cast<Framed&>(std::as_const(*this).Base()); }

  std::variant<NoData, Scalar, Number, Series> held;
};

/// The values of one query or expression.
struct Results {
  std::vector<Value> Values;

  /// A frame for each value, with headers of its own, which name `refID`. The fields and metadata stay shared.
  data::Frames AsDataFrames(std::string_view refID) const;
};

/// By the reference ids of the queries and expressions that they come from.
using Vars = std::map<std::string, Results, std::less<>>;

}  // namespace lumeris::mathexp
