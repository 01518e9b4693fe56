/*
 * Serves the HTTP side of live messaging under /api/live: opening a WebSocket, publishing to a
 * channel, listing channels and asking about one. Requests pass the sign-in guard first, then go
 * to the live service or, for the one supported info path, to the dashboard activity. Errors from
 * publishing are turned into statuses in one place.
 */
#include "pkg/api/live/live.h"

#include "base/http/reply.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/live/dashboard_activity.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/live/live.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "plugin-sdk/live/channel.h"

namespace lumeris::api {
namespace {

// Data stays raw JSON, so the payload is passed on as text without being decoded into a type.
struct LivePublishCmd {
  std::string Channel;
  json::Raw Data;
};
DESCRIBE(LivePublishCmd, FIELD(Channel, .json = "channel"), FIELD(Data, .json = "data"));

// Only an invalid channel ID is explained to the client in its own words; other errors show just
// the standard text of their status.
response::Response Refusal(const Error& error) {
  if (error.Is(plugin_sdk::live::ErrInvalidChannelID)) {
    return response::Error(http::StatusBadRequest, error.Text());
  }
  if (error.Is(ErrCanceled)) {  // With its cause, the response to a client that has left is a 499.
    return response::Error(http::StatusInternalServerError, http::StatusText(http::StatusInternalServerError), error);
  }
  // A client error's code may lie outside HTTP's error range. A 403 is passed on as 403, whereas a
  // code of 107 becomes 500.
  const auto* clientError = error.As<hub::ClientError>();
  const bool hasStatus = clientError != nullptr && clientError->Code >= http::StatusBadRequest;
  const int status = hasStatus ? clientError->Code : http::StatusInternalServerError;
  return response::Error(status, http::StatusText(status));
}

}  // namespace

void LiveAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  const auto addRoutes = [&](routing::RouteRegister& live) {
    // Not wrapped like the others, because Connect writes to the connection itself and returns no
    // response. The handlers hold this, so the object must outlive the routes.
    live.Get("/ws", [this](models::ReqContext& c) { Connect(c); });
    live.Post("/publish", Wrap(this, &LiveAPI::HandleHTTPPublish));
    live.Get("/list", Wrap(this, &LiveAPI::HandleListHTTP));
    live.Get("/info/*", Wrap(this, &LiveAPI::HandleInfoHTTP));
  };
  routes.Group("/api/live", addRoutes, middleware::RequireSignedIn);
}

void LiveAPI::Connect(models::ReqContext& c) const {
  // Browsers let a page from any site open a WebSocket and send the user's cookies along, so the
  // origin has to be checked before the connection is handed over.
  if (services.Live.AllowsOrigin(c.Req())) {
    services.Live.Connect(c.Resp(), c.Req(), c);
  } else {
    http::ReplyError(c.Resp(), http::StatusText(http::StatusForbidden), http::StatusForbidden);
  }
}

response::Response LiveAPI::HandleHTTPPublish(models::ReqContext& c) const {
  auto command = TRY(request::Bound<LivePublishCmd>(c));
  // Moves the payload out, so command.Data is not to be read afterwards. Success is answered with
  // an empty JSON object.
  TRY_OR(services.Live.Publish(c.Ctx(), c, command.Channel, std::move(command.Data.Text)), Refusal(error));
  return response::JSON(http::StatusOK, std::map<std::string, std::string>());
}

response::Response LiveAPI::HandleListHTTP(models::ReqContext& c) const {
  // Limited to the organisation the caller is signed in to.
  const std::vector<managedstream::ManagedChannel> channels =
      TRY_OR(services.Live.ListChannels(c.Ctx(), c.OrgID),
             response::Error(http::StatusInternalServerError, "Internal Server Error", error));
  return response::JSONStreaming(
      http::StatusOK, std::map<std::string, std::vector<managedstream::ManagedChannel>>{{"channels", channels}});
}

response::Response LiveAPI::HandleInfoHTTP(models::ReqContext& c) const {
  // The only channel with info. It tells whether anyone in the caller's organisation is observing;
  // any other path gets a 404 with a JSON message.
  if (request::Param(c, "*") == "zephrin/dashboards/gitops") {
    const bool active = services.Dashboards.HasGitOpsObserver(c.OrgID);
    return response::JSON(http::StatusOK, std::map<std::string, bool>{{"active", active}});
  }
  return response::JSONStreaming(
      http::StatusNotFound, std::map<std::string, std::string>{{"message", "Info is not supported for this channel"}});
}

}  // namespace lumeris::api
