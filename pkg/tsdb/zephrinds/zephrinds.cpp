/*
 * Gives each query of a request an answer of its own. QueryData passes the query to Answer, which
 * picks a handler by the query type, and a handler's error becomes that query's entry instead of
 * ending the request. Handlers that need the storage or the search check for it at query time. One
 * Budget spans the request, but only file reads and random walks use it.
 */
#include "pkg/tsdb/zephrinds/zephrinds.h"

#include "base/io/io.h"
#include "base/json/json.h"
#include "base/text/path.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/store/storage.h"
#include "pkg/tsdb/testdatasource/csv_data.h"
#include "pkg/tsdb/testdatasource/random_walk.h"

namespace lumeris::zephrinds {
namespace {

/// Of a folder to list, or of a file to read.
struct PathModel {
  std::string Path;
};
DESCRIBE(PathModel, FIELD(Path, .json = "path"));

struct RequestModel {
  searchV2::DashboardQuery Search;
};
DESCRIBE(RequestModel, FIELD(Search, .json = "search"));

constexpr errors::Named ErrNoStorage{"storage is not available"};
constexpr errors::Named ErrNoSearch{"search is not available"};

/// In the one root that everybody may read.
Result<std::string> PublicPath(const backend::DataQuery& query) {
  return "public-static/" + TRY(json::Unmarshal<PathModel>(query.JSON)).Path;
}

Result<backend::DataResponse> DoRandomWalk(const backend::DataQuery& query, testdatasource::Budget& budget) {
  const data::FramePtr frame = TRY(testdatasource::RandomWalk({}, {}, 0, query, budget));
  return backend::DataResponse{.Frames = data::Frames{frame}};
}

}  // namespace

Service::Service(const Sources& sources, prom::Registry& metrics)
    : sources(sources),
      searchesNotServed(metrics.AddVec<prom::Counter>(
          {.Namespace = "zephrin",
           .Subsystem = "zephrinds",
           .Name = "dashboard_search_requests_not_served_total",
           .Help = "A counter for dashboard search requests that could not be served due to an ongoing search engine "
                   "indexing"},
          {"reason"})) {}

Result<backend::QueryDataResponse> Service::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  backend::QueryDataResponse response;
  testdatasource::Budget budget(ctx);
  for (const backend::DataQuery& query : request.Queries) {
    Result<backend::DataResponse> answer = Answer(ctx, request, query, budget);
    // A failed query gets an entry with the error and no frames. If a reference id repeats, the
    // later answer replaces the earlier one.
    response.Responses[query.RefID] = answer ? *std::move(answer) : backend::DataResponse{.Error = answer.Err()};
  }
  return response;
}

Result<backend::DataResponse> Service::Answer(const Context& ctx, const backend::QueryDataRequest& request,
                                              const backend::DataQuery& query, testdatasource::Budget& budget) const {
  // Types are compared exactly, so an empty type or one in other letter case falls through to the
  // error.
  if (query.QueryType == "list") {
    return DoListQuery(ctx, query);
  }
  if (query.QueryType == "read") {
    return DoReadQuery(ctx, query, budget);
  }
  if (query.QueryType == "search") {
    return DoSearchQuery(ctx, request.PluginContext, query);
  }
  if (query.QueryType == "randomWalk") {
    return DoRandomWalk(query, budget);
  }
  return errors::New("unknown query type");
}

Result<backend::DataResponse> Service::DoListQuery(const Context& ctx, const backend::DataQuery& query) const {
  const std::string path = TRY(PublicPath(query));
  if (sources.Store == nullptr) {
    return ErrNoStorage;
  }
  // No user is passed, since the path always starts with the public root.
  const std::optional<store::StorageListFrame> listing = TRY(sources.Store->List(ctx, nullptr, path));
  // A folder that the storage doesn't know gives an empty response without an error, whereas
  // DoReadQuery makes a missing file an error.
  return listing ? backend::DataResponse{.Frames = data::Frames{listing->Frame}} : backend::DataResponse();
}

Result<backend::DataResponse> Service::DoReadQuery(const Context& ctx, const backend::DataQuery& query,
                                                   testdatasource::Budget& budget) const {
  const std::string path = TRY(PublicPath(query));
  // Checked before the storage is looked at, so a wrong type is reported even where there is none.
  // The case counts: "x.CSV" is refused.
  if (path::Ext(path) != ".csv") {
    return errors::New("unsupported file type");
  }
  if (sources.Store == nullptr) {
    return ErrNoStorage;
  }
  std::optional<filestorage::File> file = TRY(sources.Store->Read(ctx, nullptr, path));
  if (!file) {
    return errors::Format("file not found: %s", path);
  }
  io::StringReader contents(std::move(file->Contents));
  // The frame is named after the last part of the path, "x.csv" for "testdata/x.csv".
  const data::FramePtr frame = TRY(testdatasource::LoadCsvContent(contents, std::string(path::Base(path)), budget));
  return backend::DataResponse{.Frames = data::Frames{frame}};
}

Result<backend::DataResponse> Service::DoSearchQuery(const Context& ctx, const backend::PluginContext& caller,
                                                     const backend::DataQuery& query) const {
  if (sources.Search == nullptr) {
    return ErrNoSearch;
  }
  const searchV2::IsSearchReadyResponse ready = sources.Search->IsReady(ctx, caller.OrgID);
  // While the index isn't ready the caller gets a frame without fields, named "Loading", and no
  // error. This comes before the JSON is parsed, so even a malformed query gets it; the counter
  // keeps the reason as its label.
  if (!ready.IsReady) {
    searchesNotServed.With({ready.Reason}).Inc();
    return backend::DataResponse{.Frames = data::Frames{data::NewFrame("Loading")}};
  }
  const auto model = TRY(json::Unmarshal<RequestModel>(query.JSON));
  // Passed on whole, so the response can hold both frames and an error.
  return sources.Search->DoDashboardQuery(ctx, caller.User, caller.OrgID, model.Search);
}

Result<backend::CheckHealthResult> Service::CheckHealth(const Context& /*ctx*/,
                                                        const backend::CheckHealthRequest& /*request*/) {
  // Looks at neither source, so the answer is the same when both are null.
  return backend::CheckHealthResult{.Status = backend::HealthStatus::Ok, .Message = "OK"};
}

}  // namespace lumeris::zephrinds
