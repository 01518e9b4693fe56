/*
 * Writes a dashboard's legacy alerts and its change events, and hands the store out behind the
 * abstract `Store`. Alerts pass a length check before they are replaced, both inside one
 * transaction, so a name or tag that is too long leaves the stored alerts as they were. Events go
 * through the session that the caller passes in, and only while a feature toggle is on.
 */
#include "pkg/services/dashboards/database/store.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/utf8.h"
#include "pkg/models/alert.h"
#include "pkg/services/dashboards/database/dashboard_store.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/legacy_alerts.h"
#include "pkg/services/sqlstore/migrator/dialect.h"
#include "pkg/services/tag/tag.h"

namespace lumeris::dashboards::database {

DESCRIBE(DashboardRow, FIELD(Id), FIELD(Uid), FIELD(OrgId), FIELD(Version), FIELD(PluginId), FIELD(FolderId),
         FIELD(IsFolder), FIELD(Title));

namespace {

/// SQLite holds longer names and tags, and may have stored some.
Result<> CheckLengths(const DBSession& session, const models::Alert& alert) {
  if (session.GetDialect().DriverName() == migrator::SQLite) {
    return {};
  }
  // Counts runes, not bytes: a name of 255 two-byte letters takes 510 bytes and still passes.
  if (text::RuneCount(alert.Name) > 255) {
    return ErrAlertNameTooLong;
  }
  const bool tagsFit = std::ranges::all_of(alert.GetTagsFromSettings(), [](const tag::Tag& tag) {
    return text::RuneCount(tag.Key) <= 100 && text::RuneCount(tag.Value) <= 100;
  });
  return tagsFit ? Result<>() : ErrAlertTagTooLong;
}

}  // namespace

DashboardStore::DashboardStore(const Dependencies& dependencies) : uses(dependencies) {}

Result<> DashboardStore::SaveAlerts(const Context& ctx, int64_t dashboardID, std::vector<models::Alert> alerts) {
  return uses.DB.InTransaction(ctx, [&](const Context& inner) {
    // Takes the session from `inner`, which carries the transaction just opened, so that the
    // replacement commits or rolls back with it.
    return uses.DB.WithDbSession(inner, [&](DBSession& session) -> Result<> {
      for (const models::Alert& alert : alerts) {
        TRY(CheckLengths(session, alert));
      }
      return sqlstore::ReplaceAlerts(inner, session, uses.Tags, dashboardID, alerts, uses.Clock.Now(), logger);
    });
  });
}

Result<> DashboardStore::LogEvent(DBSession& session, const store::EntityEventType& type, int64_t orgID,
                                  std::string_view uid, bool isFolder) const {
  // With the toggle off this succeeds without writing, so callers needn't ask first.
  if (!uses.Features.IsEnabled(featuremgmt::FlagPanelTitleSearch)) {
    return {};
  }
  // The kind goes into the entity's id together with uid and organisation, so `isFolder` must
  // match the row that changed.
  const store::EntityType& entity = isFolder ? store::EntityTypeFolder : store::EntityTypeDashboard;
  return session
      .Insert(store::EntityEvent{.EventType = type,
                                 .EntityId = store::CreateDatabaseEntityId(uid, orgID, entity),
                                 .Created = uses.Clock.Now().Unix()})
      .Status();
}

std::unique_ptr<Store> ProvideDashboardStore(const Dependencies& dependencies) {
  return std::make_unique<DashboardStore>(dependencies);
}

}  // namespace lumeris::dashboards::database
