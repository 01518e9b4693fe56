#pragma once

#include <cstdint>
#include <vector>

namespace lumeris::prom {

/// Estimates quantiles of a stream of numbers in little memory, after Greenwald and Khanna: the rank of an estimate is
/// off by at most `error` times the number of values.
class RankSketch {
 public:
  explicit RankSketch(double error) : error(error) {}

  void Add(double value);

  /// The value at `rank`, from 0 to 1; NaN when there is none.
  double ValueAt(double rank);

 private:
  struct Entry {
    double value;
    uint64_t width;        ///< How many values it stands for: its lowest possible rank less that of the entry before.
    uint64_t uncertainty;  ///< Its highest possible rank less its lowest.
  };

  void MergePending();
  void Compress();

  double error;
  uint64_t count = 0;
  std::vector<Entry> entries;
  std::vector<double> pending;
};

}  // namespace lumeris::prom
