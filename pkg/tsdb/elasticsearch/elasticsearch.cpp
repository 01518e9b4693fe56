/*
 * Takes a request through its stages: fetch the settings, check the version, check that there are
 * queries, open a client, then parse, search and read the answers. A failure in one of these
 * stages ends the request with that error, while a query without metrics and groupings gets an
 * error of its own in the response.
 */
#include "pkg/tsdb/elasticsearch/elasticsearch.h"

#include "pkg/tsdb/elasticsearch/response_parser.h"
#include "pkg/tsdb/elasticsearch/search.h"

namespace lumeris::elasticsearch {
namespace {

// A pre-release such as 7.10.0-rc1 sorts below this and is refused.
const semver::Version& OldestVersion() {
  static const semver::Version version{{7, 10, 0}};
  return version;
}

Result<backend::QueryDataResponse> ExecuteTimeSeriesQuery(const Context& ctx, const es::Client& client,
                                                          const std::vector<backend::DataQuery>& dataQueries) {
  std::vector<Query> queries = TRY(ParseQueries(dataQueries));
  // `front` needs at least one query, which `QueryData` has made sure of.
  const std::vector<es::SearchRequest> searches = TRY(BuildSearches(client, queries, dataQueries.front().TimeRange));
  const es::MultiSearchResponse answers = TRY(client.ExecuteMultisearch(ctx, searches));
  backend::QueryDataResponse response = TRY(GetTimeSeries(answers, queries));
  for (const Query& query : queries) {
    if (!HasMetricsOrAggregations(query)) {
      // Set after the answers are read, so it replaces whatever entry they left for this query.
      response.Responses[query.RefID] = {.Error = ErrNothingAsked};
    }
  }
  return response;
}

}  // namespace

Service::Service(const httpclient::Provider& httpClientProvider)
    : httpClientProvider(httpClientProvider),
      instances(backend::datasource::NewInstanceManager<const es::DatasourceInfo>(NewDatasourceInfo)) {
  log::New("tsdb.elasticsearch").Debug("initializing");
}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  const std::shared_ptr<const es::DatasourceInfo> ds = TRY(instances.Get(ctx, request.PluginContext));
  if (ds->ESVersion < OldestVersion()) {
    return ErrEndOfLife;
  }
  if (request.Queries.empty()) {
    return ErrNoQueries;
  }
  // The client refers to `*ds`; the shared pointer held here keeps the settings alive until the
  // queries are done.
  const es::Client client = TRY(es::OpenClient(httpClientProvider, *ds, request.Queries.front().TimeRange));
  return ExecuteTimeSeriesQuery(ctx, client, request.Queries);
}

}  // namespace lumeris::elasticsearch
