#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/semver/version.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/log/log.h"
#include "pkg/tsdb/elasticsearch/client/search_response.h"
#include "pkg/tsdb/intervalv2/intervalv2.h"

/// The way to the server: which indices to search, and the multi-search that carries all queries of a request.
namespace lumeris::es {

/// The settings of one data source.
struct DatasourceInfo {
  int64_t ID = 0;
  httpclient::Options HTTPClientOpts;
  std::string URL;
  std::string Database;  ///< The name of an index, or with an interval a pattern for the names; see `GetIndices`.
  semver::Version ESVersion;
  std::string TimeField;
  std::string Interval;      ///< Of the indices.
  std::string TimeInterval;  ///< The least between two points; beats what a query asks for.
  int64_t MaxConcurrentShardRequests = 0;
  bool IncludeFrozen = false;
  bool XPack = false;
};

struct SearchRequest {
  intervalv2::Interval Interval;  ///< What "$__interval_ms" and "$__interval" in the body become.
  std::string Body;               ///< JSON.
};

/// For one request of one data source, whose settings and HTTP clients must outlive it.
class Client {
 public:
  Client(const httpclient::Provider& clients, const DatasourceInfo& ds, std::vector<std::string> indices);

  const std::string& GetTimeField() const { return ds.TimeField; }

  /// The data source's own interval, else the query's, else five seconds.
  Result<Duration> GetMinInterval(std::string_view queryInterval) const;

  /// From now on answers carry a record of the exchange.
  void EnableDebug() { debugEnabled = true; }

  /// Sends all searches in one call. The answers come in their order; one that failed says so itself.
  Result<MultiSearchResponse> ExecuteMultisearch(const Context& ctx, const std::vector<SearchRequest>& searches) const;

 private:
  Result<std::string> EncodeBatchRequests(const std::vector<SearchRequest>& searches) const;
  Result<http::Request> NewRequest(const Context& ctx, std::string body) const;

  const httpclient::Provider& clients;
  const DatasourceInfo& ds;
  const std::vector<std::string> indices;
  const log::Logger logger;
  bool debugEnabled = false;
};

/// All searches of the client cover the indices of this time range.
Result<Client> OpenClient(const httpclient::Provider& clients, const DatasourceInfo& ds,
                          const backend::TimeRange& range);

}  // namespace lumeris::es
