/*
 * Names the states, lays results out as a table and prepares conditions for evaluation. Preparing
 * reads each model once up front, and a fault is kept in Failure rather than returned, since a
 * constructor has no result.
 */
#include "pkg/services/ngalert/eval/eval.h"

#include <algorithm>
#include <set>

#include "plugin-sdk/data/frame.h"

namespace lumeris::ngalert::eval {

std::string_view String(State state) {
  // Indexed by the enum's value, so the names must stay in the order of State.
  static constexpr std::string_view Names[] = {"Normal", "Alerting", "Pending", "NoData", "Error"};
  return Names[static_cast<size_t>(state)];
}

bool Results::HasErrors() const {
  return std::ranges::any_of(*this, [](const Result& result) { return result.State == State::Error; });
}

data::Frame Results::AsDataFrame() const {
  // The set gives each label one column, in alphabetical order, even if only some results have it.
  std::set<std::string_view> names;
  for (const Result& result : *this) {
    for (const auto& [name, value] : result.Instance) {
      names.insert(name);
    }
  }
  data::Frame frame{.Name = "evaluation results"};
  const auto addColumn = [&](std::string_view name, const auto& cellOf) {
    std::vector<std::string> cells;
    // Every column gets one cell for each result, in the same order, so a row belongs to one
    // result throughout.
    for (const Result& result : *this) {
      cells.emplace_back(cellOf(result));
    }
    frame.Fields.push_back(data::NewField(std::string(name), {}, std::move(cells)));
  };
  for (const std::string_view name : names) {
    addColumn(name, [name](const Result& result) { return result.Instance.Get(name); });
  }
  addColumn("State", [](const Result& result) { return String(result.State); });
  addColumn("Info", [](const Result& result) { return result.Error ? result.Error->Text() : result.EvaluationString; });
  return frame;
}

PreparedCondition::PreparedCondition(const models::Condition& condition)
    : RefID(condition.Condition), Queries(condition.Data) {
  for (models::AlertQuery& query : Queries) {
    const lumeris::Result<std::string> model = query.GetModel();
    if (!model.Ok()) {
      Failure = errors::Format("failed to get query model from '%s': %w", query.RefID, model.Err());
      // Later queries keep their models as they were given, so Queries is fully prepared only when
      // Failure is empty.
      return;
    }
    query.Model.Text = *model;  // Copied, not moved: a copy has no spare capacity.
  }
}

}  // namespace lumeris::ngalert::eval
