#pragma once

#include <cstddef>

#include "base/errors/result.h"

namespace lumeris::tmpl {

inline constexpr size_t DefaultMaxWork = 10'000'000;

inline constexpr errors::Named ErrTooMuchWork{"too much work"};

/// The work that one execution may still do: a unit for each value that it handles, and one for each eight bytes that
/// it makes or reads. Whatever takes time or memory in proportion to something that a template chooses is charged, and
/// as it goes on, not at its end. So the budget bounds both.
class Budget {
 public:
  explicit Budget(size_t work) : left(work) {}
  Budget(const Budget&) = delete;
  Budget& operator=(const Budget&) = delete;

  Result<> Charge(size_t work) {
    if (work > left) {
      return ErrTooMuchWork;
    }
    left -= work;
    return {};
  }

  Result<> ChargeBytes(size_t count) { return Charge(count / BytesPerUnit); }

 private:
  static constexpr size_t BytesPerUnit = 8;

  size_t left;
};

}  // namespace lumeris::tmpl
