#pragma once

#include <optional>
#include <string>
#include <vector>

#include "alertmanager/types/label_set.h"
#include "base/records/records.h"
#include "base/time/time.h"

/// The JSON objects of the HTTP interface. Whatever may be absent is optional, and written as null; an absent list is
/// not an empty one.
namespace lumeris::alertmanager::models {

using types::LabelSet;

/// Written with milliseconds. It is read from any of the forms that clients have used, where "" is the Unix epoch.
struct DateTime : Time {
  constexpr DateTime(const Time& time = {}) : Time(time) {}

  Result<> ReadJSON(json::Reader& reader);
  Result<> WriteJSON(json::Writer& writer) const;
};
RECORD(DateTime);

/// What posted and listed alerts share.
struct Alert {
  std::string GeneratorURL;
  std::optional<LabelSet> Labels;
};
RECORD(Alert);

struct PostableAlert {
  LabelSet Annotations;
  DateTime EndsAt;  ///< The zero time while it is unknown.
  DateTime StartsAt;
  models::Alert Alert;
};
RECORD(PostableAlert);

using PostableAlerts = std::vector<PostableAlert>;

struct AlertStatus {
  std::optional<std::vector<std::string>> InhibitedBy;  ///< The fingerprints of alerts.
  std::optional<std::vector<std::string>> SilencedBy;   ///< The ids of silences.
  std::optional<std::string> State;                     ///< "unprocessed", "active" or "suppressed".
};
RECORD(AlertStatus);

/// One way in which a receiver is notified, and how the last attempt went.
struct Integration {
  DateTime LastNotifyAttempt;             ///< The zero time if there was none.
  std::string LastNotifyAttemptDuration;  ///< Such as "15ms".
  std::string LastNotifyAttemptError;     ///< Empty if it succeeded.
  std::optional<std::string> Name;
  std::optional<bool> SendResolved;
};
RECORD(Integration);

struct Receiver {
  std::optional<bool> Active;
  std::optional<std::vector<Integration>> Integrations;
  std::optional<std::string> Name;
};
RECORD(Receiver);

struct GettableAlert {
  std::optional<LabelSet> Annotations;
  std::optional<DateTime> EndsAt;
  std::optional<std::string> Fingerprint;
  std::optional<std::vector<Receiver>> Receivers;
  std::optional<DateTime> StartsAt;
  std::optional<AlertStatus> Status;
  std::optional<DateTime> UpdatedAt;
  models::Alert Alert;
};
RECORD(GettableAlert);

using GettableAlerts = std::vector<GettableAlert>;

struct AlertGroup {
  std::optional<GettableAlerts> Alerts;
  std::optional<LabelSet> Labels;
  std::optional<models::Receiver> Receiver;
};
RECORD(AlertGroup);

using AlertGroups = std::vector<AlertGroup>;

struct Matcher {
  std::optional<bool> IsEqual;  ///< False negates the matcher; absent counts as true.
  std::optional<bool> IsRegex;
  std::optional<std::string> Name;
  std::optional<std::string> Value;
};
RECORD(Matcher);

/// What posted and listed silences share.
struct Silence {
  std::optional<std::string> Comment;
  std::optional<std::string> CreatedBy;
  std::optional<DateTime> EndsAt;
  std::optional<std::vector<Matcher>> Matchers;
  std::optional<DateTime> StartsAt;
};
RECORD(Silence);

struct PostableSilence {
  std::string ID;  ///< Of the silence to replace; empty for a new one.
  models::Silence Silence;

  /// Whether all that a silence needs is there. The error lists everything that is wrong, a line for each.
  Result<> Validate() const;
};
RECORD(PostableSilence);

struct SilenceStatus {
  std::optional<std::string> State;  ///< "expired", "active" or "pending".
};
RECORD(SilenceStatus);

struct GettableSilence {
  std::optional<std::string> ID;
  std::optional<SilenceStatus> Status;
  std::optional<DateTime> UpdatedAt;
  models::Silence Silence;
};
RECORD(GettableSilence);

using GettableSilences = std::vector<GettableSilence>;

struct PeerStatus {
  std::optional<std::string> Address;
  std::optional<std::string> Name;
};
RECORD(PeerStatus);

struct ClusterStatus {
  std::string Name;
  std::optional<std::vector<PeerStatus>> Peers;
  std::optional<std::string> Status;  ///< "ready", "settling" or "disabled".
};
RECORD(ClusterStatus);

struct AlertmanagerConfig {
  std::optional<std::string> Original;  ///< The document's text.
};
RECORD(AlertmanagerConfig);

struct VersionInfo {
  std::optional<std::string> Branch;
  std::optional<std::string> BuildDate;
  std::optional<std::string> BuildUser;
  std::optional<std::string> ToolchainVersion;
  std::optional<std::string> Revision;
  std::optional<std::string> Version;
};
RECORD(VersionInfo);

struct AlertmanagerStatus {
  std::optional<ClusterStatus> Cluster;
  std::optional<AlertmanagerConfig> Config;
  std::optional<DateTime> Uptime;
  std::optional<models::VersionInfo> VersionInfo;
};
RECORD(AlertmanagerStatus);

}  // namespace lumeris::alertmanager::models
