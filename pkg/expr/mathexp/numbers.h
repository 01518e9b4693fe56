#pragma once

// The numbers of series as the package computes with them: side by side, with one certain NaN for null.

#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "pkg/expr/mathexp/values.h"

namespace lumeris::mathexp {

inline constexpr double NaN = std::numeric_limits<double>::quiet_NaN();

inline constexpr uint64_t NullBits = 0x7FF8'0000'6E75'6C6C;
/// Arithmetic takes it for a NaN, so whatever must give null for null asks `IsNull` first.
inline constexpr double Null = std::bit_cast<double>(NullBits);

constexpr bool IsNull(double value) {
  return std::bit_cast<uint64_t>(value) == NullBits;
}

/// A number from outside, which could be a NaN with the bits of `Null`.
inline double FromOutside(double value) {
  return std::isnan(value) ? NaN : value;
}

inline double FromNullable(NullableFloat value) {
  return value ? FromOutside(*value) : Null;
}

inline NullableFloat ToNullable(double value) {
  return IsNull(value) ? std::nullopt : NullableFloat(value);
}

/// Room for the numbers of many series. One allocation serves several, for a thousand of middling size are slow.
class NumberSupply {
 public:
  /// `expected` is about how many there will be.
  explicit NumberSupply(size_t expected) : isLarge(expected >= LargeBlock) {}

  /// Room that is not initialised.
  std::shared_ptr<double[]> Take(size_t count);

 private:
  static constexpr size_t LargeBlock = size_t{2} * 1024 * 1024;

  const bool isLarge;
  std::shared_ptr<double[]> block;
  size_t size = 0;
  size_t used = 0;
};

/// The points of a series, which must outlive them, sorted by time. Points of the same time keep their order.
class SortedPoints {
 public:
  explicit SortedPoints(const Series& series);
  SortedPoints(const SortedPoints&) = delete;
  SortedPoints& operator=(const SortedPoints&) = delete;

  std::span<const Time> Times;
  std::span<const double> Values;

 private:
  std::vector<Time> ownTimes;
  std::vector<double> ownValues;
};

}  // namespace lumeris::mathexp
