#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/time/time.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "plugin-sdk/data/labels.h"

namespace lumeris::backend {
struct QueryDataResponse;
}
namespace lumeris::data {
struct Frame;
}
namespace lumeris::user {
struct SignedInUser;
}

/// Evaluates the conditions of rules. In this namespace `Result` is what an evaluation says of a series; the general
/// one is `lumeris::Result`.
namespace lumeris::ngalert::eval {

/// Of a series after an evaluation, and of an alert. An evaluation never says `Pending`.
enum class State : uint8_t { Normal, Alerting, Pending, NoData, Error };

/// "Normal", "Alerting", "Pending", "NoData" or "Error".
std::string_view String(State state);

/// A number that an evaluation saw.
struct NumberValueCapture {
  std::string Var;  ///< The reference id of its query or expression.
  data::Labels Labels;
  std::optional<double> Value;
};

/// What an evaluation says of one series.
struct Result {
  data::Labels Instance;  ///< Those of the series; empty where the result belongs to none.
  eval::State State = State::Normal;
  std::optional<lumeris::Error> Error;
  Time EvaluatedAt;               ///< The time that was asked for.
  Duration EvaluationDuration{};  ///< How long the evaluation took.
  std::string EvaluationString;   ///< The numbers behind it, for people.
  std::map<std::string, NumberValueCapture> Values;
};

struct Results : std::vector<Result> {
  using vector::vector;

  bool HasErrors() const;

  /// A row for each result and a column for each label, then "State" and "Info".
  data::Frame AsDataFrame() const;
};

/// A condition whose models have been read, ready for any number of evaluations. Made once for each version of a rule;
/// any number of tasks share it. A fault in a model shows in the results.
struct PreparedCondition {
  PreparedCondition(const models::Condition& condition);

  std::string RefID;                        ///< That of the query or expression that decides.
  std::vector<models::AlertQuery> Queries;  ///< Their models in the form in which they are sent.
  std::optional<lumeris::Error> Failure;    ///< Of the first model that can't be read.
};

/// Runs queries and expressions at a moment of one's choice, as `user` and in the user's organisation. Each call blocks
/// until the answers are there, for [unified_alerting] evaluation_timeout at most. Safe to use from any thread.
class Evaluator {
 public:
  virtual ~Evaluator() = default;

  /// Never fails: failures and missing data are results too, of which there is always one at least. When the context
  /// has ended they mean nothing.
  virtual Results ConditionEval(const Context& ctx, const user::SignedInUser& user, const PreparedCondition& condition,
                                const Time& now) = 0;

  /// The frames of every query that is not hidden.
  virtual lumeris::Result<backend::QueryDataResponse> QueriesAndExpressionsEval(
      const Context& ctx, const user::SignedInUser& user, const std::vector<models::AlertQuery>& queries,
      const Time& now) = 0;

  /// Whether the condition can be evaluated at all. Reads the data sources' settings, but asks none of them.
  virtual lumeris::Result<> Validate(const Context& ctx, const user::SignedInUser& user,
                                     const models::Condition& condition) = 0;
};

}  // namespace lumeris::ngalert::eval
