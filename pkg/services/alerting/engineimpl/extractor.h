/*
 * Declares the extractor that turns the alerts in a dashboard's panel JSON into alert models, or
 * just validates them. Its only member is a set of references to the services it asks.
 */
#pragma once

#include "pkg/services/alerting/condition.h"
#include "pkg/services/alerting/extractor.h"

namespace lumeris::datasources::permissions {
class DatasourcePermissionsService;
}

namespace lumeris::alerting {

class AlertNotificationStore;

/// Reads the "alert" objects of a dashboard's panels.
class DashAlertExtractorService final : public DashAlertExtractor {
 public:
  struct Services {
    datasources::permissions::DatasourcePermissionsService& DataSourcePermissions;
    datasources::DataSourceService& DataSources;
    AlertNotificationStore& Channels;
    const ConditionFactories& Conditions;
  };

  explicit DashAlertExtractorService(const Services& services) : services(services) {}

  Result<> ValidateAlerts(const Context& ctx, const DashAlertInfo& info) override;
  Result<std::vector<models::Alert>> GetAlerts(const Context& ctx, const DashAlertInfo& info) override;

 private:
  // Copying the struct copies references, so the services themselves must outlive the extractor.
  const Services services;
};

}  // namespace lumeris::alerting
