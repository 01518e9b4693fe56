#pragma once

#include "pkg/registry/registry.h"
#include "pkg/services/searchV2/searchimpl/loader.h"
#include "pkg/services/searchV2/searchimpl/search_index.h"
#include "pkg/services/searchV2/searchimpl/usage.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class Service; }
namespace setting { struct Cfg; }
namespace sqlstore { class Store; }
namespace user { struct SignedInUser; }
}  // namespace lumeris
// clang-format on

namespace lumeris::searchV2 {

/// The search in the organisations' indexes, which show each user only what he may read. It runs while the toggle
/// "panelTitleSearch" is on.
class StandardSearchService final : public SearchService,
                                    public registry::BackgroundService,
                                    public registry::CanBeDisabled {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    sqlstore::Store& SQLStore;
    store::EntityEventsService& Events;
    accesscontrol::Service& AccessService;
    tracing::Tracer& Tracer;
    const featuremgmt::FeatureToggles& Features;
    tasks::Clock& Clock;
    prom::Registry& Metrics;
  };

  explicit StandardSearchService(const Services& services);

  bool IsDisabled() const override;

  /// Returns as soon as the indexes are being built.
  Result<> Run(const Context& ctx) override;

  void TriggerReIndex() override { index.TriggerReIndex(); }

  IsSearchReadyResponse IsReady(const Context& ctx, int64_t orgID) override;

  backend::DataResponse DoDashboardQuery(const Context& ctx, const std::optional<backend::User>& user, int64_t orgID,
                                         const DashboardQuery& query) override;

  /// Counts a request that came before the index was ready.
  void CountNotServed(const std::string& reason) const { metrics.RequestsNotServed.With({reason}).Inc(); }

  /// For a user whose permissions are loaded.
  Result<data::Frames> Search(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                              const DashboardQuery& query);

 private:
  Result<user::SignedInUser> GetUser(const Context& ctx, const backend::User& caller, int64_t orgID) const;
  Result<user::SignedInUser> FindUser(const Context& ctx, const backend::User& caller, int64_t orgID) const;

  /// Counts a failure under its reason, and hands it on.
  template <class T>
  Result<T> Counted(Result<T> outcome, const char* reason) const;

  const Services services;
  const log::Logger logger = log::New("searchV2");
  const SearchMetrics metrics;
  const std::unique_ptr<DashboardLoader> loader;
  SearchIndex index;
};

}  // namespace lumeris::searchV2
