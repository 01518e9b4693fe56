/*
 * Answers searches for dashboards and panels in stages: it finds the caller and his permissions,
 * makes a filter of what he may read, waits for the organisation's index, brings it up to date and
 * runs the query on it. A stage that fails is counted under its own reason and ends the search, so
 * the later ones don't run. `Run` comes first and starts the index with the organisations in the
 * database at that moment. `DoDashboardQuery` turns the outcome into a response and measures how
 * long it took.
 */
#include "pkg/services/searchV2/searchimpl/service.h"

#include "base/tasks/clock.h"
#include "pkg/models/org.h"
#include "pkg/models/user.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/searchV2/searchimpl/access.h"
#include "pkg/services/searchV2/searchimpl/matching.h"
#include "pkg/services/searchV2/searchimpl/result_frames.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::searchV2 {
namespace {

// Stands both for a user that isn't found and for permissions that can't be loaded. The caller
// can't tell them apart; the log can.
constexpr errors::Named ErrAuth{"auth error"};

}  // namespace

// Members are initialised in the order the class declares them, so `metrics` and `loader` must
// stay declared before `index`, which is given both. `Services` holds references, so what they
// refer to must outlive this object.
StandardSearchService::StandardSearchService(const Services& services)
    : services(services),
      metrics(services.Metrics),
      loader(NewSQLDashboardLoader(services.SQLStore, services.Tracer, services.Clock,
                                   services.Cfg.Search.DashboardLoadingBatchSize)),
      index({.Loader = *loader,
             .Events = services.Events,
             .Tracer = services.Tracer,
             .Features = services.Features,
             .Clock = services.Clock,
             .Settings = services.Cfg.Search,
             .Metrics = metrics}) {}

bool StandardSearchService::IsDisabled() const {
  return !services.Features.IsEnabled(featuremgmt::FlagPanelTitleSearch);
}

Result<> StandardSearchService::Run(const Context& ctx) {
  // Without the list no index is started at all.
  const std::vector<models::OrgDTO> orgs =
      TRY_OR(services.SQLStore.SearchOrgs(ctx, {}), errors::Format("can't get org list: %w", error));
  std::vector<int64_t> orgIDs;
  for (const models::OrgDTO& org : orgs) {
    orgIDs.push_back(org.Id);
  }
  return index.Start(ctx, std::move(orgIDs));
}

IsSearchReadyResponse StandardSearchService::IsReady(const Context& /*ctx*/, int64_t orgID) {
  return index.IsInitialized(orgID);
}

backend::DataResponse StandardSearchService::DoDashboardQuery(const Context& ctx,
                                                              const std::optional<backend::User>& user, int64_t orgID,
                                                              const DashboardQuery& query) {
  const Instant start = services.Clock.Monotonic();
  // In a lambda of its own, so that `TRY` leaves only the lambda and a failed search still gets
  // its duration recorded below.
  const auto search = [&]() -> Result<data::Frames> {
    // No user becomes one with neither login nor email, which `FindUser` may take for the
    // anonymous one.
    const user::SignedInUser caller =
        TRY(Counted(GetUser(ctx, user.value_or(backend::User()), orgID), "get_user_error"));
    return Search(ctx, caller, orgID, query);
  };
  Result<data::Frames> frames = search();
  prom::Histogram& durations = frames ? metrics.SuccessDuration : metrics.FailureDuration;
  // In seconds: a search of 250 ms is observed as 0.25.
  durations.Observe(std::chrono::duration<double>(services.Clock.Since(start)).count());
  return frames ? backend::DataResponse{.Frames = *std::move(frames)} : backend::DataResponse{.Error = frames.Err()};
}

Result<data::Frames> StandardSearchService::Search(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                                   const DashboardQuery& query) {
  const ResourceFilter filter = TRY(
      Counted(GetDashboardReadFilter(ctx, services.SQLStore, services.Cfg, user, orgID), "get_dashboard_filter_error"));
  TRY(Counted(index.AwaitOrgIndex(ctx, orgID), "get_index_error"));
  // The shared pointer keeps this index alive until the frames are built, even if the others who
  // hold it let go of it meanwhile.
  const std::shared_ptr<const OrgIndex> current = TRY(Counted(index.Sync(ctx, orgID), "dashboard_index_sync_error"));
  data::Frames frames = DoSearchQuery(*current, filter, query, services.Cfg.AppSubURL);
  // The actions go into the first frame, so there has to be one. Without RBAC `GetUser` loads no
  // permissions, hence the null pointer.
  if (query.WithAllowedActions) {
    AddAllowedActionsField(*frames.front(), services.Cfg.RBACEnabled ? user.PermissionsIn(orgID) : nullptr);
  }
  return frames;
}

Result<user::SignedInUser> StandardSearchService::GetUser(const Context& ctx, const backend::User& caller,
                                                          int64_t orgID) const {
  user::SignedInUser user = TRY(FindUser(ctx, caller, orgID));
  if (services.Cfg.RBACEnabled) {
    Result<user::PermissionSet> permissions = services.AccessService.GetUserPermissions(ctx, user);
    if (!permissions) {
      logger.Error("failed to retrieve user permissions", "error", permissions.Err(), "email", caller.Email);
      return ErrAuth;
    }
    // Stored under the organisation that is searched, where `Search` looks them up again.
    user.Permissions[orgID] = *std::move(permissions);
  }
  return user;
}

Result<user::SignedInUser> StandardSearchService::FindUser(const Context& ctx, const backend::User& caller,
                                                           int64_t orgID) const {
  const setting::Cfg& cfg = services.Cfg;
  // A caller with either a login or an email is looked up below, even while anonymous access is
  // on.
  if (cfg.AnonymousEnabled && caller.Email.empty() && caller.Login.empty()) {
    const Result<models::Org> org = services.SQLStore.GetOrgByNameHandler(ctx, {.Name = cfg.AnonymousOrgName});
    if (!org) {
      logger.Error("Anonymous access organization error.", "org_name", cfg.AnonymousOrgName, "error", org.Err());
      return org.Err();
    }
    // Belongs to the configured organisation, whichever one `orgID` asks for.
    return user::SignedInUser{.OrgID = org->Id,
                              .OrgName = org->Name,
                              .OrgRole = roletype::RoleType(cfg.AnonymousOrgRole),
                              .IsAnonymous = true};
  }
  // The login wins: the email is passed on only when the login is empty.
  Result<user::SignedInUser> found = services.SQLStore.GetSignedInUser(
      ctx, {.Login = caller.Login, .Email = caller.Login.empty() ? caller.Email : "", .OrgId = orgID});
  if (!found) {
    logger.Error("Error while retrieving user", "error", found.Err(), "email", caller.Email, "login", caller.Login);
    return ErrAuth;
  }
  return found;
}

// Hands the outcome on unchanged, so that it can stand inside `TRY`, which then returns the error.
template <class T>
Result<T> StandardSearchService::Counted(Result<T> outcome, const char* reason) const {
  if (!outcome) {
    metrics.RequestFailures.With({reason}).Inc();
  }
  return outcome;
}

}  // namespace lumeris::searchV2
