/*
 * Runs the queries and expressions of alert rules and turns what comes back, or the failure, into
 * results. Evaluation and validation both go through `BuildRequest`, which finds the data source
 * of every query. `Execute` then has the expression service run the request within the evaluation
 * timeout and makes errors of exceptions, while `Validate` stops at building the pipeline.
 * `ConditionEval` hands the response on to `ReadResults`. Evaluations that run at the same time
 * share `lastRead`, which the mutex guards.
 */
#include "pkg/services/ngalert/eval/evalimpl/evaluator.h"

#include <algorithm>

#include "base/errors/guard.h"
#include "base/tasks/clock.h"
#include "pkg/expr/data_source.h"
#include "pkg/expr/nodes.h"
#include "pkg/expr/service.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/ngalert/eval/evalimpl/results.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::eval {
namespace {

/// How long one evaluation waits for the console's database before it takes its data sources as they were read last.
constexpr Duration DatabaseTime = 5s;

datasources::DataSourcePtr ExpressionDataSource() {
  static const auto source =
      std::make_shared<const datasources::DataSource>(datasources::DataSource{.Id = expr::DatasourceID,
                                                                              .Name = std::string(expr::DatasourceUID),
                                                                              .Type = std::string(expr::DatasourceUID),
                                                                              .JsonData = simplejson::New(),
                                                                              .Uid = std::string(expr::DatasourceUID)});
  return source;
}

/// For a `QueryError`, alerts name the data source and say why it failed. So only a missing data source makes one: all
/// other failures are the console's own, such as an unreachable database.
lumeris::Error BuildFailure(const std::string& refID, const lumeris::Error& error) {
  const bool isGone = error.Is(datasources::DataSourceNotFoundError);
  // The text is the same either way; callers tell the cases apart by whether they find a
  // `QueryError` inside.
  return errors::New(text::Format("failed to build query '%s': %s", refID, error),
                     isGone ? errors::Of(expr::QueryError{refID, error}) : error);
}

}  // namespace

// Asks anew each time and keeps what it gets in `lastRead`. When the read fails for another reason
// than a missing data source, the kept one stands in, and the failure reaches the caller only if
// there is none.
lumeris::Result<datasources::DataSourcePtr> EvaluatorImpl::ReadDataSource(const Context& ctx, const Context& limited,
                                                                          const user::SignedInUser& user,
                                                                          const std::string& uid) {
  const std::pair key(user.OrgID, uid);
  std::unique_lock lock(mutex);
  const bool wasRead = lastRead.contains(key);
  // Not held during the read, so that a slow database doesn't make other evaluations queue here.
  // They may change `lastRead` meanwhile, hence the new search for the key below.
  lock.unlock();
  lumeris::Result<datasources::DataSourcePtr> read =
      dependencies.DataSourceCache.GetDatasourceByUID(wasRead ? limited : ctx, uid, user, true);
  lock.lock();
  if (read) {
    lastRead[key] = *read;
  } else if (read.Is(datasources::DataSourceNotFoundError)) {
    // Otherwise a deleted data source would be back as soon as the database fails.
    lastRead.erase(key);
  } else if (const auto last = lastRead.find(key); last != lastRead.end()) {
    return last->second;
  }
  return read;
}

lumeris::Result<expr::Request> EvaluatorImpl::BuildRequest(const Context& ctx, const user::SignedInUser& user,
                                                           const PreparedCondition& condition, const Time& now) {
  if (condition.Failure) {
    return *condition.Failure;
  }
  expr::Request request{.OrgId = user.OrgID, .Headers = {{"FromAlert", "true"}, {"X-Cache-Skip", "true"}}};
  // Begun once, before the loop, so known data sources share the five seconds: three of them wait
  // 5 s for a hanging database, not 15 s.
  const CancelScope limited = ctx.WithTimeout(DatabaseTime);
  std::map<std::string_view, datasources::DataSourcePtr> sources;
  for (const models::AlertQuery& query : condition.Queries) {
    // Null at the first sight of a uid, so queries with the same data source cause one read and
    // share the object.
    datasources::DataSourcePtr& source = sources[query.DatasourceUID];
    if (!source) {
      source = query.IsExpression()
                   ? ExpressionDataSource()
                   : TRY_OR(ReadDataSource(ctx, limited, user, query.DatasourceUID), BuildFailure(query.RefID, error));
    }
    // The offsets count back from `now`: From 10min and To 0s give the last ten minutes.
    request.Queries.push_back(
        {.RefID = query.RefID,
         .QueryType = query.QueryType,
         .TimeRange = {.From = now - query.RelativeTimeRange.From, .To = now - query.RelativeTimeRange.To},
         .DataSource = source,
         .JSON = query.Model.Text,
         .QueryEnricher = nullptr});
  }
  return request;
}

