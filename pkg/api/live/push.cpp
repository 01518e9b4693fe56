/*
 * Takes data that clients push, by a POST or as messages over a WebSocket, and hands it either to
 * a managed stream or to the pipeline of channel rules. For a stream, the data is converted to
 * frames in the format the address names, and each frame is pushed under its name. For the
 * pipeline, the raw body goes to the rule that matches the channel. A POST reports its outcome as
 * a status without a body; a socket has just the result of its callback, and the details go to the
 * log.
 */
#include "pkg/api/live/push.h"

#include "base/http/reply.h"
#include "base/io/io.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
#include "pkg/api/live/push_socket.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/live/convert/convert.h"
#include "pkg/services/live/live.h"
#include "pkg/services/live/livecontext/livecontext.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "pkg/services/live/pipeline/pipeline.h"
#include "pkg/web/binding.h"
#include "pkg/web/input_observer.h"
#include "plugin-sdk/live/channel.h"

namespace lumeris::api {
namespace {

// Answers with an empty body; the reason for a failure is in the log.
response::NormalResponse Status(int status) {
  return response::Respond(status, "");
}

/// Enough of a body to see what was wrong with it.
std::string_view Excerpt(std::string_view body) {
  // The view points into the body, which has to stay alive while it is used.
  return text::FirstBytes(body, 1024);
}

/// Looks at the address alone. Looking for a field in a form, too, would use up a body that is sent as one, as `curl
/// -d` does.
std::string FrameFormatOf(const models::ReqContext& c) {
  constexpr std::string_view name = "zq_live_frame_format";
  // Tells the observer, if the request has one, which parameter is read here, since the query is
  // read directly below.
  if (const web::InputObserver* observer = c.Ctx().Value(web::InputObserverKey)) {
    observer->Parameter(name);
  }
  // Case doesn't matter: "?zq_live_frame_format=Labels_Column" gives "labels_column", and so does
  // a parameter that is empty or absent.
  const std::string format = text::AsciiLower(c.Req().URL.Query().Get(name));
  return format.empty() ? "labels_column" : format;
}

/// Pushes each frame to the stream, with its name as the path. Frames before a failure stay pushed.
Result<> PushFrames(const Context& ctx, managedstream::Runner& streams, int64_t orgID, std::string_view streamID,
                    const data::Frames& frames) {
  // Comes before the loop, so the stream is made even if there are no frames.
  const std::shared_ptr<managedstream::NamespaceStream> stream = streams.GetOrCreateStream(orgID, "stream", streamID);
  for (const data::FramePtr& frame : frames) {
    // Checked before each frame, so that a cancelled request stops in the middle of a long list.
    // Sockets pass an empty context.
    TRY(ctx.Check());
    TRY(stream->Push(ctx, frame->Name, *frame));
  }
  return {};
}

// Gives either the body or the answer to send instead; handlers use TRY to return that answer at
// once.
response::OrAnswer<std::string> BodyOf(models::ReqContext& c, const log::Logger& logger) {
  // A request without a body counts as an empty one. Reading is limited, so a huge body can't fill
  // the memory.
  Result<std::string> body = c.Req().Body ? io::ReadAll(*c.Req().Body, web::MaxBodySize) : std::string();
  if (!body) {
    logger.Error("Error reading body", "error", body.Err());
    return Status(body.Is(io::ErrTooLarge) ? http::StatusRequestEntityTooLarge : http::StatusInternalServerError);
  }
  return *std::move(body);
}

}  // namespace

// The whole group needs a signed-in user, and the sockets need an administrator of the
// organisation as well.
void LivePushAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using routing::Wrap;
  logger.Info("Live Push Gateway initialization");
  const auto addRoutes = [&](routing::RouteRegister& live) {
    live.Post("/push/:streamId", Wrap(this, &LivePushAPI::Handle));
    live.Get("/push/:streamId", middleware::RequireOrgAdmin, [this](models::ReqContext& c) { ConnectStreamPush(c); });
    // Without a pipeline the POST route doesn't exist, as its handler uses the pipeline unchecked.
    // The GET route below exists either way and answers 404 by itself.
    if (services.Pipeline != nullptr) {
      live.Post("/pipeline/push/*", Wrap(this, &LivePushAPI::HandlePipelinePush));
    }
    live.Get("/pipeline/push/*", middleware::RequireOrgAdmin,
             [this](models::ReqContext& c) { ConnectPipelinePush(c); });
  };
  routes.Group("/api/live", addRoutes, middleware::RequireSignedIn);
}

// Converts the whole body before the first push, so data that can't be converted leaves the stream
// untouched. A failed push, though, may come after some frames have gone out.
response::Response LivePushAPI::Handle(models::ReqContext& c) const {
  const std::string& streamID = request::Param(c, ":streamId");
  const std::string format = FrameFormatOf(c);
  const std::string body = TRY(BodyOf(c, logger));
  logger.Debug("Live Push request", "protocol", "http", "streamId", streamID, "bodyLength", body.size(), "frameFormat",
               format);
  const Result<data::Frames> frames = convert::Convert(body, format, services.Clock);
  if (!frames) {
    // An unknown format is the client's mistake and gives 400; other conversion errors give 500.
    logger.Error("Error converting metrics", "error", frames.Err(), "frameFormat", format);
    return Status(frames.Is(convert::ErrUnsupportedFrameFormat) ? http::StatusBadRequest
                                                                : http::StatusInternalServerError);
  }
  if (const Result<> pushed = PushFrames(c.Ctx(), services.ManagedStreams, c.OrgID, streamID, *frames); !pushed) {
    // A client that has gone isn't a failure worth logging. The request has been answered by then,
    // so an empty response is returned.
    if (c.AnswerIfClientLeft(pushed.Err())) {
      return {};
    }
    logger.Error("Error pushing frame", "error", pushed.Err(), "data", Excerpt(body));
    return Status(http::StatusInternalServerError);
  }
  return Status(http::StatusOK);
}

