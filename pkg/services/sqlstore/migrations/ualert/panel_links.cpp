/*
 * Copies the dashboard and panel that a rule's annotations name into columns of the rule.
 * Annotations are read for all rules at once, and each rule that names a dashboard is updated by
 * its id. The first panel id that can't be parsed ends the run with an error.
 */
#include <optional>

#include "base/text/numbers.h"
#include "brelko/session.h"
#include "pkg/services/sqlstore/migrations/ualert/alert_rule.h"
#include "pkg/services/sqlstore/migrations/ualert/migrations.h"

namespace lumeris::ualert {
namespace {

constexpr const char* DashboardUIDAnnotation = "__dashboardUid__";
constexpr const char* PanelIDAnnotation = "__panelId__";

// A missing annotation gives an empty optional, a malformed one an error: "+12" gives 12, while
// "12.0" fails.
Result<std::optional<int64_t>> PanelIDOf(const AlertRule& rule) {
  const auto annotation = rule.Annotations.find(PanelIDAnnotation);
  if (annotation == rule.Annotations.end()) {
    return std::optional<int64_t>();
  }
  const int64_t panelID =
      TRY_OR(text::ParseInt(annotation->second),
             errors::Format("the %s annotation does not contain a valid Panel ID: %w", PanelIDAnnotation, error));
  return std::optional(panelID);
}

}  // namespace

Result<> UpdateDashboardUIDPanelIDMigration::Exec(brelko::Session& session, migrator::Migrator&) {
  const auto rules = TRY_OR(session.SQL("SELECT id, annotations FROM alert_rule").Find<AlertRule>(),
                            errors::Format("failed to get annotations for all alert rules: %w", error));
  for (const AlertRule& rule : rules) {
    // Parsed before the dashboard is looked up, so a bad panel id is an error even in a rule that
    // is then skipped.
    const std::optional<int64_t> panelID = TRY(PanelIDOf(rule));
    const auto dashboardUID = rule.Annotations.find(DashboardUIDAnnotation);
    if (dashboardUID == rule.Annotations.end()) {
      continue;
    }
    // Without a panel, panel_id is set to null.
    TRY_OR(session.Exec("UPDATE alert_rule SET dashboard_uid = ?, panel_id = ? WHERE id = ?", dashboardUID->second,
                        panelID, rule.ID),
           errors::Format("failed to set dashboard_uid and panel_id for alert rule: %w", error));
  }
  return {};
}

}  // namespace lumeris::ualert
