#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/alerting/eval_context.h"

// clang-format off
namespace lumeris {
namespace datasources { class DataSourceService; }
namespace legacydata { class RequestHandler; }
namespace models { class PluginRequestValidator; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::alerting {

/// Where conditions get their data.
struct ConditionServices {
  datasources::DataSourceService& DataSources;
  const models::PluginRequestValidator& RequestValidator;
  legacydata::RequestHandler& Requests;
  tasks::Clock& Clock;
};

struct ConditionResult {
  bool Firing = false;
  bool NoDataFound = false;
  std::string Operator;  ///< Joins it to the conditions before it: "or", or anything else for and.
  std::vector<EvalMatch> EvalMatches;
  std::vector<EvalMatch> AllMatches;
};

/// A part of a rule. It never changes, and may be evaluated by several tasks at once.
class Condition {
 public:
  virtual ~Condition() = default;

  /// Changes nothing of the evaluation but its `Logs`.
  virtual Result<ConditionResult> Eval(const Context& ctx, EvalContext& evaluation,
                                       const ConditionServices& services) const = 0;
};

/// Reads one of an alert's "conditions", whose place in that list is `index`.
using ConditionFactory = Result<std::unique_ptr<const Condition>> (*)(const simplejson::Json& model, int64_t index);

/// The kinds of conditions by their "type".
using ConditionFactories = std::map<std::string, ConditionFactory, std::less<>>;

}  // namespace lumeris::alerting
