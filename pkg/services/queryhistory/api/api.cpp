#include "pkg/services/queryhistory/api/api.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/queryhistory/service.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/legacydata/time_range.h"
#include "pkg/util/shortid.h"

namespace lumeris::queryhistory::api {
namespace {

struct QueryHistoryResponse {
  QueryHistoryDTO Result;
};
DESCRIBE(QueryHistoryResponse, FIELD(Result, .json = "result"));

struct QueryHistorySearchResponse {
  QueryHistorySearchResult Result;
};
DESCRIBE(QueryHistorySearchResponse, FIELD(Result, .json = "result"));

struct QueryHistoryDeleteQueryResponse {
  int64_t ID = 0;
  std::string Message;
};
DESCRIBE(QueryHistoryDeleteQueryResponse, FIELD(ID, .json = "id"), FIELD(Message, .json = "message"));

struct QueryHistoryMigrationResponse {
  std::string Message;
  int64_t TotalCount = 0;
  int64_t StarredCount = 0;
};
DESCRIBE(QueryHistoryMigrationResponse, FIELD(Message, .json = "message"), FIELD(TotalCount, .json = "totalCount"),
         FIELD(StarredCount, .json = "starredCount"));

/// The entry that the route names.
response::OrAnswer<std::string> EntryUID(const models::ReqContext& c) {
  const std::string& uid = request::Param(c, ":uid");
  if (!util::IsValidShortUID(uid)) {
    return response::Error(http::StatusNotFound, "Query in query history not found");
  }
  return uid;
}

/// Strangers have the user id of API keys, and would read what those have asked. So has the browser of their pictures,
/// which counts as signed in.
void RequireOwnHistory(models::ReqContext& c) {
  middleware::RequireSignedInNoAnonymous(c);
  if (!c.Resp().Written() && !c.HasUniqueId()) {
    middleware::NotAuthorized(c);
  }
}

}  // namespace

void QueryHistoryAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  if (!services.Cfg.QueryHistoryEnabled) {
    return;
  }
  routes.Group(
      "/api/query-history",
      [this](routing::RouteRegister& entries) {
        entries.Post("/", Wrap(this, &QueryHistoryAPI::Create));
        entries.Get("/", Wrap(this, &QueryHistoryAPI::Search));
        entries.Delete("/:uid", Wrap(this, &QueryHistoryAPI::Delete));
        entries.Post("/star/:uid", Wrap(this, &QueryHistoryAPI::Star));
        entries.Delete("/star/:uid", Wrap(this, &QueryHistoryAPI::Unstar));
        entries.Patch("/:uid", Wrap(this, &QueryHistoryAPI::PatchComment));
        entries.Post("/migrate", Wrap(this, &QueryHistoryAPI::Migrate));
      },
      RequireOwnHistory);
}

response::Response QueryHistoryAPI::Create(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<CreateQueryInQueryHistoryCommand>(c));
  QueryHistoryDTO created = TRY_OR(services.QueryHistory.CreateQueryInQueryHistory(c.Ctx(), c.User(), command),
                                   response::For(error, "Failed to create query history"));
  return response::JSON(http::StatusOK, QueryHistoryResponse{std::move(created)});
}

response::Response QueryHistoryAPI::Search(models::ReqContext& c) const {
  const legacydata::DataTimeRange range = legacydata::NewDataTimeRange(c.Query("from"), c.Query("to"), services.Clock);
  const SearchInQueryHistoryQuery query{.DatasourceUIDs = c.QueryStrings("datasourceUid"),
                                        .SearchString = c.Query("searchString"),
                                        .OnlyStarred = c.QueryBool("onlyStarred"),
                                        .Sort = c.Query("sort"),
                                        .Page = c.QueryInt("page"),
                                        .Limit = c.QueryInt("limit"),
                                        .From = range.GetFromAsSecondsEpoch(),
                                        .To = range.GetToAsSecondsEpoch()};
  QueryHistorySearchResult found = TRY_OR(services.QueryHistory.SearchInQueryHistory(c.Ctx(), c.User(), query),
                                          response::For(error, "Failed to get query history"));
  return response::JSON(http::StatusOK, QueryHistorySearchResponse{std::move(found)});
}

response::Response QueryHistoryAPI::Delete(models::ReqContext& c) const {
  const std::string uid = TRY(EntryUID(c));
  const int64_t deleted = TRY_OR(services.QueryHistory.DeleteQueryFromQueryHistory(c.Ctx(), c.User(), uid),
                                 response::For(error, "Failed to delete query from query history"));
  return response::JSON(http::StatusOK, QueryHistoryDeleteQueryResponse{deleted, "Query deleted"});
}

response::Response QueryHistoryAPI::PatchComment(models::ReqContext& c) const {
  const std::string uid = TRY(EntryUID(c));
  const auto command = TRY(request::Bound<PatchQueryCommentInQueryHistoryCommand>(c));
  QueryHistoryDTO changed =
      TRY_OR(services.QueryHistory.PatchQueryCommentInQueryHistory(c.Ctx(), c.User(), uid, command),
             response::For(error, "Failed to update comment of query in query history"));
  return response::JSON(http::StatusOK, QueryHistoryResponse{std::move(changed)});
}

response::Response QueryHistoryAPI::Star(models::ReqContext& c) const {
  const std::string uid = TRY(EntryUID(c));
  QueryHistoryDTO starred = TRY_OR(services.QueryHistory.StarQueryInQueryHistory(c.Ctx(), c.User(), uid),
                                   response::For(error, "Failed to star query in query history"));
  return response::JSON(http::StatusOK, QueryHistoryResponse{std::move(starred)});
}

response::Response QueryHistoryAPI::Unstar(models::ReqContext& c) const {
  const std::string uid = TRY(EntryUID(c));
  QueryHistoryDTO unstarred = TRY_OR(services.QueryHistory.UnstarQueryInQueryHistory(c.Ctx(), c.User(), uid),
                                     response::For(error, "Failed to unstar query in query history"));
  return response::JSON(http::StatusOK, QueryHistoryResponse{std::move(unstarred)});
}

response::Response QueryHistoryAPI::Migrate(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<MigrateQueriesToQueryHistoryCommand>(c));
  const MigratedQueries migrated =
      TRY_OR(services.QueryHistory.MigrateQueriesToQueryHistory(c.Ctx(), c.User(), command),
             response::For(error, "Failed to migrate query history"));
  return response::JSON(http::StatusOK, QueryHistoryMigrationResponse{"Query history successfully migrated",
                                                                      migrated.TotalCount, migrated.StarredCount});
}

}  // namespace lumeris::queryhistory::api