lumeris::Result<backend::QueryDataResponse> EvaluatorImpl::Execute(const Context& ctx, const user::SignedInUser& user,
                                                                   const PreparedCondition& condition,
                                                                   const Time& now) {
  // Covers the reading of the data sources as well as the queries.
  const CancelScope limited = ctx.WithTimeout(dependencies.Cfg.UnifiedAlerting.EvaluationTimeout);
  backend::QueryDataResponse response;
  const lumeris::Result<> outcome = errors::Guard([&]() -> lumeris::Result<> {
    const expr::Request request = TRY(BuildRequest(limited, user, condition, now));
    response = TRY(dependencies.ExpressionService.TransformData(limited, request));
    return {};
  });
  if (outcome) {
    return response;
  }
  lumeris::Error error = outcome.Err();
  // What was thrown goes to the log alone; the caller gets a general text.
  if (const auto* caught = error.Payload<errors::Caught>()) {
    logger.FromContext(ctx).Error("alert rule panic", "error", caught->Reason, "stack", caught->Stack);
    error = errors::New("alert rule panic; please check the logs for the full stack");
  }
  return errors::Format("failed to execute conditions: %w", error);
}

Results EvaluatorImpl::ConditionEval(const Context& ctx, const user::SignedInUser& user,
                                     const PreparedCondition& condition, const Time& now) {
  const Instant start = dependencies.Clock.Monotonic();
  const lumeris::Result<backend::QueryDataResponse> answer = Execute(ctx, user, condition, now);
  // A failure becomes a single result, so callers get it in the same form as a state.
  Results results =
      answer.Ok() ? ReadResults(*answer, condition) : Results{{.State = State::Error, .Error = answer.Err()}};
  // Measured on the clock and not from `now`, which may lie before the real start.
  const Duration duration = dependencies.Clock.Since(start);
  for (Result& result : results) {
    result.EvaluatedAt = now;
    result.EvaluationDuration = duration;
  }
  return results;
}

lumeris::Result<backend::QueryDataResponse> EvaluatorImpl::QueriesAndExpressionsEval(
    const Context& ctx, const user::SignedInUser& user, const std::vector<models::AlertQuery>& queries,
    const Time& now) {
  // No condition is named, as the whole response is returned and nothing is judged.
  return Execute(ctx, user, models::Condition{.Condition = {}, .Data = queries}, now);
}

lumeris::Result<> EvaluatorImpl::Validate(const Context& ctx, const user::SignedInUser& user,
                                          const models::Condition& condition) {
  if (condition.Data.empty()) {
    return errors::New("expression list is empty. must be at least 1 expression");
  }
  if (condition.Condition.empty()) {
    return errors::New("condition must not be empty");
  }
  // Reads the data sources and links the nodes, which finds missing ones and bad references, but
  // runs no query.
  const expr::DataPipeline pipeline =
      TRY(expr::BuildPipeline(TRY(BuildRequest(ctx, user, condition, dependencies.Clock.Now()))));
  std::vector<std::string_view> refIDs;
  for (const expr::Node& node : pipeline) {
    refIDs.push_back(node.RefID);
  }
  if (std::ranges::find(refIDs, condition.Condition) == refIDs.end()) {
    return errors::Format("condition %s does not exist, must be one of %v", condition.Condition, refIDs);
  }
  return {};
}

}  // namespace lumeris::ngalert::eval
