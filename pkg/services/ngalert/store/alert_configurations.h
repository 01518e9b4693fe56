#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/ngalert/models/alert_configuration.h"

namespace lumeris::ngalert::store {

inline constexpr errors::Named ErrAlertmanagerConfigurationNotFound{"could not find an Alertmanager configuration"};
inline constexpr errors::Named ErrConfigurationHashMismatch{"could not find object using provided id and hash"};

/// The alert manager configurations of the organisations, as those who edit them see them. Each write adds a version,
/// and the oldest go: about a hundred stay.
class AMConfigStore {
 public:
  virtual ~AMConfigStore() = default;

  /// `ErrAlertmanagerConfigurationNotFound` when the organisation has none.
  virtual Result<models::AlertConfiguration> GetLatestAlertmanagerConfiguration(const Context& ctx, int64_t orgID) = 0;

  /// `ErrConfigurationHashMismatch` when the latest version is no longer the one that was read.
  virtual Result<> UpdateAlertmanagerConfiguration(const Context& ctx,
                                                   const models::SaveAlertmanagerConfigurationCmd& command) = 0;
};

/// The configurations, as the alert managers see them.
class AlertingStore : public AMConfigStore {
 public:
  /// The latest version of each organisation that has one.
  virtual Result<std::vector<models::AlertConfiguration>> GetAllLatestAlertmanagerConfiguration(const Context& ctx) = 0;

  /// Called within the transaction, and again whenever that is repeated.
  using SaveCallback = std::function<Result<>()>;

  /// Saves without regard to the latest version. Where `callback` is given and fails, nothing is saved.
  virtual Result<> SaveAlertmanagerConfigurationWithCallback(const Context& ctx,
                                                             const models::SaveAlertmanagerConfigurationCmd& command,
                                                             const SaveCallback& callback) = 0;
};

class OrgStore {
 public:
  virtual ~OrgStore() = default;

  /// The ids of all organisations.
  virtual Result<std::vector<int64_t>> GetOrgs(const Context& ctx) = 0;
};

}  // namespace lumeris::ngalert::store
