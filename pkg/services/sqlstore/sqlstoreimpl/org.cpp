/*
 * Finds, creates, changes and deletes organisations, together with the rows that belong to them.
 * Lookups run in a plain session, changes in a transaction, so that an error passed on by TRY
 * undoes all earlier steps. Events are handed to the session during the change and go out only
 * after the commit. Deletion depends on its order: rows found through others go before those, data
 * sources are read before they are deleted, and users are moved once the memberships are gone.
 */
#include "pkg/models/org.h"

#include "base/tasks/clock.h"
#include "pkg/events/events.h"
#include "pkg/models/errors.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/paging.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"

namespace lumeris::sqlstore {
namespace {

// Stars and tags are found through their dashboards and alerts, so they go before them.
constexpr std::string_view OrgDeletions[] = {
    "DELETE FROM star WHERE EXISTS (SELECT 1 FROM dashboard WHERE org_id = ? AND star.dashboard_id = dashboard.id)",
    "DELETE FROM dashboard_tag WHERE EXISTS "
    "(SELECT 1 FROM dashboard WHERE org_id = ? AND dashboard_tag.dashboard_id = dashboard.id)",
    "DELETE FROM dashboard WHERE org_id = ?",
    "DELETE FROM dashboard_public WHERE org_id = ?",
    "DELETE FROM api_key WHERE org_id = ?",
    "DELETE FROM data_source WHERE org_id = ?",
    "DELETE FROM secrets WHERE org_id = ? AND type = 'datasource'",
    "DELETE FROM org_user WHERE org_id = ?",
    "DELETE FROM org WHERE id = ?",
    "DELETE FROM temp_user WHERE org_id = ?",
    "DELETE FROM ngalert_configuration WHERE org_id = ?",
    "DELETE FROM alert_configuration WHERE org_id = ?",
    "DELETE FROM alert_instance WHERE rule_org_id = ?",
    "DELETE FROM alert_notification WHERE org_id = ?",
    "DELETE FROM alert_notification_state WHERE org_id = ?",
    "DELETE FROM alert_rule WHERE org_id = ?",
    "DELETE FROM alert_rule_tag WHERE EXISTS "
    "(SELECT 1 FROM alert WHERE alert.org_id = ? AND alert.id = alert_rule_tag.alert_id)",
    "DELETE FROM alert_rule_version WHERE rule_org_id = ?",
    "DELETE FROM alert WHERE org_id = ?",
    "DELETE FROM annotation WHERE org_id = ?",
    "DELETE FROM kv_store WHERE org_id = ?",
};

/// By lists of ids: not every database uses the index with a subquery, and there can be a million versions.
Result<> DeleteDashboardVersions(DBSession& session, int64_t orgID) {
  // The ids are read from the dashboards, so this must run before OrgDeletions removes them;
  // afterwards the versions could no longer be found. Batch hands them on in parts, and each
  // statement gets as many placeholders as its part has ids.
  const auto dashboards = TRY(session.SQL("SELECT id FROM dashboard WHERE org_id = ?", orgID).Find<int64_t>());
  return Batch(dashboards, [&](const std::vector<int64_t>& ids) {
    return session
        .Exec("DELETE FROM dashboard_version WHERE dashboard_id IN (" + brelko::builder::Placeholders(ids.size()) + ")",
              ids)
        .Status();
  });
}

// A comment is tied to the organisation only through its group, so the comments must go before the
// groups.
Result<> DeleteComments(DBSession& session, int64_t orgID) {
  // The tables come when comments are first switched on.
  if (!TRY(session.IsTableExist("comment_group"))) {
    // Without the tables the statements below would fail, and with them the whole deletion of the
    // organisation.
    return {};
  }
  TRY(session.Exec("DELETE FROM comment WHERE group_id IN (SELECT id FROM comment_group WHERE org_id = ?)", orgID));
  return session.Exec("DELETE FROM comment_group WHERE org_id = ?", orgID).Status();
}

// `condition` becomes part of the SQL text and must hold one placeholder for `value`; anything a
// user typed belongs in `value`. No matching row is an error here, not an empty result.
Result<models::Org> GetOrg(DBSession& session, std::string_view condition, const sql::Value& value) {
  auto org = TRY(session.Get<models::Org>(condition, value));
  if (!org) {
    return models::ErrOrganizationNotFound;
  }
  return std::move(*org);
}

/// Publishes the same event for each data source as when it is deleted by itself.
Result<> AnnounceDeletedDataSources(DBSession& session, int64_t orgID, const Time& now) {
  // Has to run before the data sources are deleted, since the events take their name, id and uid
  // from the rows.
  session.Cols("id", "uid", "name").Where("org_id = ?", orgID);
  for (const datasources::DataSource& dataSource : TRY(session.Find<datasources::DataSource>())) {
    session.PublishAfterCommit(events::DataSourceDeleted{
        .Timestamp = now, .Name = dataSource.Name, .ID = dataSource.Id, .UID = dataSource.Uid, .OrgID = orgID});
  }
  return {};
}

/// Without a valid current organisation a user would be refused everywhere. Zero stands for none.
Result<> MoveUsersOfDeletedOrg(DBSession& session, int64_t orgID) {
  const std::string users = UserTable(session);
  const std::string next = text::Format("SELECT MIN(org_id) FROM org_user WHERE user_id = %s.id", users);
  // Needs the memberships of the deleted organisation to be gone already, or MIN could pick that
  // same organisation again. A user who is still in 3 and 7 goes to 3; for one without memberships
  // MIN gives NULL, which COALESCE turns into 0. Users who were working in another organisation
  // are not touched.
  return session.Exec(text::Format("UPDATE %s SET org_id = COALESCE((%s), 0) WHERE org_id = ?", users, next), orgID)
      .Status();
}

}  // namespace

Result<std::vector<models::OrgDTO>> SQLStore::SearchOrgs(const Context& ctx, const models::SearchOrgsQuery& query) {
  return FromSession(ctx, [&](DBSession& session) {
    // The filters that are set apply together; one that is empty is left out, so an empty query
    // lists all organisations. The text matches only the beginning of a name: "Main" finds "Main
    // Org." but not "Team Main".
    if (!query.Query.empty()) {
      session.Where("name LIKE ?", dialect->SearchPattern(query.Query + "%"));
    }
    if (!query.Name.empty()) {
      session.Where("name=?", query.Name);
    }
    if (!query.Ids.empty()) {
      session.In("id", query.Ids);
    }
    // Pages count from 0: of three organisations, a limit of 2 gives two on page 0 and one on page
    // 1. Without a positive limit the page is ignored.
    if (query.Limit > 0) {
      session.Limit(query.Limit, PageOffset(query.Limit, query.Page, 0));
    }
    // Sorting by name keeps the pages in a steady order.
    return session.Table("org").Cols("id", "name").Asc("name").Find<models::OrgDTO>();
  });
}

Result<models::Org> SQLStore::GetOrgById(const Context& ctx, const models::GetOrgByIdQuery& query) {
  return FromSession(ctx, [&](DBSession& session) { return GetOrg(session, "id=?", query.Id); });
}

Result<models::Org> SQLStore::GetOrgByNameHandler(const Context& ctx, const models::GetOrgByNameQuery& query) {
  return FromSession(ctx, [&](DBSession& session) { return GetOrg(session, "name=?", query.Name); });
}

Result<models::Org> SQLStore::GetOrgByName(std::string_view name) {
  // With a background context the lookup neither ends when a caller gives up nor joins a caller's
  // transaction. Within one, use GetOrgByNameHandler.
  return GetOrgByNameHandler(Context::Background(), {.Name = std::string(name)});
}

Result<models::Org> SQLStore::CreateOrg(const Context& ctx, const models::CreateOrgCommand& command) {
  return FromTransaction(ctx, [&](DBSession& session) -> Result<models::Org> {
    // Looked up first so that a name in use gives its own error instead of whatever the database
    // reports for a failed insert.
    if (TRY(session.Where("name=?", command.Name).Exist(models::Org{}))) {
      return models::ErrOrganizationNameTaken;
    }
    const Time now = clock.Now();
    models::Org org{.Name = command.Name, .Created = now, .Updated = now};
    // Inserting fills in `org.Id`, which the membership and the event below need.
    TRY(session.Insert(org));
    TRY(session.Insert(models::OrgUser{
        .OrgId = org.Id, .UserId = command.UserId, .Role = roletype::RoleAdmin, .Created = now, .Updated = now}));
    session.PublishAfterCommit(events::OrgCreated{.Timestamp = now, .Id = org.Id, .Name = org.Name});
    return org;
  });
}

Result<models::Org> SQLStore::CreateOrgWithMember(std::string_view name, int64_t userID) {
  // The user becomes the organisation's admin, as with every call of CreateOrg, and the call runs
  // outside any transaction of the caller.
  return CreateOrg(Context::Background(), {.Name = std::string(name), .UserId = userID});
}

Result<> SQLStore::UpdateOrgAddress(const Context& ctx, const models::UpdateOrgAddressCommand& command) {
  // Parts left empty keep their stored value: a command with only a city changes the city and
  // `Updated`, and nothing else of the address.
  const models::Org changes{
      .Address1 = command.Address.Address1,
      .Address2 = command.Address.Address2,
      .City = command.Address.City,
      .ZipCode = command.Address.ZipCode,
      .State = command.Address.State,
      .Country = command.Address.Country,
      .Updated = clock.Now(),
  };
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    TRY(session.ID(command.OrgId).Update(changes));
    session.PublishAfterCommit(events::OrgUpdated{.Timestamp = changes.Updated, .Id = command.OrgId});
    return {};
  });
}

Result<> SQLStore::DeleteOrg(const Context& ctx, const models::DeleteOrgCommand& command) {
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Deleting rows that don't exist is no error in SQL, so without this check an unknown id would
    // seem to be deleted successfully.
    if (!TRY(OrgExists(session, command.Id))) {
      return models::ErrOrganizationNotFound;
    }
    TRY(DeleteDashboardVersions(session, command.Id));
    TRY(DeleteComments(session, command.Id));
    TRY(AnnounceDeletedDataSources(session, command.Id, clock.Now()));
    // Every statement is given the organisation's id as its sole argument, so a new one must have
    // exactly one placeholder and stand before the rows through which it finds its own.
    for (const std::string_view deletion : OrgDeletions) {
      TRY(session.Exec(deletion, command.Id));
    }
    return MoveUsersOfDeletedOrg(session, command.Id);
  });
}

}  // namespace lumeris::sqlstore
