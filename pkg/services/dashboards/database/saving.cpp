#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/utf8.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/dashboards/database/dashboard_store.h"
#include "pkg/services/dashboards/database/new_uid.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/unique_index.h"
#include "pkg/util/shortid.h"

namespace lumeris::dashboards::database {
namespace {

struct DashboardTag {
  int64_t Id = 0;
  int64_t DashboardId = 0;
  std::string Term;
};
DESCRIBE(DashboardTag, FIELD(Id), FIELD(DashboardId), FIELD(Term));

/// SQLite holds longer titles and tags, and may have stored some.
Result<> CheckLengths(const DBSession& session, const models::Dashboard& dashboard) {
  if (session.GetDialect().DriverName() == migrator::SQLite) {
    return {};
  }
  if (text::RuneCount(dashboard.Title) > 189) {
    return ErrDashboardTitleTooLong;
  }
  const bool tagsFit =
      std::ranges::all_of(dashboard.GetTags(), [](const std::string& tag) { return text::RuneCount(tag) <= 50; });
  return tagsFit ? Result<>() : ErrDashboardTagTooLong;
}

/// Refuses to replace what the caller doesn't know or what belongs to a plug-in, unless told to overwrite.
Result<> CheckReplacing(const DashboardRow& stored, models::Dashboard& dashboard, bool overwrite) {
  if (stored.Version != dashboard.Version) {
    if (!overwrite) {
      return ErrDashboardChangedElsewhere;
    }
    dashboard.SetVersion(stored.Version);
  }
  if (!stored.PluginId.empty() && !overwrite) {
    return errors::Of(UpdatePluginDashboardError{stored.PluginId});
  }
  return {};
}

/// The folder that the dashboard is to lie in must exist.
Result<> RequireFolder(brelko::Session& session, const models::Dashboard& dashboard) {
  const auto folder =
      TRY_OR(session.Get<DashboardRow>("org_id=? AND id=? AND is_folder=?", dashboard.OrgId, dashboard.FolderId, true),
             errors::Format("SQL query for folder failed: %w", error));
  return folder ? Result<>() : ErrParentFolderNotFound;
}

/// Finds the row that the dashboard will replace by its id or uid, if there is one.
Result<std::optional<DashboardRow>> CheckIdentity(DBSession& session, models::Dashboard& dashboard, bool overwrite) {
  std::optional<DashboardRow> byID;
  if (dashboard.Id > 0) {
    byID = TRY_OR(session.Get<DashboardRow>("id=? AND org_id=?", dashboard.Id, dashboard.OrgId),
                  errors::Format("SQL query for existing dashboard by ID failed: %w", error));
    if (!byID) {
      return ErrDashboardNotFound;
    }
    if (dashboard.Uid.empty()) {
      dashboard.SetUid(byID->Uid);
    }
  }
  std::optional<DashboardRow> byUID;
  if (!dashboard.Uid.empty()) {
    byUID = TRY_OR(session.Get<DashboardRow>("org_id=? AND uid=?", dashboard.OrgId, dashboard.Uid),
                   errors::Format("SQL query for existing dashboard by UID failed: %w", error));
  }
  if (dashboard.FolderId > 0) {
    TRY(RequireFolder(session, dashboard));
  }

  if (byID && byUID && byID->Id != byUID->Id) {
    return ErrDashboardUidExists;
  }
  if (!byID && !byUID) {
    return std::nullopt;
  }
  if (!byID) {
    dashboard.SetId(byUID->Id);
    dashboard.SetUid(byUID->Uid);
  }
  const DashboardRow& stored = byID ? *byID : *byUID;
  if (stored.IsFolder != dashboard.IsFolder) {
    return ErrDashboardFolderTypeChange;
  }
  TRY(CheckReplacing(stored, dashboard, overwrite));
  return stored;
}

bool HasNameOf(const models::Dashboard& dashboard, const DashboardRow& row) {
  return models::FoldTitle(row.Title) == models::FoldTitle(dashboard.Title);
}

/// Another folder of this name, or else a dashboard or folder of this name in the same folder.
Result<std::optional<DashboardRow>> FindNamesake(DBSession& session, const models::Dashboard& dashboard) {
  std::vector<DashboardRow> found;
  // Titles of one name have one slug, of which SQLite may have stored more than the column's width. Two statements,
  // since there is an index for either condition but none for both, nor for slugs.
  const std::string hasSlug = text::Format("org_id=? AND SUBSTR(slug, 1, %d)=?", models::MaxSlugBytes);
  const auto find = [&](std::string_view condition, const sql::Value& value) {
    return session.Where(hasSlug, dashboard.OrgId, dashboard.Slug).And(condition, value).Asc("id").Find(found);
  };
  TRY(find("is_folder=?", true));
  TRY(find("folder_id=?", dashboard.FolderId));
  std::erase_if(found, [&](const DashboardRow& row) { return !HasNameOf(dashboard, row); });
  // Some databases take even more titles for equal, and their unique index would refuse the row.
  TRY(session.Where("org_id=? AND folder_id=? AND title=?", dashboard.OrgId, dashboard.FolderId, dashboard.Title)
          .Find(found));
  std::erase_if(found, [&](const DashboardRow& row) { return row.Id == dashboard.Id; });

  const auto nearest = std::ranges::min_element(
      found, {}, [&](const DashboardRow& row) { return std::pair(!row.IsFolder, row.Title != dashboard.Title); });
  return nearest != found.end() ? std::optional(*nearest) : std::nullopt;
}

/// Looks for others of this name, and returns whether the save changes the folder of what it will replace.
Result<bool> CheckName(DBSession& session, models::Dashboard& dashboard, bool overwrite, bool changesFolder) {
  const auto namesake =
      TRY_OR(FindNamesake(session, dashboard),
             errors::Format("SQL query for existing dashboard by org ID or folder ID failed: %w", error));
  if (!namesake) {
    return changesFolder;
  }
  const DashboardRow& stored = *namesake;
  if (stored.IsFolder && !dashboard.IsFolder) {
    return ErrDashboardNameSameAsFolder;
  }
  if (!stored.IsFolder && dashboard.IsFolder) {
    return ErrFolderNameSameAsDashboard;
  }
  if (!HasNameOf(dashboard, stored)) {
    return ErrDashboardNameIndistinct;
  }
  // A stored folder never replaces another one: what lies in it would stay behind.
  if (!overwrite || (dashboard.IsFolder && dashboard.Id != 0)) {
    return ErrDashboardNameExistsInFolder;
  }
  changesFolder |= !dashboard.IsFolder && (dashboard.FolderId != stored.FolderId || dashboard.Id == 0);
  dashboard.SetId(stored.Id);
  dashboard.SetUid(stored.Uid);
  dashboard.SetVersion(stored.Version);
  return changesFolder;
}

Result<std::string> GenerateNewDashboardUid(DBSession& session, int64_t orgID) {
  constexpr int Attempts = 3;
  for (int attempt = 0; attempt < Attempts; ++attempt) {
    std::string uid = util::GenerateShortUID();
    if (!TRY(session.Get<DashboardRow>("org_id=? AND uid=?", orgID, uid))) {
      return uid;
    }
  }
  return ErrDashboardUidGenerationFailed;
}

/// The failure to write a row whose name or uid was taken after the validation.
Error WriteError(const DBSession& session, const Error& error) {
  const migrator::Dialect& dialect = session.GetDialect();
  if (sqlstore::IsTaken(dialect, error, "title")) {
    return ErrDashboardNameExistsInFolder;
  }
  return sqlstore::IsTaken(dialect, error, "uid") ? ErrDashboardUidExists : error;
}

/// Another object with the same members.
simplejson::Json CopyOf(const simplejson::Json& model) {
  if (!model.Interface().IsObject()) {
    return model;
  }
  json::Value copy = json::Value::Object();
  for (const json::Member& member : model.Interface().Members()) {
    copy.Set(member.Key(), member.GetValue());
  }
  return simplejson::Json(std::move(copy));
}

Result<> InsertVersion(DBSession& session, const models::Dashboard& saved, int64_t parentVersion,
                       const models::SaveDashboardCommand& command, const Time& now) {
  // The database copies the document itself.
  const sql::ExecResult inserted =
      TRY(session.Exec("INSERT INTO dashboard_version "
                       "(dashboard_id, parent_version, restored_from, version, created, created_by, message, data) "
                       "SELECT id, ?, ?, version, ?, updated_by, ?, data FROM dashboard WHERE id=?",
                       parentVersion, command.RestoredFrom, now, command.Message, saved.Id));
  if (inserted.RowsAffected == 0) {
    return ErrDashboardNotFound;
  }
  return {};
}

Result<> ReplaceTags(DBSession& session, const models::Dashboard& saved) {
  const std::vector<std::string> terms = saved.GetTags();
  const auto stored =
      TRY(session.Table("dashboard_tag").Cols("term").Where("dashboard_id=?", saved.Id).Asc("id").Find<std::string>());
  if (stored == terms) {
    return {};
  }
  // Deleting nothing would lock the place for new rows on MySQL, and make simultaneous saves wait for each other.
  if (!stored.empty()) {
    TRY(session.Exec("DELETE FROM dashboard_tag WHERE dashboard_id=?", saved.Id));
  }
  std::vector<DashboardTag> tags;
  for (const std::string& term : terms) {
    tags.push_back({.DashboardId = saved.Id, .Term = term});
  }
  return session.InsertMulti(tags).Status();
}

}  // namespace

Result<bool> DashboardStore::ValidateDashboardBeforeSave(const Context& ctx, models::Dashboard& dashboard,
                                                         bool overwrite) {
  models::Dashboard checked;
  const bool changesFolder = TRY(uses.DB.FromReadTransaction(ctx, [&](DBSession& session) -> Result<bool> {
    TRY(CheckLengths(session, dashboard));
    checked = dashboard;
    checked.Data = {};
    const auto stored = TRY(CheckIdentity(session, checked, overwrite));
    const bool moves = stored && !checked.IsFolder && checked.FolderId != stored->FolderId;
    // A row may keep the name and folder that it has.
    if (stored && !moves && HasNameOf(checked, *stored)) {
      return false;
    }
    return CheckName(session, checked, overwrite, moves);
  }));
  if (checked.Id != dashboard.Id) {
    dashboard.SetId(checked.Id);
  }
  if (checked.Uid != dashboard.Uid) {
    dashboard.SetUid(checked.Uid);
  }
  if (checked.Version != dashboard.Version) {
    dashboard.SetVersion(checked.Version);
  }
  return changesFolder;
}

Result<models::Dashboard> DashboardStore::SaveDashboard(const Context& ctx, const models::SaveDashboardCommand& command,
                                                        const BeforeCommitFunc& beforeCommit) {
  return uses.DB.FromSharedTransaction(ctx, [&](const Context& inside) -> Result<models::Dashboard> {
    models::Dashboard saved = TRY(Save(*db::CarriedTransaction(inside), command));
    TRY(beforeCommit ? beforeCommit(inside, saved) : Result<>());
    return saved;
  });
}

Result<models::Dashboard> DashboardStore::SaveProvisionedDashboard(const Context& ctx,
                                                                   const models::SaveDashboardCommand& command,
                                                                   const DashboardProvisioning& provisioning,
                                                                   const BeforeCommitFunc& beforeCommit) {
  models::SaveDashboardCommand fromFile = command;
  fromFile.TakeOverSharing = true;
  return SaveDashboard(ctx, fromFile, [&](const Context& inside, const models::Dashboard& saved) -> Result<> {
    DBSession& session = *db::CarriedTransaction(inside);
    DashboardProvisioning row = provisioning;
    row.DashboardId = saved.Id;
    if (row.Updated == 0) {
      row.Updated = saved.Updated.Unix();
    }
    const auto stored =
        TRY(session.Get<DashboardProvisioning>("dashboard_id=? AND name = ?", row.DashboardId, row.Name));
    if (stored) {
      row.Id = stored->Id;
      TRY(session.ID(row.Id).Update(row));
    } else {
      row.Id = 0;
      TRY(session.Insert(row));
    }
    return beforeCommit ? beforeCommit(inside, saved) : Result<>();
  });
}

Result<> DashboardStore::SetTemporaryTitles(const Context& ctx, const std::vector<int64_t>& dashboardIDs) {
  return uses.DB.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    for (const int64_t id : dashboardIDs) {
      TRY(session.Exec("UPDATE dashboard SET title=? WHERE id=?", util::GenerateShortUID(), id));
    }
    return {};
  });
}

