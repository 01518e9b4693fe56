#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/ngalert/models/alert_rule.h"

namespace lumeris::ngalert::schedule {

struct SchedulableRules {
  std::vector<models::AlertRulePtr> Rules;
  /// By organisation and uid: two organisations may have folders of one uid.
  std::map<std::pair<int64_t, std::string>, std::string> FolderTitles;
};

/// What the scheduler reads of the rules, but for those of disabled organisations. Both functions return them in the
/// order of organisation and uid.
class RulesStore {
 public:
  virtual ~RulesStore() = default;

  /// Cheap enough for every tick.
  virtual Result<std::vector<models::AlertRuleKeyWithVersion>> GetAlertRulesKeysForScheduling(const Context& ctx) = 0;

  virtual Result<SchedulableRules> GetAlertRulesForScheduling(const Context& ctx, bool populateFolders) = 0;
};

}  // namespace lumeris::ngalert::schedule
