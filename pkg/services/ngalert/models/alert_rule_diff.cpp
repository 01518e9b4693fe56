#include "base/records/compare.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/util/cmputil/reporter.h"

namespace lumeris::ngalert::models {
namespace {

/// The rule with its queries, and a missing panel, written in one way. A query that can't be saved stays as it is.
AlertRule Normalized(AlertRule rule) {
  for (AlertQuery& query : rule.Data) {
    AlertQuery saved = query;
    if (saved.PreSave()) {
      query = std::move(saved);
    }
  }
  if (rule.GetDashboardUID().empty()) {
    rule.DashboardUID.reset();
  }
  if (rule.PanelID == 0) {
    rule.PanelID.reset();
  }
  return rule;
}

}  // namespace

cmputil::DiffReport AlertRule::Diff(const AlertRule& other, const std::vector<std::string_view>& ignored) const {
  std::vector<const records::Field*> ignoredFields;
  for (const std::string_view name : ignored) {
    ignoredFields.push_back(&records::FieldOf<AlertRule>(name));
  }
  cmputil::DiffReporter reporter;
  if (!records::Equal(*this, other, ignoredFields)) {
    records::Equal(Normalized(*this), Normalized(other), ignoredFields, &reporter);
  }
  return std::move(reporter.Diffs);
}

}  // namespace lumeris::ngalert::models
