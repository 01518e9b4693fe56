/*
 * Serves the HTTP routes that list, search, look up, add, change and remove members of an
 * organisation. Most handlers come in pairs: the `/org` ones take the organisation from the
 * request context, the `/orgs/:orgId` ones from the path. A handler fills in a query or command
 * and passes it to a shared helper, which calls the store and gets back either data or an error to
 * be turned into an answer. Guards set at registration decide who gets as far as a handler; the
 * helpers that give roles then check the role itself.
 */
#include "pkg/api/org/members.h"

#include <algorithm>

#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/accounts.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/accesscontrol/permissions.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

// Both the listing and the paged search of the current organisation answer with this when the
// store fails, so a change of wording alters both.
constexpr std::string_view ListingCurrentOrgFailed = "Failed to get users for current organization";

// Carries no role, email or access-control metadata, because the lookup also answers people who
// may not read accounts. A field added here is shown to all of them.
struct UserLookupDTO {
  int64_t UserID = 0;
  std::string Login;
  std::string AvatarURL;
};
DESCRIBE(UserLookupDTO, FIELD(UserID, .json = "userId"), FIELD(Login, .json = "login"),
         FIELD(AvatarURL, .json = "avatarUrl"));

/// The caller with the permissions that the guard has found for another organisation. A server administrator who is no
/// member there has them under -1.
user::SignedInUser CallerIn(int64_t orgID, const models::ReqContext& c) {
  // This is a copy, so the request's own user keeps the organisation in which he is signed in.
  user::SignedInUser caller = c.User();
  // For organisation 7, permissions that were found give 7 and a null result gives -1. ListMembers
  // later uses this OrgID to look up the metadata, so it must name the entry under which the
  // permissions are held.
  caller.OrgID = c.PermissionsIn(orgID) != nullptr ? orgID : -1;
  return caller;
}

// Adding answers with the account's ID on success and on conflict alike, so a client that sent a
// login or an email learns the ID either way.
response::NormalResponse WithUserID(int status, std::string_view message, int64_t userID) {
  return response::JSON(status, json::Value::Object({{"message", message}, {"userId", userID}}));
}

}  // namespace

void OrgMembersAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using accesscontrol::Evaluator;
  using middleware::RequireOrgAdmin;
  using routing::RouteRegister;
  using routing::Wrap;
  // The lambdas below capture these objects by reference, so they may be called only while this
  // method runs.
  const accesscontrol::Middleware authorize(services.AccessControl);
  const accesscontrol::AuthorizeInOrgMiddleware authorizeInOrg(services.AccessControl, services.AccessService,
                                                               services.Users);
  // Pairs the role guard, as a fallback, with a permission. The tests run the routes with access
  // control on and off, and both ways have to admit an organisation's administrator.
  const auto may = [&](const Evaluator& evaluator) { return authorize(RequireOrgAdmin, evaluator); };
  // The permission is judged in the organisation that the path names, not in the caller's current
  // one. An Editor here who is an Admin in organisation 7 can therefore manage the members of 7.
  const auto mayThere = [&](const Evaluator& evaluator) {
    return authorizeInOrg(middleware::RequireServerAdmin, accesscontrol::UseOrgFromContextParams, evaluator);
  };
  // This is the wider fallback for the lookup: administering a dashboard, a folder or a team is
  // enough.
  const web::Handler administersAnything =
      middleware::OrgAdminDashOrFolderAdminOrTeamAdmin(services.Dashboards, services.Teams);

  const Evaluator toRead(accesscontrol::ActionOrgUsersRead);
  // The new member comes in the body as a login or email, so there is no ID in the path to narrow
  // the scope to, and the permission is asked for all users.
  const Evaluator toAdd(accesscontrol::ActionOrgUsersAdd, accesscontrol::ScopeUsersAll);
  // The placeholder stands for the route parameter: for `/org/users/12` the permission is asked
  // for user 12. If `:userId` is renamed in the routes, it has to be renamed here too.
  const std::string member = accesscontrol::Scope({"users", "id", accesscontrol::Parameter(":userId")});
  const Evaluator toChange(accesscontrol::ActionOrgUsersWrite, member);
  const Evaluator toRemove(accesscontrol::ActionOrgUsersRemove, member);
  // One of these four permissions is enough. The last three belong to people who manage teams,
  // folders or dashboards and need to find members without being allowed to list them in full.
  const Evaluator toLookUp =
      accesscontrol::EvalAny(accesscontrol::ActionOrgUsersRead, accesscontrol::ActionTeamsPermissionsWrite,
                             dashboards::ActionFoldersPermissionsWrite, dashboards::ActionDashboardsPermissionsWrite);

  const auto addRoutes = [&](RouteRegister& api) {
    api.Get("/org/users", may(toRead), Wrap(this, &OrgMembersAPI::GetOrgUsersForCurrentOrg));
    api.Get("/org/users/search", may(toRead), Wrap(this, &OrgMembersAPI::SearchOrgUsersWithPaging));
    // Calls `authorize` directly, since `may` would bring in the stricter
    // organisation-administrator fallback.
    api.Get("/org/users/lookup", authorize(administersAnything, toLookUp),
            Wrap(this, &OrgMembersAPI::GetOrgUsersForCurrentOrgLookup));
    // The quota check is listed after the permission check and before the handler, so nothing is
    // added once the quota refuses.
    api.Post("/org/users", may(toAdd), middleware::Quota(services.Quotas)("user"),
             Wrap(this, &OrgMembersAPI::AddOrgUserToCurrentOrg));
    api.Patch("/org/users/:userId", may(toChange), Wrap(this, &OrgMembersAPI::UpdateOrgUserForCurrentOrg));
    api.Delete("/org/users/:userId", may(toRemove), Wrap(this, &OrgMembersAPI::RemoveOrgUserForCurrentOrg));

    api.Get("/orgs/:orgId/users", mayThere(toRead), Wrap(this, &OrgMembersAPI::GetOrgUsers));
    api.Post("/orgs/:orgId/users", mayThere(toAdd), Wrap(this, &OrgMembersAPI::AddOrgUser));
    api.Patch("/orgs/:orgId/users/:userId", mayThere(toChange), Wrap(this, &OrgMembersAPI::UpdateOrgUser));
    api.Delete("/orgs/:orgId/users/:userId", mayThere(toRemove), Wrap(this, &OrgMembersAPI::RemoveOrgUser));
  };
  // The prefix turns `/org/users` into `/api/org/users`, and signing in is required for the whole
  // group ahead of the guards of each route.
  routes.Group("/api", addRoutes, middleware::RequireSignedIn);
}

// The caller is also the reader here, so he gets the members that his own permissions let him
// read. A failure comes back from the helper as a finished answer, which TRY passes on.
response::Response OrgMembersAPI::GetOrgUsersForCurrentOrg(models::ReqContext& c) const {
  return response::JSON(http::StatusOK, TRY(MembersOfCurrentOrg(c, c.User())));
}

// Reads as a temporary user who holds nothing but the read permission on all accounts, then cuts
// each member down to ID, login and avatar. Hidden members still stay hidden, because Prepare
// judges by the request and not by this reader.
response::Response OrgMembersAPI::GetOrgUsersForCurrentOrgLookup(models::ReqContext& c) const {
  // Whoever gives permissions on something has to find those who get them, though he may not read accounts.
  const user::SignedInUser reader = accesscontrol::BackgroundUser(
      "lookup", c.OrgID, roletype::RoleViewer,
      accesscontrol::Allow({accesscontrol::ActionOrgUsersRead}, accesscontrol::ScopeUsersAll));
  std::vector<UserLookupDTO> found;
  for (const models::OrgUserDTO& member : TRY(MembersOfCurrentOrg(c, reader))) {
    found.push_back({.UserID = member.UserId, .Login = member.Login, .AvatarURL = member.AvatarUrl});
  }
  return response::JSON(http::StatusOK, found);
}

response::Response OrgMembersAPI::GetOrgUsers(models::ReqContext& c) const {
  const int64_t orgID = TRY(request::IDParam(c, ":orgId"));
  // The query keeps a pointer to this object, so it has to stay in a named local until ListMembers
  // has returned.
  const user::SignedInUser caller = CallerIn(orgID, c);
  // Sets the organisation and the reader alone: unlike the listing of the current organisation,
  // this route does not pass on `query` and `limit`.
  return response::JSON(http::StatusOK, TRY_OR(ListMembers(c, {.OrgId = orgID, .User = &caller}),
                                               response::For(error, "Failed to get users for organization")));
}

