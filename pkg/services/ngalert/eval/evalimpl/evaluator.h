#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/eval/eval.h"

// clang-format off
namespace lumeris {
namespace datasources { class CacheService; }
namespace expr { class Service; struct Request; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::ngalert::eval {

class EvaluatorImpl final : public Evaluator {
 public:
  struct Dependencies {
    const setting::Cfg& Cfg;
    datasources::CacheService& DataSourceCache;
    const expr::Service& ExpressionService;
    const tasks::Clock& Clock;
  };

  explicit EvaluatorImpl(const Dependencies& dependencies) : dependencies(dependencies) {}

  Results ConditionEval(const Context& ctx, const user::SignedInUser& user, const PreparedCondition& condition,
                        const Time& now) override;
  lumeris::Result<backend::QueryDataResponse> QueriesAndExpressionsEval(const Context& ctx,
                                                                        const user::SignedInUser& user,
                                                                        const std::vector<models::AlertQuery>& queries,
                                                                        const Time& now) override;
  lumeris::Result<> Validate(const Context& ctx, const user::SignedInUser& user,
                             const models::Condition& condition) override;

 private:
  lumeris::Result<expr::Request> BuildRequest(const Context& ctx, const user::SignedInUser& user,
                                              const PreparedCondition& condition, const Time& now) const;
  lumeris::Result<backend::QueryDataResponse> Execute(const Context& ctx, const user::SignedInUser& user,
                                                      const PreparedCondition& condition, const Time& now) const;

  const Dependencies dependencies;
  const log::Logger logger = log::New("ngalert");
};

}  // namespace lumeris::ngalert::eval
