/*
 * Checks commands and shapes answers in front of a store that does the SQL. Adding and deleting
 * reach the store only after validation, while the two reads pass their ids on unchecked, so an id
 * of 0 is simply looked up. The toggle is read once, when the service is built, and the service
 * owns the chosen store from then on.
 */
#include "pkg/services/star/starimpl/star.h"

#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/star/starimpl/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::star {
namespace {

class StarService final : public Service {
 public:
  explicit StarService(std::unique_ptr<Store> store) : store(std::move(store)) {}

  Result<> Add(const Context& ctx, const StarDashboardCommand& command) override {
    TRY(command.Validate());
    return store->Insert(ctx, {.UserID = command.UserID, .DashboardID = command.DashboardID});
  }

  Result<> Delete(const Context& ctx, const UnstarDashboardCommand& command) override {
    TRY(command.Validate());
    return store->Delete(ctx, command);
  }

  Result<bool> IsStarredByUser(const Context& ctx, const IsStarredByUserQuery& query) override {
    return store->Get(ctx, query);
  }

  Result<GetUserStarsResult> GetByUser(const Context& ctx, const GetUserStarsQuery& query) override {
    GetUserStarsResult starred;
    for (const Star& star : TRY(store->List(ctx, query))) {
      // Rows for the dashboards 10 and 11 become {10: true, 11: true}; without rows the map stays
      // empty.
      starred.UserStars[star.DashboardID] = true;
    }
    return starred;
  }

 private:
  const std::unique_ptr<Store> store;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg) {
  const bool plain = cfg.IsFeatureToggleEnabled(featuremgmt::FlagNewDBLibrary);
  return std::make_unique<StarService>(plain ? NewPlainStore(db) : NewSQLStore(db));
}

}  // namespace lumeris::star
