#pragma once

#include <memory>

#include "pkg/infra/usagestats/usagestats.h"
#include "pkg/registry/registry.h"
#include "pkg/services/serviceaccounts/api/api.h"
#include "pkg/services/serviceaccounts/serviceaccounts.h"

namespace lumeris::prom {
class Gauge;
class Registry;
}  // namespace lumeris::prom

namespace lumeris::serviceaccounts::manager {

/// Owns the routes of service accounts, and keeps the gauges of accounts and tokens up to date.
class ServiceAccountsService final : public Service, public registry::BackgroundService {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    tasks::Clock& Clock;
    prom::Registry& Metrics;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    routing::RouteRegister& RouteRegister;
    usagestats::Service& UsageStats;
    serviceaccounts::Store& Store;
    accesscontrol::PermissionsService& Permissions;
  };

  /// Declares the fixed roles, and registers the gauges, the usage figures and the routes.
  explicit ServiceAccountsService(const Services& services);
  ServiceAccountsService(const ServiceAccountsService&) = delete;
  ServiceAccountsService& operator=(const ServiceAccountsService&) = delete;

  Result<ServiceAccountDTO> CreateServiceAccount(const Context& ctx, int64_t orgID,
                                                 const CreateServiceAccountForm& form) override;
  Result<> DeleteServiceAccount(const Context& ctx, int64_t orgID, int64_t serviceAccountID) override;
  Result<int64_t> RetrieveServiceAccountIdByName(const Context& ctx, int64_t orgID, std::string_view name) override;

  /// Counts at once and then every 30 minutes. A count that fails is logged.
  Result<> Run(const Context& ctx) override;

 private:
  /// Also sets the gauges.
  Result<usagestats::Figures> GetUsageMetrics(const Context& ctx);
  void UpdateGauges(const Context& ctx, const log::Logger& failures);

  tasks::Clock& clock;
  Store& store;
  prom::Gauge& accountCount;
  prom::Gauge& tokenCount;
  const api::ServiceAccountsAPI routes;
  const log::Logger logger = log::New("serviceaccounts");
  const log::Logger backgroundLogger = log::New("serviceaccounts.background");
};

std::unique_ptr<ServiceAccountsService> ProvideServiceAccountsService(const ServiceAccountsService::Services& services);

}  // namespace lumeris::serviceaccounts::manager
