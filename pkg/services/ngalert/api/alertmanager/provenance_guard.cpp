/*
 * Compares the stored alerting configuration with a posted one and refuses the post when something
 * marked as provisioned differs or is gone. Four checks run in turn, for the routing tree,
 * templates, contact points and mute times. Each starts from the stored side, so an entry found
 * only in the post is not held against it. The first refusal ends the run and reaches the caller
 * as a ProvisionedError. The last two checks also edit the posted configuration, so one that is
 * refused may already be partly edited.
 */
#include "pkg/services/ngalert/api/alertmanager/provenance_guard.h"

#include <algorithm>

#include "base/json/json.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"

namespace lumeris::ngalert::api {
namespace {

using alertmanager::config::MuteTimeInterval;
using alertmanager::timeinterval::TimeInterval;
using definitions::GettableApiReceiver;
using definitions::GettableUserConfig;
using definitions::GettableZephrinReceiver;
using definitions::PostableApiReceiver;
using definitions::PostableUserConfig;
using definitions::PostableZephrinReceiver;
using models::ProvenanceNone;

/// Whether the two are written alike, so that an absent list is as good as an empty one.
template <class T>
Result<bool> AreEqual(const T& left, const T& right) {
  return TRY(json::Marshal(left)) == TRY(json::Marshal(right));
}

// The stored tree alone decides whether there is anything to guard. With no tree, or with one
// whose provenance is ProvenanceNone, the right side of `&&` never runs and nothing is marshalled.
Result<> CheckRoutes(const GettableUserConfig& current, const PostableUserConfig& posted) {
  const std::optional<definitions::Route>& tree = current.AlertmanagerConfig.Route;
  const bool isProvisioned = tree && tree->Provenance != ProvenanceNone;
  return isProvisioned && !TRY(AreEqual(tree, posted.AlertmanagerConfig.Route))
             ? errors::New("policies were provisioned and cannot be changed through the UI")
             : Result<>();
}

Result<> CheckTemplates(const GettableUserConfig& current, const PostableUserConfig& posted) {
  for (const auto& [name, text] : current.TemplateFiles) {
    // A template name without an entry in the provenance map counts as not provisioned, just like
    // one with ProvenanceNone.
    const auto provenance = current.TemplateFileProvenances.find(name);
    if (provenance == current.TemplateFileProvenances.end() || provenance->second == ProvenanceNone) {
      continue;
    }
    const auto other = posted.TemplateFiles.find(name);
    if (other == posted.TemplateFiles.end()) {
      return errors::Format("cannot delete provisioned template '%s'", name);
    }
    // The texts must match exactly, so even an added trailing space is refused.
    if (other->second != text) {
      return errors::Format("cannot save provisioned template '%s'", name);
    }
  }
  return {};
}

/// Whether the posted settings have all of the current ones.
Result<bool> KeepsSettings(const simplejson::Json& current, const simplejson::Json& posted) {
  // Zero settings on either side are read as an object without members, so a contact point stored
  // without settings has nothing to keep.
  const json::Value stored = current.IsZero() ? json::Value::Object({}) : TRY(current.Map());
  const json::Value others = posted.IsZero() ? json::Value::Object({}) : TRY(posted.Map());
  // Only stored members are looked up. With {"url": "a"} stored, a post of {"url": "a", "title":
  // "b"} passes, while {"url": "b"} and {} do not.
  return std::ranges::all_of(stored.Members(), [&](const json::Member& member) {
    const json::Value* other = others.Find(member.Key());
    return other != nullptr && *other == member.GetValue();
  });
}

Result<> CheckContactPoint(const GettableZephrinReceiver& current, PostableZephrinReceiver& posted) {
  // Empty secrets must go before the next step, which takes a key still present for an attempt to
  // replace the stored secret. If "token" is a stored field, a posted "token" of "" is erased and
  // passes, while "x" is refused.
  std::erase_if(posted.SecureSettings, [](const auto& secret) { return secret.second.empty(); });
  const bool keepsSecrets = std::ranges::none_of(
      current.SecureFields, [&](const auto& field) { return posted.SecureSettings.contains(field.first); });
  // The settings come last in the chain, so they are read only once the cheaper comparisons have
  // held.
  const bool isSame = posted.DisableResolveMessage == current.DisableResolveMessage && posted.Name == current.Name &&
                      posted.Type == current.Type && keepsSecrets &&
                      TRY(KeepsSettings(current.Settings, posted.Settings));
  return isSame ? Result<>() : errors::Format("cannot save provisioned contact point '%s'", current.Name);
}

Result<> CheckContactPoints(const GettableUserConfig& current, PostableUserConfig& posted) {
  std::map<std::string_view, PostableZephrinReceiver*> postedByUID;
  for (PostableApiReceiver& receiver : posted.AlertmanagerConfig.Receivers) {
    for (PostableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
      // The pointers lead into `posted`, so its receiver lists must not be resized while this map
      // is in use. Looking up by UID means a renamed contact point is still found, and is refused
      // as a change instead of being reported as deleted.
      postedByUID[contactPoint.UID] = &contactPoint;
    }
  }
  for (const GettableApiReceiver& receiver : current.AlertmanagerConfig.Receivers) {
    for (const GettableZephrinReceiver& contactPoint : receiver.ZephrinManagedReceivers) {
      if (contactPoint.Provenance == ProvenanceNone) {
        continue;
      }
      const auto other = postedByUID.find(contactPoint.UID);
      if (other == postedByUID.end()) {
        return errors::Format("cannot delete provisioned contact point '%s'", contactPoint.Name);
      }
      TRY(CheckContactPoint(contactPoint, *other->second));
    }
  }
  return {};
}

/// An empty list passes for one that is absent, though an interval with it would contain nothing.
std::vector<TimeInterval> WithoutEmptyLists(std::vector<TimeInterval> intervals) {
  // The condition covers both `lists` and `lists->empty()`, so a list is reset only if it is
  // present and empty. Weekdays given as an empty list become absent, while Months with one entry
  // stay as they are.
  const auto drop = [](auto&... lists) { ((lists && lists->empty() ? lists.reset() : void()), ...); };
  for (TimeInterval& interval : intervals) {
    drop(interval.Times, interval.Weekdays, interval.DaysOfMonth, interval.Months, interval.Years);
  }
  return intervals;
}

Result<> CheckMuteTimes(const GettableUserConfig& current, PostableUserConfig& posted) {
  const std::map<std::string, models::Provenance>& provenances = current.AlertmanagerConfig.MuteTimeProvenances;
  std::vector<MuteTimeInterval>& others = posted.AlertmanagerConfig.MuteTimeIntervals;
  for (const MuteTimeInterval& interval : current.AlertmanagerConfig.MuteTimeIntervals) {
    const auto provenance = provenances.find(interval.Name);
    if (provenance == provenances.end() || provenance->second == ProvenanceNone) {
      continue;
    }
    const auto other = std::ranges::find(others, interval.Name, &MuteTimeInterval::Name);
    if (other == others.end()) {
      return errors::Format("cannot delete provisioned mute time '%s'", interval.Name);
    }
    // Both sides are compared through normalized copies, so neither configuration is altered by
    // the comparison itself.
    if (!TRY(AreEqual(WithoutEmptyLists(interval.TimeIntervals), WithoutEmptyLists(other->TimeIntervals)))) {
      return errors::Format("cannot save provisioned mute time '%s'", interval.Name);
    }
    // The two may still differ in empty against absent lists, and an interval with an empty one
    // would match no time at all. Putting the stored form back keeps such a list out of what the
    // caller goes on with.
    other->TimeIntervals = interval.TimeIntervals;
  }
  return {};
}

Result<> CheckAll(const GettableUserConfig& current, PostableUserConfig& posted) {
  TRY(CheckRoutes(current, posted));
  TRY(CheckTemplates(current, posted));
  TRY(CheckContactPoints(current, posted));
  return CheckMuteTimes(current, posted);
}

}  // namespace

Result<> ProvenanceGuard(const GettableUserConfig& current, PostableUserConfig& posted) {
  // A failure to marshal or to read settings leaves the checks the same way a refusal does, so it
  // is wrapped too. Only the text of the error is carried over.
  TRY_OR(CheckAll(current, posted), errors::Of(ProvisionedError{std::string(error.Text())}));
  return {};
}

}  // namespace lumeris::ngalert::api
