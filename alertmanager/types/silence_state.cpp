/*
 * Names the states of a silence and derives them from its times.
 */
#include "alertmanager/types/silence_state.h"

namespace lumeris::alertmanager::types {

std::string_view String(SilenceState state) {
  switch (state) {
    case SilenceState::Pending:
      return "pending";
    case SilenceState::Active:
      return "active";
    case SilenceState::Expired:
      return "expired";
  }
  return {};
}

SilenceState CalcSilenceState(const Time& start, const Time& end, const Time& now) {
  // The start is included and the end is not, so a silence with equal start and end is never
  // active.
  return now < start ? SilenceState::Pending : now < end ? SilenceState::Active : SilenceState::Expired;
}

}  // namespace lumeris::alertmanager::types
