#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/services/alerting/channel_store.h"
#include "pkg/services/encryption/json_data.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::alerting {

/// The channels, and how far their notifications have come. Whoever changes a channel passes its secure settings
/// encrypted; those of the command are ignored. Safe to use from any thread.
class ChannelStore final : public AlertNotificationStore {
 public:
  using FoundChannel = std::optional<models::AlertNotification>;

  ChannelStore(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  /// By name.
  Result<std::vector<models::AlertNotification>> GetAll(const Context& ctx, int64_t orgID) const;

  /// The first that has the id and the name. An id of 0 and an empty name don't filter.
  Result<FoundChannel> Get(const Context& ctx, int64_t orgID, int64_t id, const std::string& name = "") const;
  Result<FoundChannel> GetByUid(const Context& ctx, int64_t orgID, const std::string& uid) const;

  Result<models::AlertNotification> Create(const Context& ctx, const models::CreateAlertNotificationCommand& command,
                                           const encryption::SecureJsonData& encrypted) const;
  Result<> Update(const Context& ctx, const models::UpdateAlertNotificationCommand& command,
                  const encryption::SecureJsonData& encrypted) const;
  Result<> Delete(const Context& ctx, int64_t orgID, int64_t id) const;

  Result<std::set<int64_t>> GetAlertNotificationIDs(const Context& ctx, int64_t orgID) override;
  Result<std::vector<models::AlertNotification>> GetAlertNotificationsToSend(const Context& ctx, int64_t orgID,
                                                                             const std::vector<std::string>& uids,
                                                                             const std::vector<int64_t>& ids) override;
  Result<AlertNotificationState> GetOrCreateAlertNotificationState(
      const Context& ctx, const GetOrCreateNotificationStateQuery& query) override;
  Result<int64_t> SetAlertNotificationStateToPending(const Context& ctx,
                                                     const SetAlertNotificationStateToPendingCommand& command) override;
  Result<> SetAlertNotificationStateToComplete(const Context& ctx,
                                               const SetAlertNotificationStateToCompleteCommand& command) override;

 private:
  db::DB& db;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("alerting.store");
};

}  // namespace lumeris::alerting
