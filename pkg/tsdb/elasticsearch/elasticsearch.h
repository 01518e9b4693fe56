#pragma once

#include "pkg/tsdb/elasticsearch/settings.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"

namespace lumeris::elasticsearch {

inline constexpr errors::Named ErrEndOfLife{
    "support for elasticsearch versions after their end-of-life (currently versions < 7.10) was removed"};
inline constexpr errors::Named ErrNoQueries{"query contains no queries"};
inline constexpr errors::Named ErrNothingAsked{"invalid query, missing metrics and aggregations"};

/// The back end "elasticsearch". All queries of a request go out as one multi-search, over the time range of the first.
class Service final : public backend::QueryDataHandler {
 public:
  explicit Service(const httpclient::Provider& httpClientProvider);

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

 private:
  const httpclient::Provider& httpClientProvider;
  backend::instancemgmt::InstanceManager<const es::DatasourceInfo> instances;
};

}  // namespace lumeris::elasticsearch
