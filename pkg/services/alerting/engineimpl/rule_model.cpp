/*
 * Turns a stored alert into a `Rule` and reads the two time texts of an alert.
 * `NewRuleFromDBAlert` takes over the alert's fields, then reads the channels and the conditions
 * from its JSON settings, and gives up at the first that is invalid. Each condition is built by
 * the factory registered for its type. The two time readers share `UnitIn` and `SecondsOf` and so
 * know the same units, but they treat zero and a missing unit differently.
 */
#include "pkg/services/alerting/engineimpl/rule_model.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/time/duration_text.h"
#include "pkg/services/alerting/validation_error.h"

namespace lumeris::alerting {
namespace {

// In seconds, for alerts whose frequency is 0.
constexpr int64_t UsualFrequency = 60;

constexpr errors::Named ErrFrequencyCannotBeZeroOrLess{"\"evaluate every\" cannot be zero or below"};
constexpr errors::Named ErrFrequencyCouldNotBeParsed{"\"evaluate every\" field could not be parsed"};
constexpr errors::Named ErrWrongUnit{"time unit not supported. supported units: [s m h d]"};

/// The first run of lower-case letters.
std::string_view UnitIn(std::string_view text) {
  // "10m" gives "m". Without a lower-case letter, as in "10" or "10M", both ends meet at the end
  // of the text and the result is empty.
  const auto* begin = std::ranges::find_if(text, text::IsAsciiLower);
  return {begin, std::find_if_not(begin, text.end(), text::IsAsciiLower)};
}

/// In seconds; 0 when there is no such unit.
int64_t SecondsOf(std::string_view unit) {
  // Names must match in full, so "ms" and "min" are unknown. No entry is 0, which leaves 0 free to
  // mean that.
  constexpr std::pair<std::string_view, int64_t> units[] = {{"s", 1}, {"m", 60}, {"h", 3600}, {"d", 86400}};
  for (const auto& [name, seconds] : units) {
    if (name == unit) {
      return seconds;
    }
  }
  return 0;
}

Result<> ReadNotifications(const simplejson::Json& settings, Rule& rule) {
  for (const simplejson::Json& notification : settings.Get("notifications").MustArray()) {
    // A numeric id wins: {"id":7,"uid":"x"} adds just 7. The uid is looked at when there is no
    // such id, and an entry with neither fails the whole rule.
    if (const Result<int64_t> id = notification.Get("id").Int64()) {
      rule.NotificationIDs.push_back(*id);
      continue;
    }
    rule.Notifications.push_back(
        TRY_OR(notification.Get("uid").String(),
               errors::Of(ValidationError{
                   .Reason = text::Format("Neither id nor uid is specified in 'notifications' block, %v", error),
                   .AlertID = rule.ID,
                   .DashboardID = rule.DashboardID,
                   .PanelID = rule.PanelID})));
  }
  return {};
}

Result<std::shared_ptr<const Condition>> ReadCondition(const Rule& rule, const simplejson::Json& condition,
                                                       int64_t index, const ConditionFactories& factories) {
  // Filled in up front, so that both failures below say which alert, dashboard and panel they
  // concern.
  ValidationError invalid{.AlertID = rule.ID, .DashboardID = rule.DashboardID, .PanelID = rule.PanelID};
  const std::string type = condition.Get("type").MustString();
  const auto factory = factories.find(type);
  if (factory == factories.end()) {
    invalid.Reason = "Unknown alert condition: " + type;
    return errors::Of(std::move(invalid));
  }
  Result<std::unique_ptr<const Condition>> read = factory->second(condition, index);
  if (!read) {
    // Wraps the factory's own error, which keeps the cause and adds the place.
    invalid.Err = read.Err();
    return errors::Of(std::move(invalid));
  }
  return std::shared_ptr<const Condition>(std::move(*read));
}

}  // namespace

Result<Rule> NewRuleFromDBAlert(const models::Alert& alert, const ConditionFactories& conditions) {
  const simplejson::Json& settings = alert.Settings;
  // Settings that are absent get defaults here: "no_data" for missing data and "alerting" for a
  // failed evaluation.
  Rule rule{
      .ID = alert.Id,
      .OrgID = alert.OrgId,
      .DashboardID = alert.DashboardId,
      .PanelID = alert.PanelId,
      .Frequency = alert.Frequency == 0 ? UsualFrequency : alert.Frequency,
      .Name = alert.Name,
      .Message = alert.Message,
      .LastStateChange = alert.NewStateDate,
      .For = alert.For,
      .NoDataState = models::NoDataOption(settings.Get("noDataState").MustString("no_data")),
      .ExecutionErrorState = models::ExecutionErrorOption(settings.Get("executionErrorState").MustString("alerting")),
      .State = alert.State,
      .AlertRuleTags = alert.GetTagsFromSettings(),
      .StateChanges = alert.StateChanges};
  TRY(ReadNotifications(settings, rule));
  for (const simplejson::Json& condition : settings.Get("conditions").MustArray()) {
    // Taken before the condition is added, so the first has index 0. As a failure returns at once,
    // the index is also the position in the settings.
    const auto index = static_cast<int64_t>(rule.Conditions.size());
    rule.Conditions.push_back(TRY(ReadCondition(rule, condition, index, conditions)));
  }
  // Catches an absent list as well as an empty one, since the loop adds nothing for either.
  if (rule.Conditions.empty()) {
    return errors::Of(ValidationError{"Alert is missing conditions"});
  }
  return rule;
}

// Takes "5m" apart into "5" and "m" and returns 5 × 60 = 300. The unit is judged before the
// number, so "x" is a wrong unit, whereas "m" can't be parsed.
Result<int64_t> GetTimeDurationStringToSeconds(std::string_view text) {
  const std::string_view digits(text.begin(), std::ranges::find_if_not(text, text::IsAsciiDigit));
  const std::string_view unit = UnitIn(text);
  // The first half covers "10" and also the empty text, where both sizes are 0.
  if (digits.size() == text.size() || unit.empty()) {
    return ErrFrequencyCouldNotBeParsed;
  }
  const int64_t seconds = SecondsOf(unit);
  if (seconds == 0) {
    return ErrWrongUnit;
  }
  if (digits.empty()) {
    return ErrFrequencyCouldNotBeParsed;
  }
  // Nothing but digits gets here, so what can still fail is a number that is too large.
  const int64_t count = TRY(text::ParseInt(digits));
  // Comparing with 0 is enough: a minus sign is no digit, so "-5m" was refused above for having no
  // leading digits.
  if (count == 0) {
    return ErrFrequencyCannotBeZeroOrLess;
  }
  return SpanOf(count, std::chrono::seconds(seconds)) / 1s;
}

// Both the empty text and "0" mean that the rule isn't pending at all.
Result<Duration> GetForValue(std::string_view text) {
  if (text.empty()) {
    return Duration(0);
  }
  // "0" is the one text that needs no unit. The checks inside exist to give a missing or unknown
  // unit its own message before the real parsing.
  if (text != "0") {
    const std::string_view unit = UnitIn(text);
    if (unit.empty()) {
      return errors::Of(ValidationError{text::Format("no specified unit, error: %s", ErrWrongUnit.Text)});
    }
    if (SecondsOf(unit) == 0) {
      return errors::Of(ValidationError{text::Format("could not parse for field, error: %s", ErrWrongUnit.Text)});
    }
  }
  // Has the last word and is stricter than the checks above. "2d" passes them, because d is a
  // known unit, and is refused here.
  return TRY_OR(ParsePlainDuration(text), errors::Of(ValidationError{"Could not parse for field"}));
}

}  // namespace lumeris::alerting
