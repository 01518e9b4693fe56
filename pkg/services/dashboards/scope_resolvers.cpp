/*
 * Turns scopes that name a folder by title or id, or a dashboard by id or uid, into scopes with
 * uids. `ForPrefix` wraps each look-up and rejects a foreign or bare prefix before the store is
 * asked. A dashboard yields its own scope first and then its folder's, which `FolderScope` finds.
 * A failed look-up ends the whole resolution with its error.
 */
#include "pkg/services/dashboards/scope_resolvers.h"

#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/store.h"

namespace lumeris::dashboards {
namespace {

using Scopes = std::vector<std::string>;

constexpr std::string_view FolderNamePrefix = "folders:name:";

/// Refuses the scopes of other prefixes, and the prefix alone.
template <class Resolve>
ScopeResolver ForPrefix(std::string_view prefix, Resolve resolve) {
  // Captures by value, since the resolver outlives this call. `prefix` is only a view, so its text
  // must last as long, as that of a literal does.
  return {prefix, [=](const Context& ctx, int64_t orgID, const std::string& scope) -> Result<Scopes> {
            if (!scope.starts_with(prefix) || scope.size() == prefix.size()) {
              return accesscontrol::ErrInvalidScope;
            }
            return resolve(ctx, orgID, scope);
          }};
}

Result<std::string> FolderScope(Store& store, const Context& ctx, int64_t orgID, int64_t folderID) {
  // The root is answered without the store: id 0 gives "folders:uid:general".
  if (folderID == 0) {
    return FolderScopes.GetResourceScopeUID(GeneralFolderUID);
  }
  return FolderScopes.GetResourceScopeUID(TRY(store.GetFolderByID(ctx, orgID, folderID)).Uid);
}

Result<Scopes> DashboardScopesOf(Store& store, const Context& ctx, const models::GetDashboardQuery& query) {
  const models::Dashboard dashboard = TRY(store.GetDashboard(ctx, query));
  Scopes scopes{DashboardScopes.GetResourceScopeUID(dashboard.Uid)};
  // Id 0 counts too and adds the root's scope; a negative id adds none.
  if (dashboard.FolderId >= 0) {
    // A folder that can't be found fails the whole call, instead of leaving the dashboard's scope
    // to stand alone.
    scopes.push_back(TRY(FolderScope(store, ctx, query.OrgId, dashboard.FolderId)));
  }
  return scopes;
}

}  // namespace

ScopeResolver NewFolderNameScopeResolver(Store& store) {
  return ForPrefix(FolderNamePrefix,
                   [&store](const Context& ctx, int64_t orgID, const std::string& scope) -> Result<Scopes> {
                     // Cuts off the prefix by its length rather than splitting at colons, so
                     // "folders:name:My: folder" gives the title "My: folder".
                     const std::string_view title = std::string_view(scope).substr(FolderNamePrefix.size());
                     const models::Folder folder = TRY(store.GetFolderByTitle(ctx, orgID, title));
                     return Scopes{FolderScopes.GetResourceScopeUID(folder.Uid)};
                   });
}

ScopeResolver NewFolderIDScopeResolver(Store& store) {
  return ForPrefix(
      "folders:id:", [&store](const Context& ctx, int64_t orgID, const std::string& scope) -> Result<Scopes> {
        const int64_t id = TRY(accesscontrol::ParseScopeID(scope));
        const std::string found = TRY(FolderScope(store, ctx, orgID, id));
        return Scopes{found};
      });
}

ScopeResolver NewDashboardIDScopeResolver(Store& store) {
  return ForPrefix(
      "dashboards:id:", [&store](const Context& ctx, int64_t orgID, const std::string& scope) -> Result<Scopes> {
        const int64_t id = TRY(accesscontrol::ParseScopeID(scope));
        // Only uid and folder are needed, so the large model is left out.
        return DashboardScopesOf(store, ctx, {.Id = id, .OrgId = orgID, .WithoutData = true});
      });
}

ScopeResolver NewDashboardUIDScopeResolver(Store& store) {
  return ForPrefix(
      "dashboards:uid:", [&store](const Context& ctx, int64_t orgID, const std::string& scope) -> Result<Scopes> {
        const std::string uid = TRY(accesscontrol::ParseScopeUID(scope));
        // The uid is known already, but the look-up is still needed for the folder and to confirm
        // that the organisation has the dashboard.
        return DashboardScopesOf(store, ctx, {.Uid = uid, .OrgId = orgID, .WithoutData = true});
      });
}

}  // namespace lumeris::dashboards
