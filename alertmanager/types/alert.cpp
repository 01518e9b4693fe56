/*
 * Describes, merges, orders and copies alerts. Whether one is resolved is judged at the `now` that
 * the caller passes in.
 */
#include "alertmanager/types/alert.h"

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::alertmanager::types {

std::string PlainAlert::Describe(const Time& now) const {
  return text::Concat(Name(), "[", types::String(Fingerprint()).substr(0, 7), "]",
                      ResolvedAt(now) ? "[resolved]" : "[active]");
}

Alert Alert::Merge(const Alert& other, const Time& now) const {
  // On equal times `other` counts as the younger, and the younger gives all fields but the start
  // and perhaps the end.
  const bool otherIsYounger = UpdatedAt <= other.UpdatedAt;
  const Alert& older = otherIsYounger ? *this : other;
  Alert merged = otherIsYounger ? other : *this;
  merged.StartsAt = std::min(StartsAt, other.StartsAt);
  // A resolved result takes a later end only from an older alert that is resolved too. Otherwise
  // the older end counts unless `Timeout` is set on it.
  const bool olderEndCounts = merged.ResolvedAt(now) ? older.ResolvedAt(now) : !older.Timeout;
  if (olderEndCounts && older.EndsAt > merged.EndsAt) {
    merged.EndsAt = older.EndsAt;
  }
  return merged;
}

bool ComesBefore(const Alert& left, const Alert& right) {
  for (const std::string_view name : {"job", "instance"}) {
    const auto leftLabel = left.Labels.find(name);
    const auto rightLabel = right.Labels.find(name);
    const bool leftHas = leftLabel != left.Labels.end();
    const bool rightHas = rightLabel != right.Labels.end();
    // An alert that has the label comes before one that lacks it.
    if (leftHas != rightHas) {
      return leftHas;
    }
    if (leftHas && leftLabel->second != rightLabel->second) {
      return leftLabel->second < rightLabel->second;
    }
  }
  return left.Labels.ComesBefore(right.Labels);
}

std::vector<PlainAlert> Alerts(const AlertSlice& alerts, const Time& now) {
  std::vector<PlainAlert> plain;
  plain.reserve(alerts.size());
  for (const AlertPtr& alert : alerts) {
    if (!plain.emplace_back(*alert).ResolvedAt(now)) {
      // Cleared only in the copy; the shared alert keeps its end.
      plain.back().EndsAt = {};
    }
  }
  return plain;
}

}  // namespace lumeris::alertmanager::types
