#pragma once

#include "base/prom/registry.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/diagnostics.h"

namespace lumeris::searchV2 {
class SearchService;
}
namespace lumeris::store {
class StorageService;
}
namespace lumeris::testdatasource {
class Budget;
}

namespace lumeris::zephrinds {

/// Where the console's content is. These services are built after the plug-ins, and so after the back end: the wiring
/// fills in each before the server takes requests. Null is for one that the server doesn't have.
struct Sources {
  searchV2::SearchService* Search = nullptr;
  store::StorageService* Store = nullptr;
};

/// The back end of the console's own data source, "zephrin". By the type of the query it answers with the listing of a
/// folder of the public static files ("list"), a CSV file from there ("read"), a search in the dashboards ("search") or
/// made-up data ("randomWalk").
class Service final : public backend::QueryDataHandler, public backend::CheckHealthHandler {
 public:
  /// Both must outlive the service.
  Service(const Sources& sources, prom::Registry& metrics);

  /// Never fails as a whole.
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

  Result<backend::CheckHealthResult> CheckHealth(const Context& ctx,
                                                 const backend::CheckHealthRequest& request) override;

 private:
  // What goes wrong here is the error of the query's response.
  Result<backend::DataResponse> Answer(const Context& ctx, const backend::QueryDataRequest& request,
                                       const backend::DataQuery& query, testdatasource::Budget& budget) const;
  Result<backend::DataResponse> DoListQuery(const Context& ctx, const backend::DataQuery& query) const;
  Result<backend::DataResponse> DoReadQuery(const Context& ctx, const backend::DataQuery& query,
                                            testdatasource::Budget& budget) const;
  Result<backend::DataResponse> DoSearchQuery(const Context& ctx, const backend::PluginContext& caller,
                                              const backend::DataQuery& query) const;

  const Sources& sources;
  prom::CounterVec& searchesNotServed;
};

}  // namespace lumeris::zephrinds
