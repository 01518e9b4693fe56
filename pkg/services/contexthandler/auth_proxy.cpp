#include "pkg/services/contexthandler/auth_proxy.h"

#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/req_context.h"
#include "pkg/services/contexthandler/auth_headers.h"
#include "pkg/setting/cfg.h"

namespace lumeris::contexthandler {
namespace {

using authproxy::Cache;

Error DetailsOf(const Error& error) {
  const auto* step = error.As<authproxy::Error>();
  return step != nullptr ? step->DetailsError : error;
}

bool IsOfCache(const Error& error) {
  return error.As<authproxy::CacheError>() != nullptr;
}

int StatusOf(const Error& error) {
  return IsOfCache(error) ? http::StatusInternalServerError : http::StatusProxyAuthenticationRequired;
}

}  // namespace

bool AuthProxyMethod::Identify(models::ReqContext& c, int64_t orgID) {
  const authproxy::AuthProxy& proxy = services.AuthProxy;
  if (!proxy.IsEnabled() || !proxy.HasHeader(c)) {
    return false;
  }
  const tracing::ScopedSpan span = services.Tracer.Start(c.Ctx(), "initContextWithAuthProxy");

  // The connection's own address: anybody can write forwarding headers.
  if (const Result<> allowed = proxy.IsAllowedIP(c.Req().RemoteAddr); !allowed) {
    logger.Error("Failed to check whitelisted IP addresses", "message", allowed.Err().Text(), "error",
                 DetailsOf(allowed.Err()));
    return HandleError(c, allowed.Err(), http::StatusProxyAuthenticationRequired);
  }
  c.User() = TRY_OR(FindCaller(c, orgID), HandleError(c, error, StatusOf(error)));
  c.IsSignedIn = true;
  logger.Debug("Successfully got user info", "userID", c.UserID, "username", c.Login);
  RecordHeaders(c);
  return true;
}

Result<user::SignedInUser> AuthProxyMethod::FindCaller(const models::ReqContext& c, int64_t orgID) const {
  const authproxy::AuthProxy& proxy = services.AuthProxy;
  const int64_t id = TRY(LogUserIn(c, Cache::Use));
  logger.Debug("Got user ID, getting full user info", "userID", id);
  Result<user::SignedInUser> caller = proxy.GetSignedInUser(c.Ctx(), id, orgID);
  if (caller || c.HasClientLeft(caller.Err())) {
    return caller;
  }

  // The remembered user may have been deleted or disabled since, and the source may bring them back.
  logger.Debug("Failed to get user info given ID, retrying without cache", "userID", id);
  if (const Result<> removed = proxy.RemoveUserFromCache(c);
      !removed && !removed.Is(remotecache::ErrCacheItemNotFound)) {
    logger.Error("Got unexpected error when removing user from auth cache", "error", removed.Err());
  }
  return proxy.GetSignedInUser(c.Ctx(), TRY(LogUserIn(c, Cache::Ignore)), orgID);
}

Result<int64_t> AuthProxyMethod::LogUserIn(const models::ReqContext& c, Cache cache) const {
  const bool ignoreCache = cache == Cache::Ignore;
  logger.Debug("Trying to log user in", "username", RawUsername(c), "ignoreCache", ignoreCache);
  Result<int64_t> id = services.AuthProxy.Login(c, cache);
  if (!id.Ok() && !c.HasClientLeft(id.Err())) {
    logger.Error(IsOfCache(id.Err()) ? "Failed to store user in cache" : "Failed to login", "username", RawUsername(c),
                 "message", id.Err().Text(), "error", DetailsOf(id.Err()), "ignoreCache", ignoreCache);
  }
  return id;
}

void AuthProxyMethod::RecordHeaders(models::ReqContext& c) const {
  c.Req().Context = WithAuthHTTPHeader(c.Ctx(), services.Cfg.AuthProxyHeaderName);
  for (const auto& [attribute, header] : services.Cfg.AuthProxyHeaders) {
    if (!header.empty()) {
      c.Req().Context = WithAuthHTTPHeader(c.Ctx(), header);
    }
  }
}

std::string_view AuthProxyMethod::RawUsername(const models::ReqContext& c) const {
  return c.Req().Header.Get(services.Cfg.AuthProxyHeaderName);
}

bool AuthProxyMethod::HandleError(const models::ReqContext& c, const Error& error, int status) const {
  c.Handle(services.Cfg, status, error.Text(), DetailsOf(error));
  return true;
}

}  // namespace lumeris::contexthandler
