#include "pkg/services/contexthandler/api_key.h"

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/components/apikeygenprefixed/apikeygenprefixed.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/req_context.h"
#include "pkg/services/apikey/apikey.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/services/user/user.h"
#include "pkg/util/encoding.h"

namespace lumeris::contexthandler {
namespace {

using apikey::APIKey;

/// Empty when the field holds none.
std::string PresentedKey(std::string_view authorization) {
  if (authorization.empty() || text::ConsumePrefix(authorization, "Bearer ")) {
    return std::string(authorization);
  }
  const Result<util::BasicAuth> basic = util::DecodeBasicAuthHeader(authorization);
  return basic && basic->User == "api_key" ? basic->Password : "";
}

}  // namespace

APIKeyMethod::APIKeyMethod(const Services& services)
    : services(services),
      stamps(services.Clock, std::bind_front(&apikey::Service::UpdateAPIKeyLastUsedDate, &services.APIKeys)) {}

bool APIKeyMethod::Identify(models::ReqContext& c, int64_t /*orgID*/) {
  const std::string presented = PresentedKey(c.Req().Header.Get("Authorization"));
  if (presented.empty()) {
    return false;
  }
  const tracing::ScopedSpan span = services.Tracer.Start(c.Ctx(), "initContextWithAPIKey");
  c.Req().Context = WithAuthHTTPHeader(c.Ctx(), "Authorization");

  const Result<APIKey> key = presented.starts_with(apikeygenprefixed::Prefix) ? FindPrefixed(c.Ctx(), presented)
                                                                              : FindLegacy(c.Ctx(), presented);
  if (key) {
    SignInOrRefuse(c, *key);
  } else {
    const bool invalid = key.Is(apikeygen::ErrInvalidApiKey) || key.Is(apikey::ErrInvalid);
    c.JsonApiErr(invalid ? http::StatusUnauthorized : http::StatusInternalServerError, "invalid API key", key.Err());
  }
  return true;
}

Result<APIKey> APIKeyMethod::FindPrefixed(const Context& ctx, std::string_view presented) {
  if (const std::optional<std::string> hash = verified.HashOf(presented)) {
    return services.APIKeys.GetAPIKeyByHash(ctx, *hash);
  }
  std::string hash = TRY(apikeygenprefixed::Decode(presented)).Hash();
  APIKey key = TRY(services.APIKeys.GetAPIKeyByHash(ctx, hash));
  verified.Remember(presented, std::move(hash));
  return key;
}

Result<APIKey> APIKeyMethod::FindLegacy(const Context& ctx, std::string_view presented) {
  const apikeygen::ApiKeyJson claim = TRY(apikeygen::Decode(presented));
  APIKey key = TRY(services.APIKeys.GetApiKeyByName(ctx, {.KeyName = claim.Name, .OrgId = claim.OrgId}));
  // Compared, because the name may since have gone to a new key.
  if (verified.HashOf(presented) == key.Key) {
    return key;
  }
  if (!apikeygen::IsValid(claim, key.Key)) {
    return apikeygen::ErrInvalidApiKey;
  }
  verified.Remember(presented, key.Key);
  return key;
}

void APIKeyMethod::SignInOrRefuse(models::ReqContext& c, const APIKey& key) {
  if (key.Expires && services.Clock.Now().Unix() >= *key.Expires) {
    c.JsonApiErr(http::StatusUnauthorized, "Expired API key");
    return;
  }
  if (key.IsRevoked.value_or(false)) {
    c.JsonApiErr(http::StatusUnauthorized, "Revoked token");
    return;
  }
  stamps.Stamp(key.Id, c.Logger);

  if (const int64_t serviceAccountID = key.ServiceAccountId.value_or(0); serviceAccountID > 0) {
    SignInAsServiceAccount(c, serviceAccountID, key.OrgId);
    return;
  }
  c.User() = {.OrgID = key.OrgId, .OrgRole = key.Role, .ApiKeyID = key.Id};
  c.Logger = c.Logger.New("apiKey", key.Name);  // No login tells such callers apart.
  c.IsSignedIn = true;
}

void APIKeyMethod::SignInAsServiceAccount(models::ReqContext& c, int64_t serviceAccountID, int64_t orgID) const {
  Result<user::SignedInUser> account =
      services.Users.GetSignedInUserWithCacheCtx(c.Ctx(), {.UserId = serviceAccountID, .OrgId = orgID});
  if (!account) {
    if (c.AnswerIfClientLeft(account.Err())) {
      return;
    }
    c.Logger.Error("Failed to link API key to service account in", "id", serviceAccountID, "org", orgID, "err",
                   account.Err());
    c.JsonApiErr(http::StatusInternalServerError, "Unable to link API key to service account", account.Err());
  } else if (account->IsDisabled) {
    c.JsonApiErr(http::StatusUnauthorized, "Service account is disabled");
  } else {
    c.User() = std::move(*account);
    c.IsSignedIn = true;
  }
}

}  // namespace lumeris::contexthandler