response::Response OrgMembersAPI::SearchOrgUsersWithPaging(models::ReqContext& c) const {
  // Bad values are put right here: the tests send `page=0&perpage=-1` and get page 1 with 1000
  // entries per page.
  const request::Page page = request::RequestedPage(c);
  const models::SearchOrgUsersQuery query{
      .OrgID = c.OrgID, .Query = c.Query("query"), .Page = page.Number, .Limit = page.Size, .User = &c.User()};
  models::SearchOrgUsersQueryResult found =
      TRY_OR(services.SQLStore.SearchOrgUsers(c.Ctx(), query), response::For(error, ListingCurrentOrgFailed));
  // Runs after the store has counted and cut the page, so hidden members remain in the total and a
  // page may come out short. With four members, one of them hidden, the caller sees three and a
  // total of 4.
  Prepare(c, found.OrgUsers);
  // Reports the values that were used for the search, not the raw ones from the request.
  found.Page = query.Page;
  found.PerPage = query.Limit;
  return response::JSON(http::StatusOK, found);
}

response::Response OrgMembersAPI::AddOrgUserToCurrentOrg(models::ReqContext& c) const {
  auto command = TRY(request::Bound<models::AddOrgUserCommand>(c));
  // Assigned after binding, so the caller's current organisation wins over whatever the bound body
  // left in the field.
  command.OrgId = c.OrgID;
  return Add(c, std::move(command));
}

response::Response OrgMembersAPI::AddOrgUser(models::ReqContext& c) const {
  auto command = TRY(request::Bound<models::AddOrgUserCommand>(c));
  // The guard has checked the permission for this same path parameter, so the command must take
  // its organisation from there. It is read after the body, so a bad body is reported before a bad
  // ID.
  command.OrgId = TRY(request::IDParam(c, ":orgId"));
  return Add(c, std::move(command));
}

response::Response OrgMembersAPI::UpdateOrgUserForCurrentOrg(models::ReqContext& c) const {
  auto command = TRY(request::Bound<models::UpdateOrgUserCommand>(c));
  command.OrgId = c.OrgID;
  // The member comes from the path, since that is the ID for which the `toChange` permission was
  // asked.
  command.UserId = TRY(request::IDParam(c, ":userId"));
  return ChangeRole(c, command);
}

response::Response OrgMembersAPI::UpdateOrgUser(models::ReqContext& c) const {
  auto command = TRY(request::Bound<models::UpdateOrgUserCommand>(c));
  // Both IDs overwrite the bound values, which keeps the command on the organisation and member
  // that the guard has judged.
  command.OrgId = TRY(request::IDParam(c, ":orgId"));
  command.UserId = TRY(request::IDParam(c, ":userId"));
  return ChangeRole(c, command);
}

response::Response OrgMembersAPI::RemoveOrgUserForCurrentOrg(models::ReqContext& c) const {
  const int64_t userID = TRY(request::IDParam(c, ":userId"));
  // An account that belongs to no other organisation is deleted along with its membership. The
  // store may do this to a server administrator only if the caller is one too.
  return Remove(
      c,
      {.UserId = userID, .OrgId = c.OrgID, .ShouldDeleteOrphanedUser = true, .MayDeleteServerAdmin = c.IsZephrinAdmin});
}

response::Response OrgMembersAPI::RemoveOrgUser(models::ReqContext& c) const {
  const int64_t userID = TRY(request::IDParam(c, ":userId"));
  const int64_t orgID = TRY(request::IDParam(c, ":orgId"));
  // ShouldDeleteOrphanedUser keeps its default on this route: the tests take an account out of its
  // last organisation here and still find it afterwards.
  return Remove(c, {.UserId = userID, .OrgId = orgID, .MayDeleteServerAdmin = c.IsZephrinAdmin});
}

response::OrAnswer<std::vector<models::OrgUserDTO>> OrgMembersAPI::MembersOfCurrentOrg(
    const models::ReqContext& c, const user::SignedInUser& reader) const {
  // Filter and limit come from the request whoever the reader is, so the lookup understands them
  // too: with `limit=1` it answers a single member.
  const models::GetOrgUsersQuery query{
      .OrgId = c.OrgID, .Query = c.Query("query"), .Limit = c.QueryInt("limit"), .User = &reader};
  return TRY_OR(ListMembers(c, query), response::For(error, ListingCurrentOrgFailed));
}

