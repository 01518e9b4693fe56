#pragma once

#include <cstdint>

#include "plugin-sdk/data/frame.h"

namespace lumeris::experimental {

/// Orders the rows of a frame by one of its fields: `TRY(FrameSorter(frame, *frame.Fields[0]).Sort())`.
class FrameSorter {
 public:
  FrameSorter(data::Frame& frame, const data::Field& sortField) : frame(frame), sortField(sortField) {}

  int64_t Len() const { return frame.Rows(); }

  /// Texts compare byte by byte, all else as `FloatAt` gives it. Null, NaN and what does not convert come last, and
  /// none of these before another.
  bool Less(int64_t row, int64_t other) const;

  /// In every field.
  void Swap(int64_t row, int64_t other);

  /// Equal rows keep their order. Fails, and moves nothing, when the fields differ in length.
  Result<> Sort();

 private:
  data::Frame& frame;
  const data::Field& sortField;
};

}  // namespace lumeris::experimental
