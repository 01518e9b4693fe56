#pragma once

#include <string_view>
#include <tuple>
#include <vector>

#include "pkg/services/ngalert/models/alert_instance.h"
#include "pkg/services/ngalert/models/alert_rule.h"

namespace lumeris::ngalert::store {

/// A state on its way into the table.
struct InstanceRow {
  using KeyColumns = std::tuple<int64_t, std::string_view, std::string_view>;

  const models::SaveAlertInstanceCommand& Command;
  models::InstanceLabels::Key Labels;

  KeyColumns Key() const { return {Command.RuleOrgID, Command.RuleUID, Labels.Hash}; }
};

/// The states of a rule on their way to whoever asks for them.
struct InstancesOfRule {
  const models::AlertRuleKey& Key;
  Time EndedSince;  ///< Leaves out series that were gone before.
  Result<std::vector<models::AlertInstance>> Found = errors::New("the database is too busy");
};

}  // namespace lumeris::ngalert::store
