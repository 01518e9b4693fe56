#pragma once

#include <string_view>
#include <tuple>

#include "pkg/services/ngalert/models/alert_instance.h"

namespace lumeris::ngalert::store {

/// A state on its way into the table.
struct InstanceRow {
  using KeyColumns = std::tuple<int64_t, std::string_view, std::string_view>;

  const models::SaveAlertInstanceCommand& Command;
  models::InstanceLabels::Key Labels;

  KeyColumns Key() const { return {Command.RuleOrgID, Command.RuleUID, Labels.Hash}; }
};

}  // namespace lumeris::ngalert::store
