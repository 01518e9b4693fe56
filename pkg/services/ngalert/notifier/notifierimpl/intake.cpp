/*
 * Takes alerts in from three sides: posted ones, updates to alerts that are still firing, and
 * alerts restored after a restart. All end in `Put`, which normalises each alert, validates it and
 * hands the valid ones to the alert store together. `UpdateAlerts` and `RestoreAlerts` first look
 * up what is known, and for that they need the labels in exactly the form in which `Put` stores
 * them.
 */
#include <unordered_set>

#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/ngalert/notifier/notifierimpl/org_alertmanager.h"

namespace lumeris::ngalert::notifier {
namespace {

using alertmanager::types::Alert;
using alertmanager::types::LabelSet;

/// How long an alert lasts whose sender doesn't say.
constexpr Duration ResolveTimeout = 5min;

// An empty value counts as an absent item: {a="1", b=""} becomes {a="1"}, so both forms give the
// same fingerprint.
LabelSet WithoutEmpty(const LabelSet& items) {
  LabelSet kept = items;
  std::erase_if(kept, [](const auto& item) { return item.second.empty(); });
  return kept;
}

/// The labels under which an alert is stored.
LabelSet StoredLabels(const LabelSet& posted) {
  LabelSet labels = WithoutEmpty(posted);
  if (const auto internal = labels.find(models::NamespaceUIDLabel); internal != labels.end()) {
    labels.erase(internal);
  }
  return labels;
}

Alert ToStored(const alertmanager::models::PostableAlert& posted, const Time& now) {
  Alert alert;
  alert.Labels = StoredLabels(posted.Alert.Labels.value_or(LabelSet()));
  alert.Annotations = WithoutEmpty(posted.Annotations);
  alert.StartsAt = posted.StartsAt;
  alert.EndsAt = posted.EndsAt;
  alert.GeneratorURL = posted.Alert.GeneratorURL;
  alert.UpdatedAt = now;
  // The start is settled before the end is filled in. An alert with only an end of 10:00 starts at
  // 10:00 too; in the other order, one without times would start five minutes from now.
  if (alert.StartsAt.IsZero()) {
    alert.StartsAt = alert.EndsAt.IsZero() ? now : alert.EndsAt;
  }
  // With neither time given at 12:00, the alert runs from 12:00 to 12:05. A given start of 12:10
  // also gets the end 12:05, and validation then refuses it.
  if (alert.EndsAt.IsZero()) {
    alert.Timeout = true;
    alert.EndsAt = now + ResolveTimeout;
  }
  return alert;
}

/// Any name will do, for the labels of rules are the users' own.
Result<> ValidateLabelSet(const LabelSet& items) {
  for (const auto& [name, value] : items) {
    if (name.empty() || !text::IsValidUtf8(name)) {
      return errors::Format("invalid name %q", name);
    }
    if (!text::IsValidUtf8(value)) {
      return errors::Format("invalid value %q", value);
    }
  }
  return {};
}

// Equal start and end pass. The labels are checked as stored, so an alert whose labels were all
// empty is refused for having none.
Result<> ValidateAlert(const Alert& alert) {
  if (alert.EndsAt < alert.StartsAt) {
    return errors::New("start time must be before end time");
  }
  TRY_OR(ValidateLabelSet(alert.Labels), errors::Format("invalid label set: %w", error));
  if (alert.Labels.empty()) {
    return errors::New("at least one label pair required");
  }
  TRY_OR(ValidateLabelSet(alert.Annotations), errors::Format("invalid annotations: %w", error));
  return {};
}

}  // namespace

Result<> OrgAlertmanager::UpdateAlerts(const definitions::PostableAlerts& posted) {
  const Time now = services.Clock.Now();
  definitions::PostableAlerts known;
  for (const alertmanager::models::PostableAlert& one : posted.PostableAlerts) {
    const auto stored = alerts.Get(StoredLabels(one.Alert.Labels.value_or(LabelSet())).Fingerprint());
    // Unknown and resolved alerts are dropped without an error.
    if (stored != nullptr && !stored->ResolvedAt(now)) {
      known.PostableAlerts.push_back(one);
    }
  }
  return known.PostableAlerts.empty() ? Result<>() : Put(known, true);
}

Result<> OrgAlertmanager::RestoreAlerts(const FormerAlerts& alerts) {
  // Read once, before the callback runs for the separate alerts.
  const std::unordered_set<uint64_t> firing = notificationLog.Store->Firing();
  std::string buffer;
  return Put(alerts([&](const LabelSet& labels) {
               // The hash is taken over the stored labels, because the posted ones may hold items
               // that storing removes.
               return !firing.empty() && firing.contains(alertmanager::notify::HashAlert(StoredLabels(labels), buffer));
             }),
             true);
}

Result<> OrgAlertmanager::Put(const definitions::PostableAlerts& posted, bool unconfirmed) {
  const Time now = services.Clock.Now();
  alertmanager::types::AlertSlice valid;
  std::vector<Error> refusals;
  for (const alertmanager::models::PostableAlert& one : posted.PostableAlerts) {
    Alert alert = ToStored(one, now);
    alert.Unconfirmed = unconfirmed;
    (alert.EndsAt > now ? alertMetrics.Firing : alertMetrics.Resolved).Inc();
    if (const Result<> outcome = ValidateAlert(alert); outcome) {
      valid.push_back(std::make_shared<const Alert>(std::move(alert)));
    } else {
      alertMetrics.Invalid.Inc();
      refusals.push_back(outcome.Err());
    }
  }
  // One bad alert doesn't hold back the others: of three with one invalid, two are stored and the
  // error names the third. An error therefore doesn't mean that nothing was stored.
  alerts.Put(valid);
  if (!refusals.empty()) {
    return errors::New(text::Join(refusals, ";", [](const Error& refusal) { return refusal.Text(); }));
  }
  return {};
}

}  // namespace lumeris::ngalert::notifier
