#include "pkg/services/provisioning/provisioningimpl/service.h"

#include "base/tasks/wait.h"
#include "base/text/path.h"
#include "pkg/services/provisioning/dashboards/dashboards.h"
#include "pkg/services/provisioning/datasources/datasources.h"
#include "pkg/services/provisioning/notifiers/notifiers.h"
#include "pkg/services/provisioning/plugins/plugins.h"
#include "pkg/services/provisioning/utils/passed_over.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/setting/cfg.h"

namespace lumeris::provisioning {
namespace {

/// Success also if a run has applied all that it could. Otherwise whoever deletes an organisation would keep the server
/// from starting for all others.
Result<> UnlessPassedOver(const Result<>& provisioned) {
  return provisioned || provisioned.Err().As<utils::PassedOver>() != nullptr ? Result<>() : provisioned;
}

}  // namespace

ProvisioningServiceImpl::ProvisioningServiceImpl(const Dependencies& services) : services(services) {}

ProvisioningServiceImpl::~ProvisioningServiceImpl() = default;

Result<> ProvisioningServiceImpl::RunInitProvisioners(const Context& ctx) {
  TRY(UnlessPassedOver(ProvisionDatasources(ctx)));
  TRY(UnlessPassedOver(ProvisionPlugins(ctx)));
  TRY(UnlessPassedOver(ProvisionNotifications(ctx)));
  TRY(UnlessPassedOver(ProvisionAlerting(ctx)));
  return {};
}

Result<> ProvisioningServiceImpl::Run(const Context& ctx) {
  TRY(UnlessPassedOver(Report(ProvisionDashboards(ctx), "", "Failed to provision dashboard")));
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
  const Result<> outcome = provisioned ? provisioner->Outcome() : provisioned;
  if (provisioned) {
    const std::lock_guard pointer(mutex);
    dashboardProvisioner = std::move(provisioner);
  }
  if (running) {
    Current()->PollChanges(*running);
  }
  TRY_OR(outcome, errors::Format("Failed to provision dashboards: %w", error));
  return {};
}

Result<> ProvisioningServiceImpl::ProvisionDatasources(const Context& ctx) {
  return Report(
      datasources::Provision(
          ctx, PathOf("datasources"),
          {.Store = services.SQLStore, .DataSources = services.DataSources, .Correlations = services.Correlations}),
      "Datasource provisioning error: ", "Failed to provision data sources");
}

Result<> ProvisioningServiceImpl::ProvisionPlugins(const Context& ctx) {
  return Report(
      plugins::Provision(
          ctx, PathOf("plugins"),
          {.Store = services.SQLStore, .Plugins = services.PluginStore, .PluginSettings = services.PluginSettings}),
      "app provisioning error: ", "Failed to provision plugins");
}

Result<> ProvisioningServiceImpl::ProvisionNotifications(const Context& ctx) {
  return Report(
      notifiers::Provision(ctx, PathOf("notifiers"), {.Store = services.SQLStore, .Manager = services.Notifications}),
      "Alert notification provisioning error: ", "Failed to provision alert notifications");
}

Result<> ProvisioningServiceImpl::ProvisionAlerting(const Context& ctx) {
  return Report(alerting::Provision(ctx, PathOf("alerting"), services.Alerting), "", "Failed to provision alerting");
}

Result<> ProvisioningServiceImpl::Report(const Result<>& provisioned, std::string_view prefix,
                                         std::string_view message) const {
  if (provisioned) {
    return {};
  }
  const auto* passedOver = provisioned.Err().As<utils::PassedOver>();
  for (const Error& failure : passedOver != nullptr ? passedOver->Failures : std::vector{provisioned.Err()}) {
    logger.Error(message, "error", errors::Format("%s%w", prefix, failure));
  }
  return errors::Format("%s%w", prefix, provisioned.Err());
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
