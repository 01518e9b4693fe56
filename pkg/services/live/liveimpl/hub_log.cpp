/*
 * Works on a copy of the pairs, since the caller's are read-only, puts a visible word for each
 * missing or empty value and passes the line on.
 */
#include "pkg/services/live/liveimpl/hub_log.h"

namespace lumeris::live {

void HubLog::Write(logging::Level level, std::string_view message, std::span<const text::Arg> pairs) const {
  using Kind = text::Arg::Kind;
  std::vector<text::Arg> named(pairs.begin(), pairs.end());
  for (text::Arg& each : named) {
    if (each.GetKind() == Kind::Nothing) {
      each = "<nil>";
    } else if (each.GetKind() == Kind::Text && each.AsText().empty()) {
      each = "<empty>";
    }
  }
  target.Write(LevelOf(level), message, named);
}

}  // namespace lumeris::live
