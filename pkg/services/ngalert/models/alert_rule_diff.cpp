#include "base/records/compare.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "pkg/util/cmputil/reporter.h"

namespace lumeris::ngalert::models {

cmputil::DiffReport AlertRule::Diff(const AlertRule& other, const std::vector<std::string_view>& ignored) const {
  std::vector<const records::Field*> ignoredFields;
  for (const std::string_view name : ignored) {
    ignoredFields.push_back(&records::FieldOf<AlertRule>(name));
  }
  cmputil::DiffReporter reporter;
  records::Equal(*this, other, ignoredFields, &reporter);
  return std::move(reporter.Diffs);
}

}  // namespace lumeris::ngalert::models
