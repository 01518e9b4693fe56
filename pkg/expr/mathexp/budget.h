#pragma once

#include <cstddef>

#include "base/errors/result.h"

namespace lumeris::mathexp {

struct Results;

/// The points that the expressions of one request may hold together: 10,000,000, and as many as its data sources
/// answered. Otherwise a short request could take all memory. A value counts as at least 100 points.
class Budget {
 public:
  Budget() = default;
  Budget(const Budget&) = delete;
  Budget& operator=(const Budget&) = delete;

  /// Makes room for as much as a data source has answered.
  void Raise(const Results& answer);

  /// Takes room for values of so many points each, before they are made. The text of an error says what they would do:
  /// "would make more than 10000000 points".
  Result<> Take(size_t points, size_t values = 1);

  /// What has been taken and not given back.
  size_t Taken() const { return taken; }
  void GiveBack(size_t points) { taken -= points; }

 private:
  size_t limit = 10'000'000;
  size_t taken = 0;
};

}  // namespace lumeris::mathexp
