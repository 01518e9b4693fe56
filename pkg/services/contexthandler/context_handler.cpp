#include "pkg/services/contexthandler/context_handler.h"

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/models/req_context.h"
#include "pkg/services/contexthandler/ctxkey/ctxkey.h"
#include "pkg/services/contexthandler/identity_method.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::contexthandler {
namespace {

constexpr std::string_view OrgHeader = "X-Zephrin-Org-Id";
constexpr std::string_view OrgParameter = "targetOrgId";

int64_t OrgOfHeader(const models::ReqContext& c) {
  const std::string_view value = c.Req().Header.Get(OrgHeader);
  if (value.empty()) {
    return 0;
  }
  const Result<int64_t> orgID = text::ParseInt(value);
  if (!orgID) {
    c.Logger.Debug("Received invalid header", "header", OrgHeader, "value", value);
  }
  return orgID.Or(0);
}

/// The organisation that the request asks for, or 0. The query has the last word.
int64_t SelectOrg(const models::ReqContext& c) {
  const int64_t ofHeader = OrgOfHeader(c);
  url::Values query;
  if (const Result<> parsed = query.AddEncoded(c.Req().URL.RawQuery); !parsed) {
    c.Logger.Error("Failed to parse query parameters", "error", parsed.Err());
  }
  if (!query.Has(OrgParameter)) {
    return ofHeader;
  }
  const Result<int64_t> ofQuery = text::ParseInt(query.Get(OrgParameter));
  if (!ofQuery) {
    c.Logger.Error("Invalid target organization ID", "error", ofQuery.Err());
  }
  return ofQuery.Or(ofHeader);
}

void NameCaller(tracing::Span& span, const user::SignedInUser& caller) {
  if (span.IsRecording()) {
    static constexpr std::string_view Keys[] = {"uname", "orgId", "userId"};
    const tracing::EventValue values[] = {{.Str = caller.Login}, {.Num = caller.OrgID}, {.Num = caller.UserID}};
    span.AddEvents(Keys, values);
  }
}

/// Data sources get the other fields. They must not learn the password that a proxy in front has asked for, and one of
/// them may be this very server, which takes the proxy's word for who somebody is.
void RemoveProxyCredentials(const setting::Cfg& cfg, http::Header& header) {
  if (cfg.AuthProxyEnabled) {
    header.Del(cfg.AuthProxyHeaderName);
  }
  const auto isPassword = [](std::string_view value) { return text::AsciiStartsWithFold(value, "Basic "); };
  std::vector<std::string_view> values = header.Values("Authorization");
  if (std::erase_if(values, isPassword) > 0) {
    header.Del("Authorization");
    for (const std::string_view token : values) {
      header.Add("Authorization", token);
    }
  }
}

}  // namespace

ContextHandler::ContextHandler(const Services& services, std::vector<IdentityMethod*> methods)
    : services(services),
      methods(std::move(methods)),
      returnsLogin(services.Features.IsEnabled(featuremgmt::FlagReturnUnameHeader)) {}

web::Middleware ContextHandler::Middleware() const {
  return [this](http::Handler next) -> http::Handler {
    return [this, next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      Serve(writer, request, next);
    };
  };
}

void ContextHandler::Serve(http::ResponseWriter& writer, http::Request& request, const http::Handler& next) const {
  const web::Context& context = web::ContextOf(request);
  const web::Context::Binding binding(context, writer, request);
  const tracing::ScopedSpan span = services.Tracer.Start(request.Context, "Auth - Middleware");

  models::ReqContext& c = AttachReqContext(context);
  Identify(c);
  RemoveProxyCredentials(services.Cfg, request.Header);
  c.Logger = c.Logger.New("userId", c.UserID, "orgId", c.OrgID, "uname", c.Login);
  NameCaller(*span, c);
  UpdateLastSeen(c);
  if (returnsLogin) {
    c.Resp().Header().Add("zephrin-uname", c.Login);
  }
  // When a method has refused the request, the next middleware ends the chain.
  next(c.Resp(), request);
}

models::ReqContext& ContextHandler::AttachReqContext(const web::Context& context) const {
  http::Request& request = context.Req();
  const std::string traceID = tracing::TraceIDFromContext(request.Context, /*sampledOnly=*/false);
  const auto made =
      std::make_shared<models::ReqContext>(context, traceID.empty() ? logger : logger.New("traceID", traceID));
  request.Context = request.Context.With(ctxkey::Key, made);
  return *made;
}

void ContextHandler::Identify(models::ReqContext& c) const {
  const int64_t orgID = SelectOrg(c);
  for (IdentityMethod* method : methods) {
    if (method->Identify(c, orgID)) {
      return;
    }
  }
}

void ContextHandler::UpdateLastSeen(const models::ReqContext& c) const {
  if (!c.ShouldUpdateLastSeenAt(services.Clock.Now())) {
    return;
  }
  c.Logger.Debug("Updating last user_seen_at", "user_id", c.UserID);
  if (const Result<> updated = services.Users.UpdateLastSeenAt(c.Ctx(), {.UserId = c.UserID, .OrgId = c.OrgID});
      !updated && !c.AnswerIfClientLeft(updated.Err())) {
    c.Logger.Error("Failed to update last_seen_at", "error", updated.Err());
  }
}

}  // namespace lumeris::contexthandler
