#pragma once

#include <cstddef>
#include <map>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/regex/regex.h"

namespace lumeris::tmpl {

inline constexpr size_t DefaultMaxWork = 10'000'000;

inline constexpr errors::Named ErrTooMuchWork{"too much work"};

/// The work that one execution may still do: a unit for each value that it handles, and one for each eight bytes that
/// it makes or reads. Whatever takes time or memory in proportion to something that a template chooses is charged, and
/// as it goes on, not at its end. So the budget bounds both, and the execution ends soon after its context.
class Budget {
 public:
  explicit Budget(size_t work, Context ctx = {}) : ctx(std::move(ctx)), left(work), nextCheck(work) {}
  Budget(const Budget&) = delete;
  Budget& operator=(const Budget&) = delete;

  /// Fails with `ErrTooMuchWork`, or as the context has ended.
  Result<> Charge(size_t work) {
    if (work > left) {
      return ErrTooMuchWork;
    }
    left -= work;
    return left > nextCheck ? Result<>() : CheckContext();
  }

  Result<> ChargeBytes(size_t count) { return Charge(count / BytesPerUnit); }

  /// Compiles a pattern when the execution first needs it, and charges for that.
  Result<regex::Regex> Compile(std::string_view pattern);

 private:
  static constexpr size_t BytesPerUnit = 8;

  Result<> CheckContext();

  const Context ctx;
  size_t left;
  size_t nextCheck;
  std::map<std::string, regex::Regex, std::less<>> patterns;
};

}  // namespace lumeris::tmpl
