#pragma once

#include <cstdint>

#include "base/context/context.h"

namespace lumeris::regex {

inline constexpr errors::Named ErrTooLargeTogether{"the regular expressions of one request are too large together"};

/// Bounds what other people's patterns cost. While it lives, all that this thread compiles with `Regex::Compile` counts
/// together, by what it compiles to: thousands of ordinary patterns are far from the limit. Beyond it patterns are
/// refused with `ErrTooLargeTogether`, and once the context has ended with the reason of that.
///
///   const regex::Allowance allowance(c.Ctx());
///   return json::Unmarshal(posted, rules);
///
/// Keep it around nothing but the reading of what somebody has just sent: what is stored already must always load. An
/// allowance within another one shares its limit.
class Allowance {
 public:
  explicit Allowance(const Context& ctx);
  Allowance(const Allowance&) = delete;
  Allowance& operator=(const Allowance&) = delete;
  ~Allowance();

  /// Does nothing on a thread without an allowance. Otherwise fails when the context has ended, or `cost` is not left.
  static Result<> Take(int64_t cost);

 private:
  const Context ctx;
  const bool isOutermost;
  int64_t left;
};

}  // namespace lumeris::regex
