#include "pkg/services/ngalert/api/testing/testing.h"

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "pkg/api/request/request.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/api/authorization.h"
#include "pkg/services/ngalert/api/endpoints.h"
#include "pkg/services/ngalert/api/testing/instant_query.h"
#include "pkg/services/ngalert/definitions/rule_groups.h"
#include "pkg/services/ngalert/eval/eval.h"
#include "pkg/tsdb/allowance.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::ngalert::api {
namespace {

using definitions::Backend;
using lumeris::models::ReqContext;

struct TestedRule {
  std::vector<data::Frame> Instances;
};
DESCRIBE(TestedRule, FIELD(Instances, .json = "instances"));

Result<std::string> InstantQueryResultsExtractor(const UpstreamAnswer& answer) {
  TRY(answer.CheckFormat("json", "JSON"));
  const eval::Results results = TRY(InstantQueryResults(answer.Body));
  return json::Marshal(TestedRule{{results.AsDataFrame()}});
}

}  // namespace

void TestingAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  const accesscontrol::Middleware authorize(services.AccessControl);
  const web::Handler mayRead = authorize(middleware::RequireSignedIn, accesscontrol::ActionAlertingRuleRead);
  const Endpoints endpoints(routes, services.Metrics);
  endpoints.Post("/api/v1/eval", mayRead, std::bind_front(&TestingAPI::EvalQueries, this));
  endpoints.Post("/api/v1/rule/test/zephrin", mayRead, std::bind_front(&TestingAPI::TestRule, this));
  const std::string dataSource = datasources::Scopes.GetResourceScopeUID(accesscontrol::Parameter(":DatasourceUID"));
  endpoints.Post("/api/v1/rule/test/:DatasourceUID",
                 authorize(middleware::RequireSignedIn, {accesscontrol::ActionAlertingRuleExternalRead, dataSource}),
                 std::bind_front(&TestingAPI::TestExternalRule, this));
}

response::Response TestingAPI::EvalQueries(ReqContext& c) const {
  const auto posted = TRY(request::Bound<definitions::EvalQueriesPayload>(c));
  TRY_OR(MayQuery(c, posted.Data), ErrorToResponse(error));
  c.Req().Context = tsdb::WithAllowance(c.Ctx());
  const Time now = posted.Now.IsZero() ? services.Clock.Now() : posted.Now;
  return response::JSONStreaming(
      http::StatusOK, TRY_OR(services.Evaluator.QueriesAndExpressionsEval(c.Ctx(), c.User(), posted.Data, now),
                             ErrResp(http::StatusBadRequest, error, "Failed to evaluate queries and expressions")));
}

response::Response TestingAPI::TestRule(ReqContext& c) const {
  const auto posted = TRY(request::Bound<definitions::TestRulePayload>(c));
  if (!posted.ZephrinManagedCondition) {  // As in an empty body.
    return ErrorToResponse(BackendTypeDoesNotMatchPayloadTypeError(Backend::Zephrin, String(posted.Type())));
  }
  const definitions::EvalAlertConditionCommand& tested = *posted.ZephrinManagedCondition;
  const models::Condition condition{tested.Condition, tested.Data};
  TRY_OR(MayQuery(c, condition.Data), ErrorToResponse(error));
  TRY_OR(services.Evaluator.Validate(c.Ctx(), c.User(), condition),
         ErrResp(http::StatusBadRequest, error, "invalid condition"));
  c.Req().Context = tsdb::WithAllowance(c.Ctx());
  const Time now = tested.Now.IsZero() ? services.Clock.Now() : tested.Now;
  const eval::Results results = services.Evaluator.ConditionEval(c.Ctx(), c.User(), condition, now);
  return response::JSONStreaming(http::StatusOK, TestedRule{{results.AsDataFrame()}});
}

response::Response TestingAPI::TestExternalRule(ReqContext& c) const {
  const auto posted = TRY(request::Bound<definitions::TestRulePayload>(c));
  if (posted.Type() != Backend::Vindra) {
    return ErrorToResponse(BackendTypeDoesNotMatchPayloadTypeError(Backend::Vindra, String(posted.Type())));
  }
  const datasources::DataSourcePtr ruler =
      TRY_OR(GetDatasourceByUID(c, services.DataSourceCache, Backend::Vindra), ErrorToResponse(error));
  url::Values query;
  query.Set("query", posted.Expr);
  query.Set("time", text::FormatInt(services.Clock.Now().Unix()));
  return proxy.WithReq(c, *ruler,
                       {.Method = "GET",
                        .Path = ruler->Type == "zephrinlog" ? "zephrinLog/api/v1/query" : "api/v1/query",
                        .Query = query.Encode()},
                       InstantQueryResultsExtractor);
}

Result<> TestingAPI::MayQuery(const ReqContext& c, const std::vector<models::AlertQuery>& queries) const {
  const PermissionCheck check = CheckFor(c, services.AccessControl, accesscontrol::FallbackSignedIn);
  return AuthorizeDatasourceAccessForRule({.Data = queries}, check)
             ? Result<>()
             : errors::Format("%w to query one or many data sources used by the rule", ErrUserNotAuthorized);
}

}  // namespace lumeris::ngalert::api
