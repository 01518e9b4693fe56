#pragma once

#include <functional>
#include <mutex>
#include <unordered_map>

#include "alertmanager/types/alert.h"

namespace lumeris::alertmanager::store {

using ByFingerprint = std::unordered_map<types::Fingerprint, types::AlertPtr>;

/// The latest report of each alert. Safe to use from any thread.
class Alerts {
 public:
  /// `fingerprint` is that of the alert. Whoever has computed it hands it on, since that takes its time.
  void Set(types::Fingerprint fingerprint, types::AlertPtr alert);

  /// Null when there is none.
  types::AlertPtr Get(types::Fingerprint fingerprint) const;

  /// Deletes an alert unless a later report has taken the place of this one.
  void Delete(types::Fingerprint fingerprint, const types::AlertPtr& alert);

  /// In no particular order.
  types::AlertSlice List() const;
  bool Empty() const;

  /// Removes the alerts that are resolved by `now`, and calls `removed` for each under the store's lock.
  void Collect(const Time& now, const std::function<void(const types::Alert&)>& removed);

 private:
  mutable std::mutex mutex;
  ByFingerprint alerts;
};

}  // namespace lumeris::alertmanager::store
