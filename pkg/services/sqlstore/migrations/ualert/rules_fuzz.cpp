// The input is the settings of a legacy alert, as the table "alert" holds them.

#include <cstdlib>
#include <set>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/services/sqlstore/migrations/ualert/rules.h"

namespace lumeris::ualert {
namespace {

void Require(bool holds) {
  if (!holds) {
    std::abort();
  }
}

void Exercise(std::string_view input) {
  DashAlert alert{.Id = 1, .OrgId = 1, .Name = "cpu"};
  if (!json::Unmarshal(input, alert.ParsedSettings)) {
    return;
  }
  auto condition = TransConditions(alert.ParsedSettings, 1, {{{1, 1}, "source"}});
  if (!condition) {
    return;
  }
  const auto rule = MakeAlertRule(std::move(*condition), alert, "uid", "folder", Time::FromUnix(0));
  if (!rule) {
    return;
  }

  // The alerting service can read what is stored, and each condition finds its query.
  std::set<std::string> refIDs;
  json::Value conditions;
  for (const auto& query : MUST(json::Unmarshal<std::vector<ngalert::models::AlertQuery>>(rule->Data))) {
    Require(refIDs.insert(query.RefID).second);
    if (query.RefID == rule->Condition) {
      conditions = MUST(json::Parse(query.Model.Text))["conditions"];
    }
  }
  Require(conditions.Size() == alert.ParsedSettings.Conditions.size());
  for (const json::Value& read : conditions.Items()) {
    const std::string refID = read["query"]["params"].At(0).String();
    Require(refID != rule->Condition && refIDs.contains(refID));
  }
}

}  // namespace
}  // namespace lumeris::ualert

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::ualert::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
