/*
 * Works out what a user may see and do among search results. GetDashboardReadFilter has the
 * database select the uids that the user may view and wraps them in a ResourceFilter.
 * AddAllowedActionsField adds a column to a result frame: it gathers the entities of all rows,
 * looks up their permissions once for each kind, and then writes one JSON cell for each row.
 */
#include "pkg/services/searchV2/searchimpl/access.h"

#include <set>

#include "base/json/json.h"
#include "pkg/services/accesscontrol/metadata.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/searchV2/searchimpl/matching.h"
#include "pkg/services/sqlstore/sql_builder.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::searchV2 {
namespace {

constexpr std::string_view KindDatasource = "datasource";

struct AllowedActions {
  std::string EntityKind;
  std::string UID;
  std::vector<std::string> Actions;
};
DESCRIBE(AllowedActions, FIELD(EntityKind, .json = "kind"), FIELD(UID, .json = "uid"),
         FIELD(Actions, .json = "actions"));

/// Nothing is granted on a single panel.
std::string_view ScopePrefix(std::string_view kind) {
  // Kinds without a scope give an empty prefix, which makes AddAllowedActionsField leave out the
  // permission lookup.
  return kind == KindFolder       ? dashboards::ScopeFoldersPrefix
         : kind == KindDashboard  ? dashboards::ScopeDashboardsPrefix
         : kind == KindDatasource ? std::string_view("datasources:uid:")
                                  : std::string_view();
}

}  // namespace

Result<ResourceFilter> GetDashboardReadFilter(const Context& ctx, sqlstore::Store& store, const setting::Cfg& cfg,
                                              const user::SignedInUser& user, int64_t orgID) {
  // For a user of another organisation the filter is built from no uids, and the database isn't
  // asked.
  if (user.OrgID != orgID) {
    return ResourceFilter({});
  }
  sqlstore::SQLBuilder readable(cfg, store.GetDialect());
  readable.Write("SELECT uid FROM dashboard WHERE org_id = ?", orgID);
  readable.WriteDashboardPermissionFilter(user, models::PermissionType::View);
  return ResourceFilter(TRY(store.FromSession(
      ctx, [&](db::DBSession& session) { return session.SQL(readable.Text(), readable.Args()).Find<std::string>(); })));
}

void AddAllowedActionsField(data::Frame& results, const user::PermissionSet* permissions) {
  // The frame must already have the columns "kind", "uid" and "ds_uid", with cells of these types.
  const auto kinds = results.FieldByName("kind").Field->Cells<std::string>();
  const auto uids = results.FieldByName("uid").Field->Cells<std::string>();
  const auto sources = results.FieldByName("ds_uid").Field->Cells<data::RawMessage>();

  // Each hit, and after a dashboard its data sources.
  std::vector<std::vector<AllowedActions>> rows(kinds.size());
  // Sets, so that a data source used by many dashboards is looked up once.
  std::map<std::string, std::set<std::string>> uidsByKind;
  for (size_t row = 0; row < rows.size(); ++row) {
    rows[row].push_back({.EntityKind = kinds[row], .UID = uids[row]});
    if (kinds[row] == KindDashboard) {
      // Only a dashboard's "ds_uid" is parsed, and it must be a JSON array of strings. With
      // ["p1","m1"] the row holds three entities: the dashboard, p1 and m1.
      for (std::string& uid : MUST(json::Unmarshal<std::vector<std::string>>(sources[row].String()))) {
        rows[row].push_back({.EntityKind = std::string(KindDatasource), .UID = std::move(uid)});
      }
    }
    for (const AllowedActions& entity : rows[row]) {
      uidsByKind[entity.EntityKind].insert(entity.UID);
    }
  }

  std::map<std::string, std::map<std::string, accesscontrol::Metadata>> granted;
  for (const auto& [kind, ofKind] : uidsByKind) {
    // Without permissions nothing is looked up, but the column is still added, with no actions in
    // it.
    if (const std::string_view prefix = ScopePrefix(kind); permissions != nullptr && !prefix.empty()) {
      granted[kind] = accesscontrol::GetResourcesMetadata(*permissions, prefix, ofKind);
    }
  }
  const auto column = data::NewField<data::RawMessage>("allowed_actions");
  for (std::vector<AllowedActions>& row : rows) {
    for (AllowedActions& entity : row) {
      // For a kind or uid that wasn't looked up, operator[] yields an empty entry, and so no
      // actions.
      for (const auto& [action, isAllowed] : granted[entity.EntityKind][entity.UID]) {
        entity.Actions.push_back(action);
      }
    }
    // Pushed for every row in the frame's order, so the new column lines up with the others.
    column->Push(data::RawMessage(MUST(json::Marshal(row))));
  }
  results.Fields.push_back(column);
}

}  // namespace lumeris::searchV2