Result<models::Dashboard> DashboardStore::Save(DBSession& session, models::SaveDashboardCommand command) {
  command.Dashboard = CopyOf(command.Dashboard);
  models::Dashboard dashboard = command.GetDashboardModel();
  const bool isNew = dashboard.Id == 0;
  DashboardRow before;
  if (dashboard.Id > 0) {
    // The lock makes simultaneous saves of one version follow each other, so that the second finds another version.
    const auto stored = TRY(session.ForUpdate().Get<DashboardRow>("id=? AND org_id=?", dashboard.Id, dashboard.OrgId));
    if (!stored) {
      return ErrDashboardNotFound;
    }
    TRY(CheckReplacing(*stored, dashboard, command.Overwrite));
    if (dashboard.Uid.empty()) {
      dashboard.SetUid(stored->Uid);
    }
    before = *stored;
  }
  if (dashboard.FolderId > 0 && dashboard.FolderId != before.FolderId) {
    // The lock keeps the folder from being deleted without the dashboard, which nobody could find then.
    TRY(RequireFolder(session.ForUpdate(), dashboard));
  }
  // An earlier dashboard's permissions and public link can only wait for a uid that was given.
  const bool takeOverSharing = command.TakeOverSharing || dashboard.Uid.empty();
  if (dashboard.Uid.empty()) {
    dashboard.SetUid(TRY(GenerateNewDashboardUid(session, dashboard.OrgId)));
  }

  const Time now = uses.Clock.Now();
  const int64_t parentVersion = dashboard.Version;
  int64_t written = 0;
  if (isNew) {
    dashboard.SetVersion(1);
    dashboard.Created = now;
    dashboard.CreatedBy = dashboard.UpdatedBy;
    dashboard.Updated = now;
    written = TRY_OR(session.Insert(dashboard), WriteError(session, error));
    session.AfterCommit([&counter = uses.Metrics.ApiModelsDashboardInsert] { counter.Inc(); });
  } else {
    dashboard.SetVersion(parentVersion + 1);
    dashboard.Created = {};
    dashboard.Updated = command.UpdatedAt.IsZero() ? now : command.UpdatedAt;
    written = TRY_OR(session.ID(dashboard.Id).MustCols("folder_id").Update(dashboard), WriteError(session, error));
  }
  if (written == 0) {
    return ErrDashboardNotFound;
  }
  dashboard.SetId(dashboard.Id);

  TRY(TakeUID(session, sharing, before, dashboard, takeOverSharing, now));
  TRY(InsertVersion(session, dashboard, parentVersion, command, now));
  TRY(ReplaceTags(session, dashboard));
  TRY(LogEvent(session, store::EntityEventTypeUpdate, dashboard.OrgId, dashboard.Uid, dashboard.IsFolder));
  return dashboard;
}

}  // namespace lumeris::dashboards::database
