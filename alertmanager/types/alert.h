#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "alertmanager/types/label_set.h"
#include "base/time/time.h"

namespace lumeris::alertmanager::types {

/// An alert as contact points and templates receive it.
struct PlainAlert {
  LabelSet Labels;
  LabelSet Annotations;
  Time StartsAt;
  Time EndsAt;  ///< The zero time while it is unknown.
  std::string GeneratorURL;

  std::string_view Name() const { return Labels.Get("alertname"); }
  types::Fingerprint Fingerprint() const { return Labels.Fingerprint(); }

  /// Whether it is resolved by `now`; an alert that ends right now is.
  bool ResolvedAt(const Time& now) const { return !EndsAt.IsZero() && EndsAt <= now; }

  /// "resolved" or "firing".
  std::string_view Status(const Time& now) const { return ResolvedAt(now) ? "resolved" : "firing"; }

  /// The form for logs: "test[1f56cb8][active]", or with "[resolved]".
  std::string Describe(const Time& now) const;
};

/// One report of an alert. Reports are shared and never change: whoever needs another one makes a new record.
struct Alert : PlainAlert {
  Time UpdatedAt;        ///< When this report was received.
  bool Timeout = false;  ///< The sender gave no end, so the receiver set one.
  /// Whoever was notified that the alert fires is notified of its end, and nobody of anything else. The report is from
  /// before a restart, so the alert may have changed, or another alert manager notifies of the alert now.
  bool Unconfirmed = false;
  /// The first confirmed report since a restart, or after unconfirmed ones, of an alert that was there before. So its
  /// news may be old.
  bool FirstSinceRestart = false;

  /// One report made of two with equal labels. What the younger one says holds, but the alert has lasted since the
  /// earlier start, and an end that somebody gave is not shortened by one that was only assumed.
  Alert Merge(const Alert& other, const Time& now) const;
};

using AlertPtr = std::shared_ptr<const Alert>;
using AlertSlice = std::vector<AlertPtr>;

/// The order of alert lists: by "job", then by "instance", where alerts that have the label come first, then by all
/// labels.
bool ComesBefore(const Alert& left, const Alert& right);

/// Copies without what only the alert manager needs. Alerts that are not resolved by `now` have no end.
std::vector<PlainAlert> Alerts(const AlertSlice& alerts, const Time& now);

}  // namespace lumeris::alertmanager::types
