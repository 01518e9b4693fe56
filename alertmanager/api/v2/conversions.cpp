/*
 * Translates silences and alerts between the stored records and the JSON models, and filters and
 * orders silences for listing. A posted silence is validated by the caller, then passes through
 * PostableSilenceToProto; GettableSilenceFromProto later turns the stored one into its shown form,
 * with its state worked out for a given time. SortSilences relies on that state. One table, Tests,
 * serves both directions and the filter.
 */
#include "alertmanager/api/v2/conversions.h"

#include <algorithm>
#include <array>

#include "alertmanager/labels/matcher.h"
#include "alertmanager/silence/silencepb/silence.h"
#include "alertmanager/types/alert.h"
#include "alertmanager/types/marker.h"
#include "alertmanager/types/silence_state.h"

namespace lumeris::alertmanager::v2 {
namespace {

using labels::MatchType;
using silencepb::MatcherType;

/// The same test as a stored matcher, as a matcher of a filter, and in the two flags of the interface.
struct Test {
  MatcherType Stored;
  MatchType Asked;
  bool IsEqual;
  bool IsRegex;
};

// The rows cover all four combinations of the two flags, so a lookup by flags finds one. A lookup
// by stored type can miss, as that value may come from elsewhere.
constexpr std::array<Test, 4> Tests{{{MatcherType::EQUAL, MatchType::Equal, true, false},
                                     {MatcherType::REGEXP, MatchType::RegexMatch, true, true},
                                     {MatcherType::NOT_EQUAL, MatchType::NotEqual, false, false},
                                     {MatcherType::NOT_REGEXP, MatchType::RegexNoMatch, false, true}}};

bool HasMatcher(const silencepb::Silence& silence, const labels::Matcher& wanted) {
  // The row is dereferenced unchecked, so each MatchType needs one in Tests.
  const MatcherType type = std::ranges::find(Tests, wanted.Type(), &Test::Asked)->Stored;
  return std::ranges::any_of(silence.Matchers, [&](const silencepb::Matcher& matcher) {
    return matcher.Type == type && matcher.Name == wanted.Name() && matcher.Pattern == wanted.Value();
  });
}

// Needs Status and State to be set, as GettableSilenceFromProto does. Any text other than the
// first two ranks last.
int StateOrder(const models::GettableSilence& silence) {
  const std::string& state = *silence.Status->State;
  return state == "active" ? 1 : state == "pending" ? 2 : 3;
}

bool ComesBefore(const models::GettableSilence& left, const models::GettableSilence& right) {
  const int state = StateOrder(left);
  if (state != StateOrder(right)) {
    return state < StateOrder(right);
  }
  // Both sides have the same state from here on. Of two active silences, the one ending at 13:00
  // precedes the one ending at 14:00; expired ones run the other way. Equal times compare false
  // both ways, as the sort requires, and their relative order is unspecified.
  switch (state) {
    case 1:
      return *left.Silence.EndsAt < *right.Silence.EndsAt;
    case 2:
      return *left.Silence.StartsAt < *right.Silence.StartsAt;
    default:
      return *left.Silence.EndsAt > *right.Silence.EndsAt;
  }
}

}  // namespace

void SortSilences(models::GettableSilences& silences) {
  std::ranges::sort(silences, ComesBefore);
}

bool CheckSilenceMatchesFilterLabels(const silencepb::Silence& silence, const labels::Matchers& filter) {
  // An empty filter lets every silence pass.
  return std::ranges::all_of(filter, [&](const labels::Matcher& wanted) { return HasMatcher(silence, wanted); });
}

Result<models::GettableSilence> GettableSilenceFromProto(const silencepb::Silence& silence, const Time& now) {
  models::GettableSilence shown;
  shown.ID = silence.Id;
  shown.Status.emplace().State = String(types::CalcSilenceState(silence.StartsAt, silence.EndsAt, now));
  shown.UpdatedAt = silence.UpdatedAt;
  shown.Silence.Comment = silence.Comment;
  shown.Silence.CreatedBy = silence.CreatedBy;
  shown.Silence.StartsAt = silence.StartsAt;
  shown.Silence.EndsAt = silence.EndsAt;
  // Set before the loop, so that a silence without matchers shows an empty list, not null.
  shown.Silence.Matchers.emplace();
  for (const silencepb::Matcher& matcher : silence.Matchers) {
    const auto test = std::ranges::find(Tests, matcher.Type, &Test::Stored);
    if (test == Tests.end()) {
      // One unknown type fails the whole silence; leaving the matcher out would make the silence
      // look broader than it is.
      return errors::Format("unknown matcher type for matcher '%v' in silence '%v'", matcher.Name, silence.Id);
    }
    shown.Silence.Matchers->push_back({test->IsEqual, test->IsRegex, matcher.Name, matcher.Pattern});
  }
  return shown;
}

// Dereferences the optional members unchecked, which is why Validate must have succeeded first.
// UpdatedAt is left for the caller to set.
silencepb::Silence PostableSilenceToProto(const models::PostableSilence& silence) {
  const models::Silence& posted = silence.Silence;
  silencepb::Silence stored;
  stored.Id = silence.ID;
  stored.StartsAt = *posted.StartsAt;
  stored.EndsAt = *posted.EndsAt;
  stored.Comment = *posted.Comment;
  stored.CreatedBy = *posted.CreatedBy;
  for (const models::Matcher& matcher : *posted.Matchers) {
    // Absent flags take their defaults before the comparison: isRegex true without isEqual becomes
    // true/true, which is REGEXP.
    const auto test = std::ranges::find_if(Tests, [&](const Test& candidate) {
      return candidate.IsEqual == matcher.IsEqual.value_or(true) &&
             candidate.IsRegex == matcher.IsRegex.value_or(false);
    });
    silencepb::Matcher& converted = stored.Matchers.emplace_back();
    converted.Type = test->Stored;
    converted.Name = *matcher.Name;
    converted.Pattern = *matcher.Value;
  }
  return stored;
}

models::GettableAlert AlertToOpenAPIAlert(const types::Alert& alert, const types::AlertStatus& status,
                                          const std::vector<std::string>& receivers) {
  models::GettableAlert shown;
  shown.Annotations = alert.Annotations;
  shown.StartsAt = alert.StartsAt;
  shown.EndsAt = alert.EndsAt;
  shown.UpdatedAt = alert.UpdatedAt;
  shown.Fingerprint = String(alert.Fingerprint());
  shown.Receivers.emplace();
  for (const std::string& receiver : receivers) {
    // Only the name is filled in; Active and Integrations stay absent and are written as null.
    shown.Receivers->emplace_back().Name = receiver;
  }
  shown.Status = {status.InhibitedBy, status.SilencedBy, std::string(String(status.State))};
  shown.Alert = {alert.GeneratorURL, alert.Labels};
  return shown;
}

}  // namespace lumeris::alertmanager::v2
