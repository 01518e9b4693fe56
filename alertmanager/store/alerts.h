#pragma once

#include <functional>
#include <mutex>
#include <unordered_map>

#include "alertmanager/types/alert.h"

namespace lumeris::alertmanager::store {

/// The latest report of each alert. Safe to use from any thread.
class Alerts {
 public:
  void Set(types::AlertPtr alert);

  /// Null when there is none.
  types::AlertPtr Get(types::Fingerprint fingerprint) const;

  /// Deletes an alert unless a later report has taken the place of this one.
  void Delete(const types::AlertPtr& alert);

  /// In no particular order.
  types::AlertSlice List() const;
  bool Empty() const;

  /// Removes the alerts that have ended by `now`, and calls `removed` for each under the store's lock.
  void Collect(const Time& now, const std::function<void(const types::Alert&)>& removed);

 private:
  mutable std::mutex mutex;
  std::unordered_map<types::Fingerprint, types::AlertPtr> alerts;
};

}  // namespace lumeris::alertmanager::store
