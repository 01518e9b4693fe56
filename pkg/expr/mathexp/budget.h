#pragma once

#include <cstddef>

#include "pkg/tsdb/allowance.h"

namespace lumeris::mathexp {

struct Results;

/// The points that the expressions of one request may hold together: 10,000,000, and as many as its data sources
/// answered. Otherwise a short request could take all memory. A value counts as at least 100 points.
class Budget {
 public:
  /// Points that are held. There are two sums, or an answer of many numbers would make room for long series.
  struct Room {
    Room& operator+=(const Room& other);
    Room& operator-=(const Room& other);
    friend Room operator-(Room left, const Room& right) { return left -= right; }

    size_t Total() const { return OfValues + OfLength; }

    size_t OfValues = 0;  ///< 100 for each value.
    size_t OfLength = 0;  ///< What series have beyond their 100.
  };

  Budget() = default;
  /// For a request whose answer somebody may read slowly, and which therefore has an allowance (`tsdb::WithAllowance`).
  /// Beyond 100,000 points plus ten times what was answered, `Take` needs points that all requests share
  /// (`tsdb::Allowance::TakePoints`), and waits for them. Alert rules have no allowance, and wait for nobody.
  explicit Budget(const Context& ctx);
  Budget(const Budget&) = delete;
  Budget& operator=(const Budget&) = delete;

  /// Makes room for as much as a data source has answered.
  void Raise(const Results& answer);

  /// Takes room for values of so many points each, before they are made. The text of an error says what they would do:
  /// "would make more than 10000000 points".
  Result<> Take(size_t points, size_t values = 1);

  /// What has been taken and not given back.
  const Room& Taken() const { return taken; }
  void GiveBack(const Room& room) { taken -= room; }

  /// For a request that failed with `tsdb::ErrNoPlace`, and whose results are gone. The next `Take` waits for a place.
  void StartAgain();

  /// Once all expressions are computed: gives back the shared points beyond those that their values hold.
  void ReleaseUnused();

 private:
  bool HoldsMuch() const;

  const Context ctx;
  const std::shared_ptr<tsdb::Allowance> allowance;  ///< Null for those who never wait.
  Room answered;
  Room taken;
  bool needsPlace = false;
};

}  // namespace lumeris::mathexp
