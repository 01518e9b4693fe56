/*
 * Answers queries about the alerts, groups, silences, receivers and status of an organisation's
 * alert manager, and creates and ends silences. A query that needs the configuration takes the
 * current pipeline once and holds it, so the whole answer rests on one configuration even if
 * another replaces it meanwhile. Alert queries have two steps: Choose matches the patterns against
 * receivers and unresolved alerts within a time limit, then FilterOf has the silencer and the
 * inhibitor update the shared marker and reads the status from it. Without a configuration
 * GetAlerts fails, while groups and receivers come back empty.
 */
#include <algorithm>
#include <set>
#include <unordered_set>

#include "alertmanager/api/v2/conversions.h"
#include "alertmanager/labels/matcher.h"
#include "base/regex/allowance.h"
#include "base/regex/matching_time.h"
#include "pkg/services/ngalert/definitions/alertmanager_answers.h"
#include "pkg/services/ngalert/notifier/notifierimpl/org_alertmanager.h"
#include "pkg/services/ngalert/notifier/notifierimpl/pipeline.h"

namespace lumeris::ngalert::notifier {
namespace {

using namespace alertmanager::models;
using alertmanager::labels::Matcher;
using alertmanager::labels::Matchers;
using alertmanager::labels::MatchType;
using alertmanager::types::Alert;
using alertmanager::types::AlertPtr;
using alertmanager::types::AlertSlice;
using alertmanager::types::Fingerprint;
using alertmanager::types::LabelSet;

constexpr errors::Named ErrSilencesQueryInternal{"unable to retrieve silence(s) due to an internal error"};
constexpr errors::Named ErrSilenceExpireInternal{"unable to delete silence due to an internal error"};

// The first text that can't be parsed fails the whole filter. An empty filter gives no matchers,
// and PassesAll lets everything through then.
Result<Matchers> ParseFilter(const Context& ctx, const std::vector<std::string>& filter) {
  const regex::Allowance patterns(ctx);
  Matchers matchers;
  for (const std::string& text : filter) {
    matchers.push_back(TRY(alertmanager::labels::ParseMatcher(text)));
  }
  return matchers;
}

/// An empty value asks whether the alert has the label at all.
bool Passes(const Matcher& matcher, const LabelSet& labels) {
  if (matcher.Value().empty()) {
    const bool wantsLabel = matcher.Type() == MatchType::NotEqual || matcher.Type() == MatchType::RegexNoMatch;
    // For `team=` wantsLabel is false, so an alert passes if it has no team. For `team!=` it is
    // true, so any team will do.
    return labels.contains(matcher.Name()) == wantsLabel;
  }
  return matcher.Matches(labels.Get(matcher.Name()));
}

Result<bool> PassesAll(const Matchers& matchers, const LabelSet& labels, regex::MatchingTime& time) {
  for (const Matcher& matcher : matchers) {
    // The steps are charged before the matcher runs, so an expensive pattern is refused instead of
    // being tried first. Matchers after the first that fails are neither run nor charged.
    TRY(time.Take(matcher.StepsFor(labels.Get(matcher.Name()))));
    if (!Passes(matcher, labels)) {
      return false;
    }
  }
  return true;
}

bool IsResolved(const Alert& alert, const Time& now) {
  // An alert without an end is unresolved, and so is one that ends at exactly `now`.
  return !alert.EndsAt.IsZero() && alert.EndsAt < now;
}

/// The receivers and the unresolved alerts that match the patterns of a query.
struct Chosen {
  std::set<std::string, std::less<>> Receivers;
  AlertSlice Alerts;
};

/// It does nothing but match, for all that it does counts as the time of the patterns.
Result<Chosen> Choose(const Context& ctx, const AlertsQuery& query, const Pipeline::Receivers& receivers,
                      AlertSlice alerts, const Time& now) {
  Matchers forAlerts;
  Matchers forReceivers;
  {
    const regex::Allowance patterns(ctx);
    forAlerts = TRY(ParseFilter(ctx, query.Filter));
    if (!query.Receiver.empty()) {
      // The receiver's name is matched as the value of a made-up label `name`, so receivers and
      // alerts go through the same code. Such a pattern has to match the whole value: `op` doesn't
      // find `ops`.
      forReceivers.push_back(TRY(alertmanager::labels::NewMatcher(MatchType::RegexMatch, "name", query.Receiver)));
    }
  }
  // Receivers and alerts draw on this one budget, so a costly receiver pattern leaves less time
  // for the filter.
  regex::MatchingTime time(ctx, query.MatchingTime);
  Chosen chosen;
  for (const auto& [name, receiver] : receivers) {
    if (TRY(PassesAll(forReceivers, {{"name", name}}, time))) {
      chosen.Receivers.insert(name);
    }
  }
  for (AlertPtr& alert : alerts) {
    // Resolved alerts are sorted out first and cost no matching time. The slice was passed by
    // value, so its pointers can be moved out.
    if (!IsResolved(*alert, now) && TRY(PassesAll(forAlerts, alert->Labels, time))) {
      chosen.Alerts.push_back(std::move(alert));
    }
  }
  return chosen;
}

/// Decides which alerts are listed. It asks the muters first, so that the marker says what holds now.
alertmanager::dispatch::Dispatcher::AlertFilter FilterOf(const AlertsQuery& query, Pipeline& pipeline,
                                                         const alertmanager::types::Marker& marker) {
  // The filter holds references to the query, the pipeline and the marker, so it may not outlive
  // them. A flag that is false excludes its kind: an alert that is both silenced and inhibited is
  // listed only if both flags are true.
  return [&](const Alert& alert, const Time& now) {
    if (IsResolved(alert, now)) {
      return false;
    }
    pipeline.Silencer.Mutes(alert.Labels);
    pipeline.Inhibitor.Mutes(alert.Labels);
    const alertmanager::types::AlertStatus status = marker.Status(alert.Fingerprint());
    return (query.Active || status.State != alertmanager::types::AlertState::Active) &&
           (query.Silenced || status.SilencedBy.empty()) && (query.Inhibited || status.InhibitedBy.empty());
  };
}

Result<GettableSilence> Shown(const alertmanager::silencepb::Silence& silence, const Time& now) {
  return TRY_OR(
      alertmanager::v2::GettableSilenceFromProto(silence, now),
      errors::Format("%w: failed to convert internal silence to API silence: %w", ErrSilencesQueryInternal, error));
}

}  // namespace

Result<GettableAlerts> OrgAlertmanager::GetAlerts(const Context& ctx, const AlertsQuery& query) {
  const std::shared_ptr<Pipeline> pipeline = Current();
  if (pipeline == nullptr) {
    return ErrAlertsQueryUnavailable;
  }
  const Time now = services.Clock.Now();
  const Chosen chosen = TRY_OR(Choose(ctx, query, pipeline->ReceiversByName, alerts.GetPending(), now),
                               errors::Format("%w: %w", error, ErrAlertsQueryBadRequest));
  const auto isListed = FilterOf(query, *pipeline, marker);
  GettableAlerts listed;
  for (const AlertPtr& alert : chosen.Alerts) {
    TRY(ctx.Check());
    std::vector<std::string> receivers;
    for (const alertmanager::dispatch::Route* route : pipeline->Routes.Match(alert->Labels)) {
      receivers.push_back(route->Options().Receiver);
    }
    // One chosen receiver is enough for the alert to be listed, but the answer then names all
    // receivers that its routes lead to. The muters are asked only for alerts that get this far.
    if (std::ranges::any_of(receivers, [&](const std::string& name) { return chosen.Receivers.contains(name); }) &&
        isListed(*alert, now)) {
      listed.push_back(alertmanager::v2::AlertToOpenAPIAlert(*alert, marker.Status(alert->Fingerprint()), receivers));
    }
  }
  std::ranges::sort(listed, {}, &GettableAlert::Fingerprint);
  return listed;
}

Result<AlertGroups> OrgAlertmanager::GetAlertGroups(const Context& ctx, const AlertsQuery& query) {
  AlertGroups listed;
  const std::shared_ptr<Pipeline> pipeline = Current();
  // Unlike GetAlerts, this gives an empty answer and no error when there is no configuration.
  if (pipeline == nullptr) {
    return listed;
  }
  const bool wantsAll = query.Filter.empty();
  // Without a filter the alerts needn't be fetched or matched, and only the receivers are chosen.
  // With one, `wanted` holds the fingerprints that passed, so an alert that first arrives after
  // this point is left out of the groups.
  const Chosen chosen = TRY_OR(Choose(ctx, query, pipeline->ReceiversByName,
                                      wantsAll ? AlertSlice() : alerts.GetPending(), services.Clock.Now()),
                               errors::Format("%w: %w", error, ErrAlertGroupsQueryBadRequest));
  std::unordered_set<Fingerprint> wanted(chosen.Alerts.size());
  for (const AlertPtr& alert : chosen.Alerts) {
    wanted.insert(alert->Fingerprint());
  }
  const auto isListed = FilterOf(query, *pipeline, marker);
  const alertmanager::dispatch::AlertGroups found = pipeline->Dispatcher.Groups(
      [&](const alertmanager::dispatch::Route& route) { return chosen.Receivers.contains(route.Options().Receiver); },
      [&](const Alert& alert, const Time& now) {
        // The filter can't return an error, so after a cancellation it turns every further alert
        // away. The check right after the call makes that an error; otherwise an incomplete list
        // would pass for the answer.
        return !ctx.IsDone() && (wantsAll || wanted.contains(alert.Fingerprint())) && isListed(alert, now);
      });
  TRY(ctx.Check());
  for (const alertmanager::dispatch::AlertGroup& group : found.Groups) {
    AlertGroup& shown = listed.emplace_back();
    shown.Labels = group.Labels;
    shown.Receiver.emplace().Name = group.Receiver;
    shown.Alerts.emplace();
    for (const AlertPtr& alert : group.Alerts) {
      TRY(ctx.Check());
      const Fingerprint fingerprint = alert->Fingerprint();
      shown.Alerts->push_back(
          alertmanager::v2::AlertToOpenAPIAlert(*alert, marker.Status(fingerprint), found.Receivers.at(fingerprint)));
    }
  }
  return listed;
}

Result<GettableSilences> OrgAlertmanager::ListSilences(const Context& ctx, const std::vector<std::string>& filter) {
  const Matchers matchers =
      TRY_OR(ParseFilter(ctx, filter), errors::Format("%w: %w", ErrSilencesListBadRequest, error));
  const Time now = services.Clock.Now();
  GettableSilences listed;
  for (const alertmanager::silence::Silences::SilencePtr& silence : silences.Store->Query({}).Silences) {
    TRY(ctx.Check());
    if (alertmanager::v2::CheckSilenceMatchesFilterLabels(*silence, matchers)) {
      listed.push_back(TRY(Shown(*silence, now)));
    }
  }
  alertmanager::v2::SortSilences(listed);
  return listed;
}

Result<GettableSilence> OrgAlertmanager::GetSilence(std::string_view id) {
  return Shown(*TRY(silences.Store->QueryOne({.IDs = {{std::string(id)}}})), services.Clock.Now());
}

Result<std::string> OrgAlertmanager::CreateSilence(const Context& ctx, const PostableSilence& posted) {
  alertmanager::silencepb::Silence silence = alertmanager::v2::PostableSilenceToProto(posted);
  // Equal times are refused too, as such a silence would cover no time.
  if (silence.StartsAt >= silence.EndsAt) {
    return errors::Format("start time must be before end time: %w", ErrSilenceCreateBadRequest);
  }
  if (silence.EndsAt < services.Clock.Now()) {
    return errors::Format("end time can't be in the past: %w", ErrSilenceCreateBadRequest);
  }
  const regex::Allowance patterns(ctx);
  // ErrNotFound is passed on as it is, so that a caller can tell an unknown silence from a bad
  // request. Other failures, such as a pattern that can't be parsed, count as bad requests.
  return TRY_OR(silences.Store->Set(std::move(silence)),
                error.Is(alertmanager::silence::ErrNotFound)
                    ? error
                    : errors::Format("unable to save silence: %w: %w", error, ErrSilenceCreateBadRequest));
}

Result<> OrgAlertmanager::DeleteSilence(std::string_view id) {
  // The silence is ended, not erased, so GetSilence still finds it afterwards.
  TRY_OR(silences.Store->Expire(id), error.Is(alertmanager::silence::ErrNotFound)
                                         ? error
                                         : errors::Format("%w: %w", error, ErrSilenceExpireInternal));
  return {};
}

definitions::GettableStatus OrgAlertmanager::GetStatus() {
  definitions::GettableStatus status;
  if (const std::shared_ptr<Pipeline> pipeline = Current()) {
    status.Config = pipeline->Config.AlertmanagerConfig;
  }
  // The configuration was copied, so clearing the secrets here keeps them out of the answer and
  // leaves those of the running pipeline untouched.
  for (definitions::PostableApiReceiver& receiver : status.Config.Receivers) {
    for (definitions::PostableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
      contactPoint.SecureSettings.clear();
    }
  }
  // These values are fixed and don't depend on the peer that the pipeline uses. The list of peers
  // is present but empty.
  status.Cluster = ClusterStatus{.Name = "", .Peers = std::vector<PeerStatus>(), .Status = "disabled"};
  const std::string unknown = "N/A";
  status.VersionInfo = VersionInfo{unknown, unknown, unknown, unknown, unknown, unknown};
  return status;
}

std::vector<Receiver> OrgAlertmanager::GetReceivers() {
  std::vector<Receiver> listed;
  const std::shared_ptr<Pipeline> pipeline = Current();
  if (pipeline == nullptr) {
    return listed;
  }
  for (const auto& [name, receiver] : pipeline->ReceiversByName) {
    Receiver& shown = listed.emplace_back();
    shown.Name = name;
    shown.Active = receiver.Active;
    shown.Integrations.emplace();
    for (const std::unique_ptr<alertmanager::notify::Integration>& integration : receiver.Integrations) {
      // The report is fetched once, so that start, duration and error in the answer come from the
      // same report. An empty error text means that it holds no failure.
      const alertmanager::notify::Attempt last = integration->GetReport();
      shown.Integrations->push_back({.LastNotifyAttempt = last.Start,
                                     .LastNotifyAttemptDuration = FormatDuration(last.Took),
                                     .LastNotifyAttemptError = last.Failure ? std::string(last.Failure->Text()) : "",
                                     .Name = integration->Name,
                                     .SendResolved = integration->Notifier->SendResolved()});
    }
  }
  return listed;
}

}  // namespace lumeris::ngalert::notifier
