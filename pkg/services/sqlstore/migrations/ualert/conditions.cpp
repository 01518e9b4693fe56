/*
 * Rewrites the conditions of an alert as the data of a rule: one query for each reference id, and
 * one expression of type classic_conditions that refers to them. TransConditions checks the
 * parameters, settles the reference ids and then builds queries and expression around them. The
 * ids must be settled first, because the expression, the queries and the queries' models all
 * repeat them. The result names the expression's id as the condition and holds everything as one
 * JSON text.
 */
#include "pkg/services/sqlstore/migrations/ualert/conditions.h"

#include <map>
#include <set>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/util/shortid.h"

namespace lumeris::ualert {
namespace {

constexpr const char* ExpressionDatasourceUID = "__expr__";

/// Seconds before the evaluation.
struct RelativeTimeRange {
  double From = 0;
  double To = 0;
};
DESCRIBE(RelativeTimeRange, FIELD(From, .json = "from"), FIELD(To, .json = "to"));

struct AlertQuery {
  std::string RefID;
  std::string QueryType;
  ualert::RelativeTimeRange RelativeTimeRange;
  std::string DatasourceUID;
  // JSON that is already written and goes into the document as it is.
  json::Raw Model;
};
DESCRIBE(AlertQuery, FIELD(RefID, .json = "refId"), FIELD(QueryType, .json = "queryType"),
         FIELD(RelativeTimeRange, .json = "relativeTimeRange"), FIELD(DatasourceUID, .json = "datasourceUid"),
         FIELD(Model, .json = "model"));

struct ClassicConditionQuery {
  std::vector<std::string> Params;  ///< The reference id alone.
};
DESCRIBE(ClassicConditionQuery, FIELD(Params, .json = "params"));

struct ClassicConditionJSON {
  ConditionEvalJSON Evaluator;
  TypeJSON Operator;
  ClassicConditionQuery Query;
  TypeJSON Reducer;
};
DESCRIBE(ClassicConditionJSON, FIELD(Evaluator, .json = "evaluator"), FIELD(Operator, .json = "operator"),
         FIELD(Query, .json = "query"), FIELD(Reducer, .json = "reducer"));

struct ClassicConditionsModel {
  std::string Type = "classic_conditions";
  std::string RefID;
  std::vector<ClassicConditionJSON> Conditions;
};
DESCRIBE(ClassicConditionsModel, FIELD(Type, .json = "type"), FIELD(RefID, .json = "refId"),
         FIELD(Conditions, .json = "conditions"));

// Takes the first free letter from A to Z, then tries up to 20 generated ids before it fails. The
// caller has to add the id to `taken` if it will ask again.
Result<std::string> GetNewRefID(const std::set<std::string>& taken) {
  for (char letter = 'A'; letter <= 'Z'; ++letter) {
    if (std::string refID(1, letter); !taken.contains(refID)) {
      return refID;
    }
  }
  constexpr int Attempts = 20;
  for (int i = 0; i < Attempts; ++i) {
    if (std::string refID = util::GenerateShortUID(); !taken.contains(refID)) {
      return refID;
    }
  }
  return errors::New("failed to generate unique RefID");
}

/// The reference ids that the conditions' queries get, in the order of the conditions. `taken` gets them all.
Result<std::vector<std::string>> AssignRefIDs(const std::vector<DashAlertCondition>& conditions,
                                              std::set<std::string>& taken) {
  using TimeRange = std::pair<std::string, std::string>;
  // The places in refIDs, grouped by reference id and then by time range.
  std::map<std::string, std::map<TimeRange, std::vector<size_t>>> positions;
  std::vector<std::string> refIDs;
  for (const DashAlertCondition& condition : conditions) {
    const std::vector<std::string>& params = condition.Query.Params;
    positions[params[0]][{params[1], params[2]}].push_back(refIDs.size());
    refIDs.push_back(params[0]);
    taken.insert(params[0]);
  }
  for (const auto& [refID, ranges] : positions) {
    // One time range means that a single query serves all these conditions, so the id stays.
    if (ranges.size() == 1) {
      continue;
    }
    // Frees the id for one of its own conditions. Take A from 5m, A from 10m and B, all to now:
    // ranges are sorted as text, so 10m comes first and gets A again, B is taken, and 5m gets C.
    // The result is C, A, B.
    taken.erase(refID);
    for (const auto& [range, users] : ranges) {
      // Each condition gets an id of its own here, even where two share a range.
      for (const size_t position : users) {
        refIDs[position] = TRY(GetNewRefID(taken));
        taken.insert(refIDs[position]);
      }
    }
  }
  return refIDs;
}

/// The opposite of the span that the text names, in seconds.
Result<double> NegatedSeconds(std::string_view text) {
  const Duration span = TRY(ParsePlainDuration(text));
  return 0 - std::chrono::duration<double>(span).count();
}

std::string WithoutNow(std::string_view text) {
  const auto [before, after, found] = text::Cut(text, "now-");
  return found ? text::Concat(before, after) : std::string(text);
}

Result<double> GetFrom(std::string_view from) {
  // Both "now-5m" and "5m" become "-5m", which is negated to 300 seconds before the evaluation.
  return NegatedSeconds("-" + WithoutNow(from));
}

Result<double> GetTo(std::string_view to) {
  if (to == "now") {
    return 0.0;
  }
  // "now-1m" gives 60. A text without "now-" must bring its own sign: "-1m" gives 60 too.
  return to.starts_with("now-") ? GetFrom(to) : NegatedSeconds(to);
}

/// When no data source has the query's id, the uid that its model names: the data source may have been deleted and made
/// again.
std::string DataSourceUIDOf(const DashAlertQuery& query, int64_t orgID, const UIDLookup& dataSourceUIDs) {
  // Ends as the empty text if the model names no uid either.
  const auto found = dataSourceUIDs.find({orgID, query.DatasourceID});
  return found != dataSourceUIDs.end() ? found->second
                                       : std::string(query.Model["datasource"]["uid"].AsString().value_or(""));
}

Result<json::Raw> WrittenModel(json::Source model) {
  std::string written = TRY(json::Marshal(model));
  return json::Raw{std::move(written)};
}

Result<AlertQuery> MakeQuery(const DashAlertQuery& legacy, const std::string& refID, std::string dataSourceUID) {
  // A missing model counts as an empty object. The copy keeps the edits below out of the alert's
  // settings.
  json::Value model = legacy.Model.IsNull() ? json::Value::Object() : legacy.Model.DeepCopy();
  if (!model.IsObject()) {
    return errors::Format("the model of query %s is no object but of type %s", refID, json::KindName(model.GetKind()));
  }
  model.Set("refId", refID);
  model.Erase("hide");
  // In a query that refers to others, "targetFull" is the target with their texts filled in.
  if (const json::Value* full = model.Find("targetFull")) {
    // Copied first, since `full` points into the model that is being changed.
    model.Set("target", json::Value(*full));
    model.Erase("targetFull");
  }
  const double from = TRY(GetFrom(legacy.Params[1]));
  const double to = TRY(GetTo(legacy.Params[2]));
  json::Raw written = TRY(WrittenModel(model));
  return AlertQuery{.RefID = refID,
                    .QueryType = std::string(model["queryType"].AsString().value_or("")),
                    .RelativeTimeRange = {from, to},
                    .DatasourceUID = std::move(dataSourceUID),
                    .Model = std::move(written)};
}

}  // namespace

Result<Condition> TransConditions(const DashAlertSettings& settings, int64_t orgID, const UIDLookup& dataSourceUIDs) {
  const std::vector<DashAlertCondition>& conditions = settings.Conditions;
  // Runs before anything else, because the code below reads the reference id, the start and the
  // end at the indexes 0 to 2 without checking.
  for (size_t i = 0; i < conditions.size(); ++i) {
    if (const size_t count = conditions[i].Query.Params.size(); count != 3) {
      return errors::Format("unexpected number of query parameters in cond %v, want 3 got %v", i + 1, count);
    }
  }

  std::set<std::string> taken;
  const std::vector<std::string> refIDs = TRY(AssignRefIDs(conditions, taken));
  ClassicConditionsModel expression;
  // With A and B in use the expression becomes C. Without conditions it is A and the only entry.
  expression.RefID = TRY(GetNewRefID(taken));
  std::map<std::string, AlertQuery> queries;
  for (size_t i = 0; i < conditions.size(); ++i) {
    const DashAlertCondition& condition = conditions[i];
    expression.Conditions.push_back({condition.Evaluator, condition.Operator, {{refIDs[i]}}, condition.Reducer});
    // Conditions that still share an id also share the time range, so the first one's query stands
    // for all of them.
    if (!queries.contains(refIDs[i])) {
      queries[refIDs[i]] =
          TRY(MakeQuery(condition.Query, refIDs[i], DataSourceUIDOf(condition.Query, orgID, dataSourceUIDs)));
    }
  }
  json::Raw model = TRY(WrittenModel(expression));
  // The time range stays at 0 and 0, as the expression only refers to the queries.
  queries[expression.RefID] = {
      .RefID = expression.RefID, .DatasourceUID = ExpressionDatasourceUID, .Model = std::move(model)};

  std::vector<AlertQuery> data;
  // The map orders entries by id, so the expression need not be last: if the only query is B, the
  // expression is A and comes first.
  for (auto& [refID, query] : queries) {
    data.push_back(std::move(query));
  }
  std::string written = TRY(json::Marshal(data));
  return Condition{expression.RefID, std::move(written)};
}

}  // namespace lumeris::ualert
