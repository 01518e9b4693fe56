#include "pkg/services/ngalert/state/prepared_rule.h"

namespace lumeris::ngalert::state {
namespace {

std::map<std::string, Template> ParseAll(std::string_view name, const models::LabelMap& texts) {
  std::map<std::string, Template> templates;
  for (const auto& [key, text] : texts) {
    templates.emplace(key, Template(name, text));
  }
  return templates;
}

}  // namespace

PreparedRule::PreparedRule(models::AlertRulePtr rule, data::Labels extraLabels)
    : Rule(std::move(rule)),
      ExtraLabels(std::move(extraLabels)),
      Condition(Rule->GetEvalCondition()),
      Labels(ParseAll(Rule->Title, Rule->Labels)),
      Annotations(ParseAll(Rule->Title, Rule->Annotations)) {}

}  // namespace lumeris::ngalert::state
