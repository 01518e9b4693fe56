/*
 * Compares the dashboard files of an app with what an organisation has stored from it. A listing
 * loads each file, matches it with a stored dashboard by title or slug, and appends the stored
 * ones that no file matched as removed. Loading on its own also serves callers who want a single
 * file's dashboard. Nothing is written here; the updater acts on the differences.
 */
#include "pkg/services/plugindashboards/service/service.h"

#include <algorithm>

#include "base/io/io.h"
#include "base/text/utf8.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/dashboards/file_store.h"
#include "pkg/services/dashboards/dashboard_service.h"

namespace lumeris::plugindashboards::service {
namespace {

// A dashboard without a revision counts as 1, in files and stored rows alike, so that two without
// one are equal and 0 can stand for "not imported".
int64_t RevisionOf(const models::Dashboard& dashboard) {
  return dashboard.Data.Get("revision").MustInt64(1);
}

/// For each file the dashboard that was made from it, if there is one: that of its title or, if the title was written
/// in another way before, one of its slug that no other file has.
std::vector<const models::Dashboard*> FindImported(const std::vector<models::Dashboard>& files,
                                                   const std::vector<models::Dashboard>& stored) {
  // Parallel to files, with null for no match. The pointers lead into stored, which must stay
  // unchanged while they are in use.
  std::vector<const models::Dashboard*> imported;
  const auto find = [&](const auto& isIt) {
    const auto found = std::ranges::find_if(stored, isIt);
    return found != stored.end() ? &*found : nullptr;
  };
  for (const models::Dashboard& file : files) {
    imported.push_back(find([&, name = models::FoldTitle(file.Title)](const models::Dashboard& dashboard) {
      return models::FoldTitle(dashboard.Title) == name;
    }));
  }
  // A second pass, after all titles have been matched. With files "Sales #" and "Sales++" and
  // stored "Sales" and "Sales++", a single pass could give the first file the dashboard that
  // belongs to the second.
  for (size_t i = 0; i < files.size(); ++i) {
    if (imported[i] == nullptr) {
      imported[i] = find([&](const models::Dashboard& dashboard) {
        // Compares addresses, not contents. Matches of this pass count at once, so two files with
        // one slug can't share a dashboard.
        return models::SlugifyTitle(dashboard.Title) == files[i].Slug && std::ranges::count(imported, &dashboard) == 0;
      });
    }
  }
  return imported;
}

class PluginDashboardService final : public Service {
 public:
  PluginDashboardService(const plugins::Store& plugins, dashboards::PluginService& dashboards)
      : files(plugins), dashboards(dashboards) {}

  // One file that can't be loaded fails the whole listing. Otherwise its dashboard would appear as
  // removed, and the updater would delete it.
  Result<std::vector<PluginDashboard>> ListPluginDashboards(const Context& ctx, int64_t orgID,
                                                            std::string_view pluginID) override {
    const std::vector<std::string> references = TRY(files.ListPluginDashboardFiles(ctx, pluginID));
    const std::vector<models::Dashboard> stored = TRY(dashboards.GetDashboardsByPluginID(ctx, orgID, pluginID));

    std::vector<models::Dashboard> loaded;
    for (const std::string& reference : references) {
      loaded.push_back(TRY(LoadPluginDashboard(ctx, pluginID, reference)));
    }
    const std::vector<const models::Dashboard*> allImported = FindImported(loaded, stored);

    std::vector<PluginDashboard> listed;
    for (size_t i = 0; i < loaded.size(); ++i) {
      const models::Dashboard& file = loaded[i];
      PluginDashboard& entry = listed.emplace_back(PluginDashboard{.UID = file.Uid,
                                                                   .PluginId = std::string(pluginID),
                                                                   .Title = file.Title,
                                                                   .Revision = RevisionOf(file),
                                                                   .Reference = references[i]});
      if (const models::Dashboard* imported = allImported[i]) {
        // The stored uid wins over the file's, which may have changed since the import or have
        // been empty.
        entry.UID = imported->Uid;
        entry.Imported = true;
        entry.ImportedUri = "db/" + imported->Slug;
        entry.ImportedUrl = imported->GetUrl();
        entry.DashboardId = imported->Id;
        entry.ImportedRevision = RevisionOf(*imported);
      }
    }
    for (const models::Dashboard& dashboard : stored) {
      // No file claimed this one by title or slug. Title and PluginId stay empty in its entry; the
      // id and the slug are what deleting it takes.
      if (std::ranges::count(allImported, &dashboard) == 0) {
        listed.push_back({.UID = dashboard.Uid, .Slug = dashboard.Slug, .DashboardId = dashboard.Id, .Removed = true});
      }
    }
    return listed;
  }

  Result<models::Dashboard> LoadPluginDashboard(const Context& ctx, std::string_view pluginID,
                                                std::string_view reference) override {
    os::File file = TRY(files.GetPluginDashboardFileContents(ctx, pluginID, reference));
    const std::string content = TRY(io::ReadAll(file));
    // The JSON parser gets the text without a leading byte order mark, which some editors write.
    io::StringReader text{std::string(text::SkipByteOrderMark(content))};
    simplejson::Json model = TRY(simplejson::NewFromReader(text));
    // The content has been read in full by now, so a failure to close costs nothing but a warning.
    if (const Result<> closed = file.Close(); !closed) {
      logger.Warn("Failed to close plugin dashboard file", "reference", reference, "err", closed.Err());
    }
    // The file's id and version are from its author's database. In this one, the id may be another dashboard's.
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
