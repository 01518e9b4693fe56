/*
 * Connects service accounts to the rest of the server and counts them. Construction declares the
 * fixed roles, adds two gauges, registers a function for usage reports and then the API routes.
 * The three account operations go straight to the store. Counting has two callers, the loop in
 * `Run` and the usage report, and both end in `GetUsageMetrics`, which sets the gauges as it goes.
 * The service keeps references to what it is given, so the clock, the store and the metrics
 * registry must outlive it.
 */
#include "pkg/services/serviceaccounts/manager/service.h"

#include "base/prom/registry.h"
#include "base/tasks/ticker.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/serviceaccounts/accesscontrol.h"
#include "pkg/services/serviceaccounts/store.h"

namespace lumeris::serviceaccounts::manager {
namespace {

// While counts succeed, the gauges lag behind the store by about this much at most. A usage report
// in between refreshes them sooner.
constexpr Duration CountingInterval = 30min;

// Fills in what the three roles share: the group under which they are listed, and the grant to
// "Admin" alone.
accesscontrol::RoleRegistration AdminsRole(std::string name, std::string displayName, std::string description,
                                           std::vector<accesscontrol::Permission> permissions) {
  return {.Role = {.Name = std::move(name),
                   .DisplayName = std::move(displayName),
                   .Description = std::move(description),
                   .Group = "Service accounts",
                   .Permissions = std::move(permissions)},
          .Grants = {"Admin"}};
}

Result<> RegisterRoles(accesscontrol::Service& accessService) {
  using accesscontrol::Allow;
  const std::string all = Scopes.GetResourceAllScope();
  const auto read = Allow({ActionRead}, all);
  const auto create = Allow({ActionCreate});
  // The writer role contains the other two, so its holder needs neither of them. Creating is
  // allowed without a scope, while the other actions cover all service accounts.
  const auto write =
      accesscontrol::ConcatPermissions({read, Allow({ActionWrite}, all), create,
                                        Allow({ActionDelete, ActionPermissionsRead, ActionPermissionsWrite}, all)});
  return accessService.DeclareFixedRoles({
      AdminsRole("fixed:serviceaccounts:reader", "Service accounts reader",
                 "Read service accounts and service account tokens.", read),
      AdminsRole("fixed:serviceaccounts:creator", "Service accounts creator", "Create service accounts.", create),
      AdminsRole("fixed:serviceaccounts:writer", "Service accounts writer",
                 "Create, delete and read service accounts, manage service account permissions.", write),
  });
}

// The namespace goes in front of the name, so "stat_total_service_accounts" is read as
// "zephrin_stat_total_service_accounts". The registry owns the gauge and the caller only gets a
// reference.
prom::Gauge& AddGauge(prom::Registry& registry, const char* name, const char* help) {
  return registry.Add<prom::Gauge>({.Namespace = "zephrin", .Name = name, .Help = help});
}

}  // namespace

// Members are initialised in the order of the header, so `routes` receives `*this` before the two
// loggers exist. Nothing may log through this object until the constructor's body runs.
ServiceAccountsService::ServiceAccountsService(const Services& services)
    : clock(services.Clock),
      store(services.Store),
      accountCount(AddGauge(services.Metrics, "stat_total_service_accounts", "total amount of service accounts")),
      tokenCount(
          AddGauge(services.Metrics, "stat_total_service_account_tokens", "total amount of service account tokens")),
      routes({.Cfg = services.Cfg,
              .Clock = services.Clock,
              .AccessControl = services.AccessControl,
              .AccessService = services.AccessService,
              .Permissions = services.Permissions,
              .Service = *this,
              .Store = services.Store}) {
  // A failure here is logged and does not stop construction: the usage function and the routes are
  // still registered.
  if (const Result<> registered = RegisterRoles(services.AccessService); !registered) {
    logger.Error("Failed to register roles", "error", registered.Err());
  }
  // The function holds a bare `this`, so the service must stay alive, at the same address, for as
  // long as a usage report can be asked for.
  services.UsageStats.RegisterMetricsFunc([this](const Context& ctx) { return GetUsageMetrics(ctx); });
  routes.RegisterAPIEndpoints(services.RouteRegister);
}

Result<ServiceAccountDTO> ServiceAccountsService::CreateServiceAccount(const Context& ctx, int64_t orgID,
                                                                       const CreateServiceAccountForm& form) {
  // Leaves out the store's `createRest`, so nothing further is stored in the transaction that
  // creates the account.
  return store.CreateServiceAccount(ctx, orgID, form);
}

Result<> ServiceAccountsService::DeleteServiceAccount(const Context& ctx, int64_t orgID, int64_t serviceAccountID) {
  return store.DeleteServiceAccount(ctx, orgID, serviceAccountID);
}

Result<int64_t> ServiceAccountsService::RetrieveServiceAccountIdByName(const Context& ctx, int64_t orgID,
                                                                       std::string_view name) {
  return store.RetrieveServiceAccountIdByName(ctx, orgID, name);
}

Result<> ServiceAccountsService::Run(const Context& ctx) {
  backgroundLogger.Debug("service initialized");
  // The first count reports a failure to the general logger, later ones to the background logger.
  // The ticker is made only after this count, so a waiting timer means that the first count is
  // over.
  UpdateGauges(ctx, logger);
  tasks::Ticker ticker(clock, CountingInterval);
  while (true) {
    // The only way out of the loop. When the wait fails, as on cancellation, `Run` returns that
    // error with this text in front, so it never ends in success.
    TRY_OR(ticker.Wait(ctx), errors::Format("context error in service account background service: %w", error));
    backgroundLogger.Debug("updating usage metrics");
    UpdateGauges(ctx, backgroundLogger);
  }
}

// Drops the figures, because the gauges are already set by then, and turns a failure into a
// warning so that the loop in `Run` goes on to the next tick.
void ServiceAccountsService::UpdateGauges(const Context& ctx, const log::Logger& failures) {
  if (const Result<usagestats::Figures> figures = GetUsageMetrics(ctx); !figures) {
    failures.Warn("Failed to get usage metrics", "error", figures.Err());
  }
}

Result<usagestats::Figures> ServiceAccountsService::GetUsageMetrics(const Context& ctx) {
  // A failed count returns here, before either gauge is touched, so both keep their last values,
  // or 0 if no count has succeeded yet.
  const Stats stats = TRY(store.GetUsageMetrics(ctx));
  // Tokens are set before accounts. The test waits for the account gauge and then reads the token
  // gauge at once, which relies on this order.
  tokenCount.Set(static_cast<double>(stats.Tokens));
  accountCount.Set(static_cast<double>(stats.ServiceAccounts));
  return usagestats::Figures{{"stats.serviceaccounts.count", stats.ServiceAccounts},
                             {"stats.serviceaccounts.tokens.count", stats.Tokens}};
}

std::unique_ptr<ServiceAccountsService> ProvideServiceAccountsService(
    const ServiceAccountsService::Services& services) {
  return std::make_unique<ServiceAccountsService>(services);
}

}  // namespace lumeris::serviceaccounts::manager