// Maps the outcomes of the pipeline to a status: 200 when a rule converted the data, 403 when the
// rule's own check refuses the user, 404 when nothing converted it, and 400 for a malformed
// channel.
response::Response LivePushAPI::HandlePipelinePush(models::ReqContext& c) const {
  const std::string& channel = request::Param(c, "*");
  const std::string body = TRY(BodyOf(c, logger));
  logger.Debug("Live channel push request", "protocol", "http", "channel", channel, "bodyLength", body.size());
  // Gathers the steps that can fail, so that their errors are logged and answered in one place
  // below. Refusal and "not found" are plain results, not errors.
  const auto process = [&]() -> Result<int> {
    const auto rule = TRY(services.Pipeline->Get(c.OrgID, channel));
    if (rule && rule->PublishAuth && !TRY(rule->PublishAuth->CanPublish(c.Ctx(), c))) {
      return http::StatusForbidden;
    }
    // Puts a copy of the user into the context for the steps of the pipeline.
    const Context ctx = livecontext::SetContextSignedUser(c.Ctx(), std::make_shared<const user::SignedInUser>(c));
    const bool converted = TRY(services.Pipeline->ProcessInput(ctx, c.OrgID, channel, body));
    return converted ? http::StatusOK : http::StatusNotFound;
  };
  const Result<int> status = process();
  if (!status) {
    if (c.AnswerIfClientLeft(status.Err())) {
      return {};
    }
    logger.Error("Pipeline input processing error", "error", status.Err(), "body", Excerpt(body));
    return Status(status.Is(plugin_sdk::live::ErrInvalidChannelID) ? http::StatusBadRequest
                                                                   : http::StatusInternalServerError);
  }
  if (*status == http::StatusNotFound) {
    logger.Error("No conversion rule for a channel", "error", "", "channel", channel);
  }
  return Status(*status);
}

// Pushes each message of a WebSocket as Handle does a body. The format is read once, from the
// address that opened the connection, and holds for all its messages.
void LivePushAPI::ConnectStreamPush(models::ReqContext& c) const {
  // Browsers let a page open sockets to other sites, so the origin is checked here, while a plain
  // HTTP answer can still be given.
  if (!services.Live.AllowsOrigin(c.Req())) {
    http::ReplyError(c.Resp(), http::StatusText(http::StatusForbidden), http::StatusForbidden);
    return;
  }
  // Captures copies of what it needs and not the request, which therefore isn't kept by the
  // callback.
  const auto take = [services = services, orgID = c.OrgID, streamID = request::Param(c, ":streamId"),
                     format = FrameFormatOf(c), logger = log::New("live.push_ws")](const std::string& message) {
    logger.Debug("Live Push request", "protocol", "http", "streamId", streamID, "bodyLength", message.size(),
                 "frameFormat", format);
    const Result<data::Frames> frames = convert::Convert(message, format, services.Clock);
    // A message that can't be converted is logged and skipped with true, whereas a failed push
    // gives false.
    if (!frames) {
      logger.Error("Error converting metrics", "error", frames.Err(), "frameFormat", format);
      return true;
    }
    const Result<> pushed = PushFrames({}, services.ManagedStreams, orgID, streamID, *frames);
    if (!pushed) {
      logger.Error("Error pushing frame", "error", pushed.Err(), "data", Excerpt(message));
    }
    return pushed.Ok();
  };
  ServePushes(c.Resp(), c.Req(), services.Clock, take);
}

// Feeds each message to the pipeline under the channel from the address. Unlike with streams, each
// kind of failure gives false, a missing rule included.
void LivePushAPI::ConnectPipelinePush(models::ReqContext& c) const {
  // A missing pipeline is tested first, so it gives 404 whatever the origin.
  if (services.Pipeline == nullptr || !services.Live.AllowsOrigin(c.Req())) {
    const int status = services.Pipeline == nullptr ? http::StatusNotFound : http::StatusForbidden;
    http::ReplyError(c.Resp(), http::StatusText(status), status);
    return;
  }
  // The request's own context would keep all of the request alive as long as the connection.
  const Context ctx = livecontext::SetContextSignedUser({}, std::make_shared<const user::SignedInUser>(c));
  // The pipeline is held by reference and must outlive the connection; the rest is copied, with
  // the user as of the time of connecting.
  const auto take = [&pipeline = *services.Pipeline, ctx, orgID = c.OrgID, channel = request::Param(c, "*"),
                     logger = log::New("live.push_ws")](const std::string& message) {
    logger.Debug("Live channel push request", "protocol", "http", "channel", channel, "bodyLength", message.size());
    const Result<bool> converted = pipeline.ProcessInput(ctx, orgID, channel, message);
    if (!converted.Ok()) {
      logger.Error("Pipeline input processing error", "error", converted.Err(), "body", Excerpt(message));
      return false;
    }
    if (!*converted) {
      logger.Error("No conversion rule for a channel", "error", "", "channel", channel);
    }
    return *converted;
  };
  ServePushes(c.Resp(), c.Req(), services.Clock, take);
}

}  // namespace lumeris::api