Result<std::vector<models::OrgUserDTO>> OrgMembersAPI::ListMembers(const models::ReqContext& c,
                                                                   const models::GetOrgUsersQuery& query) const {
  std::vector<models::OrgUserDTO> members = TRY(services.SQLStore.GetOrgUsers(c.Ctx(), query));
  // Comes before the IDs are collected, so no metadata is looked up for members who are about to
  // be dropped.
  Prepare(c, members);
  std::set<std::string> ids;
  for (const models::OrgUserDTO& member : members) {
    ids.insert(std::to_string(member.UserId));
  }
  // Asks once for the whole set instead of once per member. The organisation is the reader's and
  // not `query.OrgId`: CallerIn may have set it to -1, and the permissions are then found there.
  auto metadata = GetMultiAccessControlMetadata(services.AccessControl, c, query.User->OrgID, "users:id:", ids);
  for (models::OrgUserDTO& member : members) {
    // The key has to be formed exactly as in `ids`, as the plain decimal ID without the
    // `users:id:` prefix.
    member.AccessControl = metadata[std::to_string(member.UserId)];
  }
  return members;
}

void OrgMembersAPI::Prepare(const models::ReqContext& c, std::vector<models::OrgUserDTO>& members) const {
  // Erases first, so that no avatar is worked out for a member who isn't shown. The list can end
  // up shorter than what the store returned, even empty.
  std::erase_if(members, [&](const auto& member) { return IsHiddenFrom(c, member.Login, services.Cfg); });
  for (models::OrgUserDTO& member : members) {
    member.AvatarUrl = dtos::GetGravatarUrl(services.Cfg, member.Email);
  }
}

response::Response OrgMembersAPI::Add(const models::ReqContext& c, models::AddOrgUserCommand command) const {
  // Goes first, so a role above the caller's own is refused before an account is looked up or a
  // membership written.
  TRY(RequireAssignableRole(c, command.Role));
  const user::User user = TRY_OR(
      services.Users.GetByLogin(c.Ctx(), {.LoginOrEmail = command.LoginOrEmail}),
      response::For(error, "Failed to get user", {{user::ErrUserNotFound, http::StatusNotFound, "User not found"}}));
  // The store adds members by ID, while the request names them by login or email. The command is
  // taken by value so that the ID can be filled in.
  command.UserId = user.ID;
  const Result<> added = services.SQLStore.AddOrgUser(c.Ctx(), command);
  // Handled apart from the other errors because this answer carries the user's ID as well as a
  // message.
  if (added.Is(models::ErrUserAlreadyInOrganization)) {
    return WithUserID(http::StatusConflict, "User is already member of this organization", user.ID);
  }
  TRY_OR(added, response::For(error, "Could not add user to organization"));
  return WithUserID(http::StatusOK, "User added to organization", user.ID);
}

response::Response OrgMembersAPI::ChangeRole(const models::ReqContext& c,
                                             const models::UpdateOrgUserCommand& command) const {
  // A role that the caller may not give ends the request here, before the store is asked to change
  // anything.
  TRY(RequireAssignableRole(c, command.Role));
  // The store itself notices that no administrator would be left, and the table turns that error
  // into a 400. Other errors get the general message.
  TRY_OR(services.SQLStore.UpdateOrgUser(c.Ctx(), command),
         response::For(error, "Failed update org user",
                       {{models::ErrLastOrganizationAdmin, 400,
                         "Cannot change role so that there is no organization admin left"}}));
  return response::Success("Organization user updated");
}

response::Response OrgMembersAPI::Remove(const models::ReqContext& c,
                                         const models::RemoveOrgUserCommand& command) const {
  // Both refusals come from the store: 400 protects the last administrator of the organisation,
  // 403 a server administrator who would be left without one.
  const models::RemoveOrgUserResult removed =
      TRY_OR(services.SQLStore.RemoveOrgUser(c.Ctx(), command),
             response::For(error, "Failed to remove user from organization",
                           {{models::ErrLastOrganizationAdmin, 400, "Cannot remove last organization admin"},
                            {models::ErrServerAdminOrphaned, 403, "Only a server admin can remove this user"}}));
  // Relies on what the store did and not on the command's flag, as an account with another
  // organisation is merely removed even when deletion of orphans was asked for.
  return response::Success(removed.UserWasDeleted ? "User deleted" : "User removed from organization");
}

}  // namespace lumeris::api
