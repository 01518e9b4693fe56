#include "pkg/services/provisioning/provisioningimpl/service.h"

#include "base/tasks/wait.h"
#include "base/text/path.h"
#include "pkg/services/provisioning/dashboards/dashboards.h"
#include "pkg/services/provisioning/datasources/datasources.h"
#include "pkg/services/provisioning/notifiers/notifiers.h"
#include "pkg/services/provisioning/plugins/plugins.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/setting/cfg.h"

namespace lumeris::provisioning {

ProvisioningServiceImpl::ProvisioningServiceImpl(const Dependencies& services) : services(services) {}

ProvisioningServiceImpl::~ProvisioningServiceImpl() = default;

Result<> ProvisioningServiceImpl::RunInitProvisioners(const Context& ctx) {
  TRY(ProvisionDatasources(ctx));
  TRY(ProvisionPlugins(ctx));
  TRY(ProvisionNotifications(ctx));
  TRY(ProvisionAlerting(ctx));
  return {};
}

Result<> ProvisioningServiceImpl::Run(const Context& ctx) {
  if (const Result<> provisioned = ProvisionDashboards(ctx); !provisioned) {
    logger.Error("Failed to provision dashboard", "error", provisioned.Err());
    return provisioned;
  }
  if (services.Search != nullptr && Current()->HasDashboardSources()) {
    services.Search->TriggerReIndex();
  }
  {
    const auto lock = TRY(provisioningDashboards.Lock(ctx));
    running = ctx;
    Current()->PollChanges(ctx);
  }
  const Error end = tasks::WaitForEnd(ctx);
  const auto lock = MUST(provisioningDashboards.Lock({}));
  running.reset();
  Current()->StopPolling();
  return end;
}

Result<> ProvisioningServiceImpl::ProvisionDashboards(const Context& ctx) {
  using dashboards::Provisioner;
  std::shared_ptr<Provisioner> provisioner =
      TRY_OR(Provisioner::New(
                 ctx, PathOf("dashboards"),
                 {.Store = services.SQLStore, .Provisioned = services.DashboardProvisioning, .Clock = services.Clock}),
             errors::Format("Failed to create provisioner: %w", error));

  const auto lock = TRY(provisioningDashboards.Lock(ctx));
  if (running) {
    logger.Debug("Stop polling for dashboard changes");
    Current()->StopPolling();
  }
  provisioner->CleanUpOrphanedDashboards(ctx);
  const Result<> provisioned = provisioner->Provision(ctx);
  if (provisioned) {
    const std::lock_guard pointer(mutex);
    dashboardProvisioner = std::move(provisioner);
  }
  if (running) {
    Current()->PollChanges(*running);
  }
  TRY_OR(provisioned, errors::Format("Failed to provision dashboards: %w", error));
  return {};
}

Result<> ProvisioningServiceImpl::ProvisionDatasources(const Context& ctx) {
  return Report(
      datasources::Provision(
          ctx, PathOf("datasources"),
          {.Store = services.SQLStore, .DataSources = services.DataSources, .Correlations = services.Correlations}),
      "Datasource provisioning error", "Failed to provision data sources");
}

Result<> ProvisioningServiceImpl::ProvisionPlugins(const Context& ctx) {
  return Report(
      plugins::Provision(
          ctx, PathOf("plugins"),
          {.Store = services.SQLStore, .Plugins = services.PluginStore, .PluginSettings = services.PluginSettings}),
      "app provisioning error", "Failed to provision plugins");
}

Result<> ProvisioningServiceImpl::ProvisionNotifications(const Context& ctx) {
  return Report(
      notifiers::Provision(ctx, PathOf("notifiers"), {.Store = services.SQLStore, .Manager = services.Notifications}),
      "Alert notification provisioning error", "Failed to provision alert notifications");
}

Result<> ProvisioningServiceImpl::ProvisionAlerting(const Context& ctx) {
  return alerting::Provision(ctx, PathOf("alerting"), services.Alerting);
}

Result<> ProvisioningServiceImpl::Report(const Result<>& provisioned, std::string_view kind,
                                         std::string_view message) const {
  if (provisioned) {
    return {};
  }
  const Error error = errors::Format("%s: %w", kind, provisioned.Err());
  logger.Error(message, "error", error);
  return error;
}

bool ProvisioningServiceImpl::GetAllowUIUpdatesFromConfig(std::string_view name) const {
  const std::shared_ptr<const dashboards::Provisioner> provisioner = Current();
  return provisioner != nullptr && provisioner->GetAllowUIUpdatesFromConfig(name);
}

std::string ProvisioningServiceImpl::GetDashboardProvisionerResolvedPath(std::string_view name) const {
  const std::shared_ptr<const dashboards::Provisioner> provisioner = Current();
  return provisioner != nullptr ? provisioner->GetProvisionerResolvedPath(name) : "";
}

std::string ProvisioningServiceImpl::PathOf(std::string_view kind) const {
  return path::Join(services.Cfg.ProvisioningPath, kind);
}

std::shared_ptr<dashboards::Provisioner> ProvisioningServiceImpl::Current() const {
  const std::lock_guard lock(mutex);
  return dashboardProvisioner;
}

}  // namespace lumeris::provisioning
