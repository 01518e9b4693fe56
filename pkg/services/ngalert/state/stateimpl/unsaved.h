#pragma once

#include <map>
#include <mutex>
#include <vector>

#include "pkg/services/ngalert/models/alert_instance.h"
#include "pkg/services/ngalert/models/alert_rule.h"

namespace lumeris::ngalert::state {

/// The states that evaluations couldn't store. Safe to use from any thread.
class Unsaved {
 public:
  using States = std::vector<models::SaveAlertInstanceCommand>;

  void Keep(const models::AlertRuleKey& key, States states);
  States Take(const models::AlertRuleKey& key);
  /// Of all rules.
  States TakeAll();

 private:
  std::mutex mutex;
  std::map<models::AlertRuleKey, States> rules;
};

}  // namespace lumeris::ngalert::state
