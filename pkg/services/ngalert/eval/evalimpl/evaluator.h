#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/eval/eval.h"

// clang-format off
namespace lumeris {
namespace datasources { class CacheService; struct DataSource; }
namespace expr { class Service; struct Request; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::ngalert::eval {

/// Reads the data sources anew for each evaluation. While the console's database is away, it goes on with them as they
/// were read last.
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
                                              const PreparedCondition& condition, const Time& now);
  lumeris::Result<backend::QueryDataResponse> Execute(const Context& ctx, const user::SignedInUser& user,
                                                      const PreparedCondition& condition, const Time& now);

  /// Waits for the database until `limited` ends if the data source has been read before, else until `ctx` does.
  lumeris::Result<std::shared_ptr<const datasources::DataSource>> ReadDataSource(const Context& ctx,
                                                                                 const Context& limited,
                                                                                 const user::SignedInUser& user,
                                                                                 const std::string& uid);

  const Dependencies dependencies;
  const log::Logger logger = log::New("ngalert");
  std::mutex mutex;
  /// The data sources as they were read last, by organisation and uid.
  std::map<std::pair<int64_t, std::string>, std::shared_ptr<const datasources::DataSource>> lastRead;
};

}  // namespace lumeris::ngalert::eval
