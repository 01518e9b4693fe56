#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "pkg/models/alert.h"

namespace lumeris::alerting {

class Condition;

/// An alert, ready to be evaluated. Copies share their conditions, which nothing changes.
struct Rule {
  int64_t ID = 0;
  int64_t OrgID = 0;
  int64_t DashboardID = 0;
  int64_t PanelID = 0;
  int64_t Frequency = 0;  ///< Seconds between evaluations; never 0 in a rule that was read.
  std::string Name;
  std::string Message;
  Time LastStateChange;
  Duration For{};  ///< How long it is pending before it alerts.
  models::NoDataOption NoDataState;
  models::ExecutionErrorOption ExecutionErrorState;
  models::AlertStateType State;
  std::vector<std::shared_ptr<const Condition>> Conditions;
  std::vector<std::string> Notifications;  ///< The uids of its channels.
  std::vector<int64_t> NotificationIDs;    ///< The ids of channels that it names by id.
  std::vector<tag::Tag> AlertRuleTags;
  int64_t StateChanges = 0;
};

}  // namespace lumeris::alerting
