/*
 * Serves the HTTP endpoints for service accounts and for turning API keys into them and back. A
 * route first checks the caller's permission for an action, limited to one account where the URL
 * names it. The handler then reads parameters and body, calls the store or the service with the
 * organization of the request, and turns the result or the error into a response. TRY and TRY_OR
 * leave a handler early with an error response, so the order of the lines is the order of the
 * checks.
 */
#include "pkg/services/serviceaccounts/api/api.h"

#include <algorithm>

#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/accesscontrol/permissions_service.h"
#include "pkg/services/serviceaccounts/accesscontrol.h"
#include "pkg/services/serviceaccounts/serviceaccounts.h"
#include "pkg/services/serviceaccounts/store.h"

namespace lumeris::serviceaccounts::api {
namespace {

using models::ReqContext;
using response::Response;

constexpr std::string_view RetrievalFailed = "Failed to retrieve service account";
constexpr std::string_view CreationFailed = "Failed to create service account";

// Marks a failure in the callback of the creation, so that the handler can tell it from the
// store's own errors.
constexpr errors::Named ErrCreatorWithoutPermissions{"no permissions for the creator"};

// The handler copies id and name from the account that it also puts in whole; the message keeps
// its default.
struct UpdateAnswer {
  int64_t Id = 0;
  std::string Message = "Service account updated";
  std::string Name;
  ServiceAccountProfileDTO ServiceAccount;
};

DESCRIBE(UpdateAnswer, FIELD(Id, .json = "id"), FIELD(Message, .json = "message"), FIELD(Name, .json = "name"),
         FIELD(ServiceAccount, .json = "serviceaccount"));

// Keeps callers from giving an account or key a role that they don't hold themselves. Without a
// role there is nothing to check. An invalid role gives 400 before the caller's own role is looked
// at; a valid one that the caller lacks gives 403.
response::OrAnswer<> CheckRole(const ReqContext& c, const std::optional<roletype::RoleType>& role) {
  if (role && !role->IsValid()) {
    return response::Error(http::StatusBadRequest, ErrServiceAccountInvalidRole.Text, ErrServiceAccountInvalidRole);
  }
  if (role && !c.HasUserRole(*role)) {
    return response::Error(http::StatusForbidden, ErrServiceAccountRolePrivilegeDenied.Text,
                           ErrServiceAccountRolePrivilegeDenied);
  }
  return {};
}

SearchServiceAccountsQuery SearchOf(const ReqContext& c) {
  const request::Page page = request::RequestedPage(c);
  SearchServiceAccountsQuery query{
      .OrgID = c.OrgID, .Query = c.Query("query"), .Page = page.Number, .PerPage = page.Size};
  // Only one filter applies: when both parameters are set, "disabled" wins. With neither, the
  // query keeps its default filter.
  if (c.QueryBool("disabled")) {
    query.Filter = FilterOnlyDisabled;
  } else if (c.QueryBool("expiredTokens")) {
    query.Filter = FilterOnlyExpiredTokens;
  }
  return query;
}

}  // namespace

// The routes refer to this object, which must therefore outlive them.
void ServiceAccountsAPI::RegisterAPIEndpoints(routing::RouteRegister& routes) const {
  using API = ServiceAccountsAPI;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const auto may = [&](std::string_view action) { return authorize(middleware::RequireOrgAdmin, action); };
  // The scope takes the id from the URL: for /api/serviceaccounts/7 the caller needs the action on
  // serviceaccounts:id:7.
  const auto mayOnAccount = [&](std::string_view action) {
    return authorize(middleware::RequireOrgAdmin, {action, ByURLParamScope});
  };

  routes.Group("/api/serviceaccounts", [&](routing::RouteRegister& accounts) {
    accounts.Get("/search", may(ActionRead), Wrap(this, &API::SearchOrgServiceAccountsWithPaging));
    accounts.Post("/", may(ActionCreate), Wrap(this, &API::CreateServiceAccount));
    accounts.Get("/:serviceAccountId", mayOnAccount(ActionRead), Wrap(this, &API::RetrieveServiceAccount));
    accounts.Patch("/:serviceAccountId", mayOnAccount(ActionWrite), Wrap(this, &API::UpdateServiceAccount));
    accounts.Delete("/:serviceAccountId", mayOnAccount(ActionDelete), Wrap(this, &API::DeleteServiceAccount));
    accounts.Get("/:serviceAccountId/tokens", mayOnAccount(ActionRead), Wrap(this, &API::ListTokens));
    accounts.Post("/:serviceAccountId/tokens", mayOnAccount(ActionWrite), Wrap(this, &API::CreateToken));
    // Tokens count as part of their account: removing one takes the write permission, not the one
    // for deletion.
    accounts.Delete("/:serviceAccountId/tokens/:tokenId", mayOnAccount(ActionWrite), Wrap(this, &API::DeleteToken));
    accounts.Get("/migrationstatus", may(ActionRead), Wrap(this, &API::GetAPIKeysMigrationStatus));
    // This route and the two migrations name no service account, so they ask for the create
    // permission without a scope.
    accounts.Post("/hideApiKeys", may(ActionCreate), Wrap(this, &API::HideApiKeysTab));
    accounts.Post("/migrate", may(ActionCreate), Wrap(this, &API::MigrateApiKeysToServiceAccounts));
    accounts.Post("/migrate/:keyId", may(ActionCreate), Wrap(this, &API::ConvertToServiceAccount));
    accounts.Post("/:serviceAccountId/revert/:keyId", mayOnAccount(ActionDelete), Wrap(this, &API::RevertApiKey));
  });
}

response::OrAnswer<int64_t> ServiceAccountsAPI::AccountID(const ReqContext& c) {
  return request::IDParam(c, ":serviceAccountId", "Service Account ID is invalid");
}

// Looks the id up together with the caller's organization. A missing account gives 404 with the
// same text as other failures, so only the status tells them apart.
response::OrAnswer<ServiceAccountProfileDTO> ServiceAccountsAPI::Account(const ReqContext& c) const {
  const int64_t id = TRY(AccountID(c));
  return TRY_OR(
      services.Store.RetrieveServiceAccount(c.Ctx(), c.OrgID, id),
      response::For(error, RetrievalFailed, {{ErrServiceAccountNotFound, http::StatusNotFound, RetrievalFailed}}));
}

// Adds the avatar and, on request, what the caller may do with the account. Search results and
// profiles both fit, since only Id, Name, AvatarUrl and AccessControl are used.
template <class Record>
void ServiceAccountsAPI::Decorate(const ReqContext& c, Record& account) const {
  account.AvatarUrl = dtos::GetGravatarUrlWithDefault(services.Cfg, "", account.Name);
  const user::PermissionSet* permissions = c.PermissionsIn(c.OrgID);
  // The metadata costs extra work and is added only if the caller has permissions in this
  // organization, access control is on and the URL asks for it. Otherwise the field stays as it
  // was.
  if (permissions != nullptr && !services.AccessControl.IsDisabled() && c.QueryBool("accesscontrol")) {
    const std::string id = std::to_string(account.Id);
    // The helper takes a list of ids and returns a map by id. For account 7 the prefix and "7"
    // make up the scope serviceaccounts:id:7.
    account.AccessControl = accesscontrol::GetResourcesMetadata(*permissions, ScopeIDPrefix, {id})[id];
  }
}

Response ServiceAccountsAPI::SearchOrgServiceAccountsWithPaging(ReqContext& c) const {
  SearchServiceAccountsResult found =
      TRY_OR(services.Store.SearchOrgServiceAccounts(c.Ctx(), SearchOf(c), c.User()),
             response::For(error, "Failed to get service accounts for current organization"));
  // The tokens are counted account by account, so a page of 50 accounts takes 50 calls to
  // CountTokens.
  for (ServiceAccountDTO& account : found.ServiceAccounts) {
    Decorate(c, account);
    account.Tokens = CountTokens(c, account.Id);
  }
  return response::JSON(http::StatusOK, found);
}

Response ServiceAccountsAPI::CreateServiceAccount(ReqContext& c) const {
  const auto form = TRY(request::Bound<CreateServiceAccountForm>(c, BadRequestData));
  TRY(CheckRole(c, form.Role));
  const bool withAccessControl = !services.AccessControl.IsDisabled();
  // Passed to the store because the id exists only once the account does. Use the given ctx here
  // and not that of the request, for it may carry the store's transaction.
  const auto makeCreatorAdmin = [&](const Context& ctx, int64_t id) -> Result<> {
    // A caller that is not a real user gets no permission of its own, and the creation still
    // succeeds.
    if (withAccessControl && c.IsRealUser()) {
      // Wraps both errors: the marker selects the message below, and the cause is kept.
      TRY_OR(services.Permissions.SetUserPermission(ctx, c.OrgID, {.ID = c.UserID}, std::to_string(id), "Admin"),
             errors::Format("%w: %w", ErrCreatorWithoutPermissions, error));
    }
    return {};
  };
  // An account that already exists gives 400. A failed permission gives 500 with a text of its
  // own, so the client can see which part of the creation went wrong.
  const ServiceAccountDTO account =
      TRY_OR(services.Store.CreateServiceAccount(c.Ctx(), c.OrgID, form, makeCreatorAdmin),
             response::For(error, CreationFailed,
                           {{ErrServiceAccountAlreadyExists, http::StatusBadRequest, CreationFailed},
                            {ErrCreatorWithoutPermissions, http::StatusInternalServerError,
                             "Failed to set permissions for service account creator"}}));
  // The cached permissions of the creator predate the new account. Left in place, they could deny
  // the creator access to it.
  if (withAccessControl) {
    services.AccessService.ClearUserPermissionCache(c.User());
  }
  return response::JSON(http::StatusCreated, account);
}

Response ServiceAccountsAPI::RetrieveServiceAccount(ReqContext& c) const {
  ServiceAccountProfileDTO account = TRY(Account(c));
  Decorate(c, account);
  account.Tokens = CountTokens(c, account.Id);
  return response::JSON(http::StatusOK, account);
}

// Id, body and role are checked before the store is called, so a request that is turned down here
// changes nothing.
Response ServiceAccountsAPI::UpdateServiceAccount(ReqContext& c) const {
  const int64_t id = TRY(AccountID(c));
  const auto form = TRY(request::Bound<UpdateServiceAccountForm>(c, BadRequestData));
  TRY(CheckRole(c, form.Role));
  ServiceAccountProfileDTO account =
      TRY_OR(services.Store.UpdateServiceAccount(c.Ctx(), c.OrgID, id, form),
             response::For(error, "Failed update service account",
                           {{ErrServiceAccountNotFound, http::StatusNotFound, RetrievalFailed}}));
  Decorate(c, account);
  return response::JSON(http::StatusOK,
                        UpdateAnswer{.Id = account.Id, .Name = account.Name, .ServiceAccount = account});
}

Response ServiceAccountsAPI::DeleteServiceAccount(ReqContext& c) const {
  // AccountID would do the same but spells its message differently: "Service Account ID is
  // invalid".
  const int64_t id = TRY(request::IDParam(c, ":serviceAccountId", "Service account ID is invalid"));
  // Deletion goes through the service, whereas creation and update call the store directly.
  TRY_OR(services.Service.DeleteServiceAccount(c.Ctx(), c.OrgID, id),
         response::For(error, "Service account deletion error"));
  return response::Success("Service account deleted");
}

Response ServiceAccountsAPI::GetAPIKeysMigrationStatus(ReqContext& c) const {
  const APIKeysMigrationStatus status =
      TRY_OR(services.Store.GetAPIKeysMigrationStatus(c.Ctx(), c.OrgID), response::For(error, InternalServerError));
  return response::JSON(http::StatusOK, status);
}

Response ServiceAccountsAPI::HideApiKeysTab(ReqContext& c) const {
  TRY_OR(services.Store.HideApiKeysTab(c.Ctx(), c.OrgID), response::For(error, InternalServerError));
  return response::Success("API keys hidden");
}

// Converts the keys of the whole organization in one call to the store. On failure the answer does
// not tell which key was the cause.
Response ServiceAccountsAPI::MigrateApiKeysToServiceAccounts(ReqContext& c) const {
  TRY_OR(services.Store.MigrateApiKeysToServiceAccounts(c.Ctx(), c.OrgID), response::For(error, InternalServerError));
  return response::Success("API keys migrated to service accounts");
}

// Converts a single key. An invalid id in the URL ends the request before the store is reached.
Response ServiceAccountsAPI::ConvertToServiceAccount(ReqContext& c) const {
  const int64_t keyID = TRY(request::IDParam(c, ":keyId", "Key ID is invalid"));
  TRY_OR(services.Store.MigrateApiKey(c.Ctx(), c.OrgID, keyID), response::For(error, "Error converting API key"));
  return response::Success("Service accounts migrated");
}

// Turns a token of a service account back into an API key. Both ids come from the URL, and the
// key's role is checked before anything is changed.
Response ServiceAccountsAPI::RevertApiKey(ReqContext& c) const {
  constexpr std::string_view Failed = "error reverting to API key";
  const int64_t keyID = TRY(request::IDParam(c, ":keyId", "key ID is invalid"));
  const int64_t id = TRY(request::IDParam(c, ":serviceAccountId", "service account ID is invalid"));

  // The key gets back the role that it had before its conversion, however far its account has been demoted since.
  const std::vector<apikey::APIKey> tokens = TRY_OR(
      services.Store.ListTokens(c.Ctx(), {.OrgID = c.OrgID, .ServiceAccountID = id}), response::For(error, Failed));
  // An Editor can't revert a key that was Admin, even if the account is only a Viewer by now:
  // CheckRole answers 403. An id that is not among the account's tokens has no role to check here
  // and goes on to the store, which gets both ids.
  if (const auto key = std::ranges::find(tokens, keyID, &apikey::APIKey::Id); key != tokens.end()) {
    TRY(CheckRole(c, key->Role));
  }
  TRY_OR(services.Store.RevertApiKey(c.Ctx(), c.OrgID, id, keyID), response::For(error, Failed));
  return response::Success("reverted service account to API key");
}

}  // namespace lumeris::serviceaccounts::api
