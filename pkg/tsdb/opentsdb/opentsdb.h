#pragma once

#include <string>

#include "base/http/client.h"
#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"

namespace lumeris::httpclient {
class Provider;
}

namespace lumeris::opentsdb {

struct OpenTsdbQuery;

/// What is kept for one data source until its settings change.
struct DatasourceInfo {
  http::Client HTTPClient;
  std::string URL;
};

/// The back end "opentsdb". The queries of a request travel as one, and OpenTSDB doesn't say which series belong to
/// which, so all are in the response of the first.
class Service final : public backend::QueryDataHandler {
 public:
  explicit Service(const httpclient::Provider& clients);

  /// Any failure fails the whole request.
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

 private:
  Result<data::Frames> ParseResponse(const http::Response& response) const;

  const log::Logger logger;
  backend::instancemgmt::InstanceManager<DatasourceInfo> im;
};

}  // namespace lumeris::opentsdb
