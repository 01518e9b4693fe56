#include "pkg/services/plugindashboards/service/service.h"

#include <algorithm>
#include <set>

#include "pkg/infra/log/log.h"
#include "pkg/plugins/dashboards/file_store.h"
#include "pkg/services/dashboards/dashboard_service.h"

namespace lumeris::plugindashboards::service {
namespace {

int64_t RevisionOf(const models::Dashboard& dashboard) {
  return dashboard.Data.Get("revision").MustInt64(1);
}

class PluginDashboardService final : public Service {
 public:
  PluginDashboardService(const plugins::Store& plugins, dashboards::PluginService& dashboards)
      : files(plugins), dashboards(dashboards) {}

  Result<std::vector<PluginDashboard>> ListPluginDashboards(const Context& ctx, int64_t orgID,
                                                            std::string_view pluginID) override {
    const std::vector<std::string> references = TRY(files.ListPluginDashboardFiles(ctx, pluginID));
    const std::vector<models::Dashboard> stored = TRY(dashboards.GetDashboardsByPluginID(ctx, orgID, pluginID));

    std::vector<PluginDashboard> listed;
    std::set<int64_t> matched;
    for (const std::string& reference : references) {
      const models::Dashboard file = TRY(LoadPluginDashboard(ctx, pluginID, reference));
      PluginDashboard& entry = listed.emplace_back(PluginDashboard{.UID = file.Uid,
                                                                   .PluginId = std::string(pluginID),
                                                                   .Title = file.Title,
                                                                   .Revision = RevisionOf(file),
                                                                   .Reference = reference});
      const auto imported = std::ranges::find(stored, file.Slug, &models::Dashboard::Slug);
      if (imported != stored.end()) {
        entry.UID = imported->Uid;
        entry.Imported = true;
        entry.ImportedUri = "db/" + imported->Slug;
        entry.ImportedUrl = imported->GetUrl();
        entry.DashboardId = imported->Id;
        entry.ImportedRevision = RevisionOf(*imported);
        matched.insert(imported->Id);
      }
    }
    for (const models::Dashboard& dashboard : stored) {
      if (!matched.contains(dashboard.Id)) {
        listed.push_back({.UID = dashboard.Uid, .Slug = dashboard.Slug, .DashboardId = dashboard.Id, .Removed = true});
      }
    }
    return listed;
  }

  Result<models::Dashboard> LoadPluginDashboard(const Context& ctx, std::string_view pluginID,
                                                std::string_view reference) override {
    os::File file = TRY(files.GetPluginDashboardFileContents(ctx, pluginID, reference));
    simplejson::Json model = TRY(simplejson::NewFromReader(file));
    if (const Result<> closed = file.Close(); !closed) {
      logger.Warn("Failed to close plugin dashboard file", "reference", reference, "err", closed.Err());
    }
    // Here these are another dashboard's.
    model.Del("id");
    model.Del("version");
    return models::NewDashboardFromJson(std::move(model));
  }

 private:
  const plugins::dashboards::FileStoreManager files;
  dashboards::PluginService& dashboards;
  const log::Logger logger = log::New("plugindashboards");
};

}  // namespace

std::unique_ptr<Service> ProvideService(const plugins::Store& plugins, dashboards::PluginService& dashboards) {
  return std::make_unique<PluginDashboardService>(plugins, dashboards);
}

}  // namespace lumeris::plugindashboards::service
