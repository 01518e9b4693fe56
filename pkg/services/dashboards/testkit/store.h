#pragma once

#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/dashboards/database/store.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/services/tag/tagimpl/tag.h"

namespace lumeris::dashboards::testkit {

/// A fixture with the real store of dashboards, on a database without any.
class DashboardsTest : public sqlstore::testkit::StoreTest {
 protected:
  explicit DashboardsTest(lumeris::testkit::Toggles toggles = {}) : toggles(std::move(toggles)) {}

  /// Saves a new one in organisation 1, unless the command says otherwise.
  models::Dashboard Save(std::string_view title, models::SaveDashboardCommand command = {}) {
    command.Dashboard = simplejson::NewFromAny(json::Value::Object({{"title", title}}));
    command.OrgId = command.OrgId != 0 ? command.OrgId : 1;
    return MUST(dashboards->SaveDashboard(ctx, command));
  }

  const lumeris::testkit::Toggles toggles;
  const std::unique_ptr<tag::Service> tags = tag::ProvideService(store);
  metrics::Catalogue catalogue{around.Metrics};
  const std::unique_ptr<Store> dashboards = database::ProvideDashboardStore({.DB = store,
                                                                             .Cfg = around.Cfg,
                                                                             .Features = toggles,
                                                                             .Tags = *tags,
                                                                             .Clock = around.Clock,
                                                                             .Metrics = catalogue});
};

}  // namespace lumeris::dashboards::testkit
