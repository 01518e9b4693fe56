#include "pkg/services/ngalert/store/storeimpl/dbstore.h"

namespace lumeris::ngalert::store {
namespace {

/// So many rules are evaluated that their states alone could keep the database busy all the time.
constexpr Duration BatchInterval = 25ms;

}  // namespace

DBstore::DBstore(const Dependencies& dependencies)
    : cfg(dependencies.Cfg),
      db(dependencies.SQLStore),
      logger(dependencies.Logger),
      folderService(dependencies.FolderService),
      accessControl(dependencies.AccessControl),
      dashboardService(dependencies.DashboardService),
      guardians(dependencies.Guardians),
      clock(dependencies.Clock),
      saveBatcher([this](const Context& ctx, const auto& evaluations) { return SaveInstanceRows(ctx, evaluations); },
                  BatchInterval),
      readBatcher(
          [this](const Context& ctx, const auto& rules) -> Result<> {
            ReadInstances(ctx, rules);
            return {};
          },
          BatchInterval) {}

}  // namespace lumeris::ngalert::store
