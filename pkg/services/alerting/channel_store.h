#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/alert_notification.h"

namespace lumeris::alerting {

inline constexpr std::string_view AlertNotificationStateUnknown = "unknown";
inline constexpr std::string_view AlertNotificationStatePending = "pending";  ///< Claimed, and perhaps being sent.
inline constexpr std::string_view AlertNotificationStateCompleted = "completed";

/// A row of the table "alert_notification_state": how far the last notification of an alert on a channel has come.
struct AlertNotificationState {
  int64_t Id = 0;
  int64_t OrgId = 0;
  int64_t AlertId = 0;
  int64_t NotifierId = 0;  ///< The channel.
  std::string State;
  int64_t Version = 0;
  int64_t UpdatedAt = 0;                     ///< Unix seconds.
  int64_t AlertRuleStateUpdatedVersion = 0;  ///< `Rule::StateChanges` at the last claim.
};
RECORD(AlertNotificationState);

struct GetOrCreateNotificationStateQuery {
  int64_t OrgID = 0;
  int64_t AlertID = 0;
  int64_t NotifierID = 0;
};

struct SetAlertNotificationStateToPendingCommand {
  int64_t ID = 0;
  int64_t Version = 0;  ///< As it was read.
  int64_t AlertRuleStateUpdatedVersion = 0;
};

struct SetAlertNotificationStateToCompleteCommand {
  int64_t ID = 0;
  int64_t Version = 0;  ///< What `SetAlertNotificationStateToPending` returned.
};

/// What the alerting engine needs of the notification channels. Safe to use from any thread.
class AlertNotificationStore {
 public:
  virtual ~AlertNotificationStore() = default;

  /// Of all channels of the organisation.
  virtual Result<std::set<int64_t>> GetAlertNotificationIDs(const Context& ctx, int64_t orgID) = 0;

  /// The organisation's default channels and those with these uids or ids, each once.
  virtual Result<std::vector<models::AlertNotification>> GetAlertNotificationsToSend(
      const Context& ctx, int64_t orgID, const std::vector<std::string>& uids, const std::vector<int64_t>& ids) = 0;

  virtual Result<AlertNotificationState> GetOrCreateAlertNotificationState(
      const Context& ctx, const GetOrCreateNotificationStateQuery& query) = 0;

  /// Claims a notification and returns the new version. `models::ErrChannelStateVersionConflict` when somebody else has
  /// claimed it: then it must not be sent.
  virtual Result<int64_t> SetAlertNotificationStateToPending(
      const Context& ctx, const SetAlertNotificationStateToPendingCommand& command) = 0;

  virtual Result<> SetAlertNotificationStateToComplete(const Context& ctx,
                                                       const SetAlertNotificationStateToCompleteCommand& command) = 0;
};

}  // namespace lumeris::alerting
