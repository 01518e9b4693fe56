#pragma once

#include <cstdint>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/ngalert/models/admin_configuration.h"

namespace lumeris::ngalert::store {

inline constexpr errors::Named ErrAdminConfigurationMissing{"no admin configuration available"};

/// Where each organisation wants its alerts sent.
class AdminConfigurationStore {
 public:
  virtual ~AdminConfigurationStore() = default;

  /// `ErrAdminConfigurationMissing` when the organisation has none.
  virtual Result<models::AdminConfiguration> GetAdminConfiguration(const Context& ctx, int64_t orgID) = 0;

  virtual Result<std::vector<models::AdminConfiguration>> GetAdminConfigurations(const Context& ctx) = 0;

  /// Adds or replaces that of its organisation.
  virtual Result<> UpdateAdminConfiguration(const Context& ctx, const models::AdminConfiguration& configuration) = 0;

  virtual Result<> DeleteAdminConfiguration(const Context& ctx, int64_t orgID) = 0;
};

}  // namespace lumeris::ngalert::store
