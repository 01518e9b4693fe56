/*
 * Lets an organisation list, create and delete its plain API keys over HTTP. A request passes the
 * sign-in check, then the permission check and, for a new key, the quota before its handler runs.
 * The handlers take the organisation from the request context, never from the client, and leave
 * storage to the key service. TRY and TRY_OR end a handler early with an error response.
 */
#include "pkg/api/apikey/apikey.h"

#include "pkg/api/dtos/api_key.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/key_lifetime.h"
#include "pkg/api/steps/steps.h"
#include "pkg/components/apikeygen/apikeygen.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/apikey/apikey.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using models::ReqContext;
using response::Response;

constexpr accesscontrol::ScopeProvider Scopes{"apikeys"};

}  // namespace

void APIKeyAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;
  using middleware::RequireOrgAdmin;
  using routing::Wrap;
  // RequireOrgAdmin decides when access control is switched off. With it on, the action decides,
  // so even an editor who holds it gets through.
  const accesscontrol::Middleware authorize(services.AccessControl);
  const auto quota = middleware::Quota(services.Quotas);

  const auto addRoutes = [&](routing::RouteRegister& keys) {
    keys.Get("/", authorize(RequireOrgAdmin, ActionAPIKeyRead), Wrap(this, &APIKeyAPI::GetAPIKeys));
    // The quota stands behind the permission check, so a caller without the right is refused for
    // that first.
    keys.Post("/", authorize(RequireOrgAdmin, ActionAPIKeyCreate), quota("api_key"), Wrap(this, &APIKeyAPI::AddAPIKey));
    // The scope takes the id from the path, so a permission can be limited to single keys.
    keys.Delete("/:id", authorize(RequireOrgAdmin, {ActionAPIKeyDelete, Scopes.GetResourceScope(Parameter(":id"))}),
                Wrap(this, &APIKeyAPI::DeleteAPIKey));
  };
  routes.Group("/api/auth/keys", addRoutes, middleware::RequireSignedIn);
}

Response APIKeyAPI::GetAPIKeys(ReqContext& c) const {
  const std::vector<apikey::APIKey> keys =
      TRY_OR(services.APIKeys.GetAPIKeys(
                 c.Ctx(), {.OrgId = c.OrgID, .IncludeExpired = c.QueryBool("includeExpired"), .User = &c.User()}),
             response::For(error, "Failed to list api keys"));
  std::set<std::string> ids;
  for (const apikey::APIKey& key : keys) {
    ids.insert(std::to_string(key.Id));
  }
  auto metadata = GetMultiAccessControlMetadata(services.AccessControl, c, c.OrgID, Scopes.GetResourceScope(""), ids);
  std::vector<dtos::ApiKeyDTO> listed;
  for (const apikey::APIKey& key : keys) {
    dtos::ApiKeyDTO& entry = listed.emplace_back();
    entry = {.Id = key.Id, .Name = key.Name, .Role = key.Role};
    entry.AccessControl = std::move(metadata[std::to_string(key.Id)]);
    // A key without an expiry leaves the field unset, and it is then missing from the JSON.
    if (key.Expires) {
      entry.Expiration = Time::FromUnix(*key.Expires).Local();
    }
  }
  return response::JSON(http::StatusOK, listed);
}

Response APIKeyAPI::AddAPIKey(ReqContext& c) const {
  auto command = TRY(request::Bound<apikey::AddCommand>(c));
  // Nobody makes a key that may do more than its maker.
  if (!c.HasUserRole(command.Role)) {
    return response::Error(http::StatusForbidden, "Cannot assign a role higher than user's role");
  }
  TRY(CheckKeyLifetime(services.Cfg, command.SecondsToLive));

  // Only the hash goes to the service. The client secret leaves in this one response, and the list
  // does not show it.
  const apikeygen::GeneratedKey generated = apikeygen::New(c.OrgID, command.Name);
  command.OrgId = c.OrgID;
  command.Key = generated.HashedKey;
  const apikey::APIKey key = TRY_OR(services.APIKeys.AddAPIKey(c.Ctx(), command),
                                    response::For(error, "Failed to add API Key",
                                                  {{apikey::ErrInvalidExpiration, 400, "", response::Cause::Dropped},
                                                   {apikey::ErrDuplicate, 409, "", response::Cause::Dropped}}));
  return response::JSON(http::StatusOK,
                        dtos::NewApiKeyResult{.ID = key.Id, .Name = key.Name, .Key = generated.ClientSecret});
}

Response APIKeyAPI::DeleteAPIKey(ReqContext& c) const {
  constexpr std::string_view failed = "Failed to delete API key";
  const int64_t id = TRY(request::IDParam(c, ":id"));
  // The organisation is part of the lookup, so a key of another one is answered with 404, like an
  // id that does not exist.
  TRY_OR(services.APIKeys.DeleteApiKey(c.Ctx(), {.Id = id, .OrgId = c.OrgID}),
         response::For(error, failed, {{apikey::ErrNotFound, 404, failed}}));
  return response::Success("API key deleted");
}

}  // namespace lumeris::api
