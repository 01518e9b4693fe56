/*
 * Builds the services for organisations, teams and what is kept per user in one step, and the user
 * service with its search in a later one. Nearly all of them stand directly on the database, so
 * their order within the first step is mostly free. Neither step returns a result, so a caller has
 * no failure to check.
 */
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/org/orgimpl/org.h"
#include "pkg/services/playlist/playlistimpl/playlist.h"
#include "pkg/services/preference/prefimpl/preference.h"
#include "pkg/services/queryhistory/queryhistoryimpl/service.h"
#include "pkg/services/quota/quotaimpl/quota.h"
#include "pkg/services/searchusers/filters/filters.h"
#include "pkg/services/searchusers/searchusers.h"
#include "pkg/services/shorturls/shorturlimpl/shorturl.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/star/starimpl/star.h"
#include "pkg/services/tag/tagimpl/tag.h"
#include "pkg/services/team/teamimpl/team.h"
#include "pkg/services/teamguardian/manager/service.h"
#include "pkg/services/temp_user/tempuserimpl/temp_user.h"
#include "pkg/services/user/userimpl/user.h"

namespace lumeris::wiring {

void WireAccounts(Graph& graph) {
  sqlstore::Store& store = *graph.SQLStore;
  graph.Orgs = graph.Keep(org::ProvideService(store, *graph.Cfg, *graph.Clock));
  // Quotas read `ActiveTokens`, which is not filled here, so the block for sign-in records has to
  // run first.
  graph.Quotas = graph.Keep(quota::ProvideService(store, *graph.Cfg, *graph.ActiveTokens));
  graph.Stars = graph.Keep(star::ProvideService(store, *graph.Cfg));
  graph.Tags = graph.Keep(tag::ProvideService(store));
  graph.Teams = graph.Keep(team::ProvideService(store, *graph.Cfg, *graph.Clock));
  graph.Preferences = graph.Keep(preference::ProvideService(store, *graph.Cfg, *graph.Toggles, *graph.Clock));
  // The one service here that takes another from the same block, so it must stay below the line
  // that fills `Teams`.
  graph.TeamGuardian = graph.Keep(teamguardian::manager::ProvideService(*graph.Teams));
  graph.TempUsers = graph.Keep(tempuser::ProvideService(store, *graph.Clock));
  graph.Playlists = graph.Keep(playlist::ProvideService(store, *graph.Cfg));
  graph.QueryHistory = graph.Keep(queryhistory::ProvideService(store, *graph.Clock));
  graph.ShortURLs = graph.Keep(shorturls::ProvideService(store, *graph.Clock));
}

void WireUsers(Graph& graph) {
  graph.Users = graph.Keep(
      user::ProvideService({.Store = *graph.SQLStore, .RemoteCache = *graph.RemoteCache, .Features = *graph.Toggles}));
  // The filters have no slot of their own, but the graph still keeps them, because the search
  // below is given a reference to them and not the object itself.
  const user::SearchUserFilter* filters = graph.Keep(searchusers::filters::ProvideOSSSearchUserFilter(*graph.Clock));
  // Needs `Users` from the statement above, so the two can't be swapped.
  graph.UserSearch = graph.Keep(searchusers::OSSService(*filters, *graph.Users, *graph.Cfg));
}

}  // namespace lumeris::wiring
