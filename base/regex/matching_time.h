#pragma once

#include <cstddef>

#include "base/context/context.h"

namespace lumeris::regex {

/// Bounds the processor time that goes into matching other people's patterns. `Allowance` can't do that: one small
/// pattern takes milliseconds for each short text, and another that is ten times as large takes next to nothing.
///
///   regex::MatchingTime time(ctx);
///   for (const std::string& text : texts) {
///     TRY(time.Take(pattern.Size() * text.size()));
///     found += pattern.Matches(text);
///   }
///
/// All that this thread does from here to the last `Take` counts, so match first and do the rest later.
class MatchingTime {
 public:
  static constexpr Duration Limit = 2s;  ///< For all patterns of a request.

  explicit MatchingTime(const Context& ctx, Duration limit = Limit);

  /// Goes before each match, with the most steps that it can take. Fails with `ErrTooLargeTogether` when the time is
  /// up, or when so long a text could take all that is left, for nothing interrupts a match. Once the context has ended
  /// it fails with the reason of that.
  Result<> Take(size_t steps);

 private:
  const Context ctx;
  const Duration end;  ///< As this thread's time.
  size_t unmeasured = 0;
};

}  // namespace lumeris::regex
