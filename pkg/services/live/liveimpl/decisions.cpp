/*
 * Answers the hub when a client connects, subscribes, publishes or calls a method. The last three
 * first build a context that holds the user with his present rights. Subscribing and publishing
 * then compare the organisation in front of the channel with the user's, and ask the channel's
 * rule or, where there is none, its handler. Failures pass through a few helpers that log the
 * details and leave the client a code and a short text. A cancellation under the client's context
 * keeps its own error and is logged only for debugging.
 */
#include "pkg/services/live/liveimpl/decisions.h"

#include <algorithm>

#include "base/http/status.h"
#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "pkg/api/dtos/metric_request.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/live/channel_handler.h"
#include "pkg/services/live/livecontext/livecontext.h"
#include "pkg/services/live/liveimpl/channels.h"
#include "pkg/services/live/pipeline/pipeline.h"
#include "pkg/services/query/query.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/allowance.h"
#include "pkg/util/context.h"
#include "pkg/util/errutil/errutil.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::live {
namespace {

constexpr std::string_view HandlerNotFound = "Error getting channel handler";

Error Internal() {
  return errors::Of(hub::InternalError());
}

Error ClientErrorOf(int code, std::string_view message) {
  return errors::Of(hub::ClientError{.Code = code, .Message = std::string(message)});
}

Error ClientErrorOfStatus(int status) {
  return ClientErrorOf(status, http::StatusText(status));
}

// `Channel` is a view into the string that was parsed, which has to outlive it.
struct ClientChannel {
  int64_t OrgID = 0;
  std::string_view Channel;
};

/// Of "1/stream/s/cpu".
Result<ClientChannel> StripOrgID(std::string_view channel) {
  // Only the first slash separates: "1/stream/s/cpu" gives organisation 1 and channel
  // "stream/s/cpu". The rest isn't checked here, so "1/" gives an empty channel.
  const size_t slash = channel.find('/');
  if (slash == std::string_view::npos) {
    return errors::Format("malformed channel: %s", channel);
  }
  const std::string_view orgID = channel.substr(0, slash);
  const int64_t number = TRY_OR(text::ParseInt(orgID, 10, 64), errors::Format("invalid orgID part: %s", orgID));
  return ClientChannel{number, channel.substr(slash + 1)};
}

/// Logs a failure of which the client learns nothing.
Error Failed(const log::Logger& about, std::string_view message, const Error& error) {
  about.Error(message, "error", error);
  return Internal();
}

/// The same for work under the client's context, which is cancelled when he leaves: that is no failure.
Error Failed(const Context& ctx, const log::Logger& about, std::string_view message, const Error& error) {
  // The cancellation goes back as it is, so that callers can tell it from an internal error.
  if (util::IsCancellation(ctx, error)) {
    about.Debug(message, "error", error);
    return error;
  }
  return Failed(about, message, error);
}

/// Explains a refusal to the client, and logs any other failure like the function above.
Error Explain(const Context& ctx, const log::Logger& about, std::string_view event, std::string_view message,
              const Error& error) {
  // `As` also looks into wrapped errors, so a refusal is found below the text that was put around
  // it on the way.
  const auto* refusal = error.As<Refusal>();
  if (refusal == nullptr) {
    return Failed(ctx, about, message, error);
  }
  // Stays 500 for a status that isn't known here, which also logs a warning. PermissionDenied, for
  // example, reaches the client as code 403 with the standard text "Forbidden".
  int code = http::StatusInternalServerError;
  if (refusal->Status == static_cast<int32_t>(backend::SubscribeStreamStatus::NotFound)) {
    code = http::StatusNotFound;
  } else if (refusal->Status == static_cast<int32_t>(backend::SubscribeStreamStatus::PermissionDenied)) {
    code = http::StatusForbidden;
  } else {
    about.Warn(text::Format("unknown %s status", event), "status", refusal->Status);
  }
  about.Debug(text::Format("Return custom %s error", event), "code", code);
  return ClientErrorOfStatus(code);
}

/// The user of a connection as he is now. Refuses one who is disabled or deleted, or has left the organisation. Who
/// signs in through another system gains no rights until he connects again.
Result<user::SignedInUser> FindPresentUser(const Context& ctx, const setting::Cfg& cfg, user::Service& users,
                                           const user::SignedInUser& connected, const log::Logger& about) {
  // API keys and anonymous callers have no user, and who asked for an organisation that he isn't in has none.
  if (connected.UserID <= 0 || connected.OrgID <= 0) {
    return connected;
  }
  Result<user::SignedInUser> found =
      user::GetCaller(users, ctx, {.UserId = connected.UserID, .OrgId = connected.OrgID});
  // The lookup can succeed and still return a user in another organisation, so its `OrgID` is
  // compared as well. All these cases give the client the same 403.
  if (found.Is(user::ErrUserNotFound) || (found && (found->IsDisabled || found->OrgID != connected.OrgID))) {
    about.Info("User is disabled, deleted or no longer in the organisation");
    return ClientErrorOfStatus(http::StatusForbidden);
  }
  // Any other failed lookup refuses the request. Falling back to `connected` would keep rights
  // alive that may have been withdrawn since.
  user::SignedInUser present = TRY_OR(std::move(found), Failed(ctx, about, "Error getting user", error));
  // A token that signs nobody up leaves no link to the account that it takes over by its address.
  const bool mayBeTakenWithoutLink = cfg.JWTAuthEnabled && !cfg.JWTAuthAutoSignUp && !cfg.JWTAuthEmailClaim.empty();
  // From here on rights can only shrink against those at connecting. A role that `connected`
  // doesn't have is replaced by the old one, admin needs both sides, and teams are intersected:
  // connected with {1, 2} and now in {2, 3} leaves {2}. Rights that were lost in the meantime stay
  // lost, because `present` is the starting point.
  if (!present.ExternalAuthModule.empty() || mayBeTakenWithoutLink) {
    // An external identity may have taken over the account since the user connected, and brought its own rights.
    if (!connected.HasRole(present.OrgRole)) {
      present.OrgRole = connected.OrgRole;
    }
    present.IsZephrinAdmin = present.IsZephrinAdmin && connected.IsZephrinAdmin;
    std::erase_if(present.Teams, [&](int64_t team) { return std::ranges::count(connected.Teams, team) == 0; });
  }
  return present;
}

// The rule's own check decides alone where it has one, even for admins. Without it only admins of
// the console or of the organisation may publish, so an editor is refused.
Result<bool> MayPublish(const Context& ctx, const user::SignedInUser& user, const pipeline::LiveChannelRule& rule) {
  if (rule.PublishAuth) {
    return rule.PublishAuth->CanPublish(ctx, user);
  }
  return user.IsZephrinAdmin || user.OrgRole == roletype::RoleAdmin;
}

// `Failed` runs first so that the cause is logged whichever answer the client gets. Denied access
// becomes 403 and a bad request 400. Everything else gets what `Failed` returned: the internal
// error, or the cancellation itself.
Error ExplainQuery(const Context& ctx, const log::Logger& about, const Error& error) {
  const Error internal = Failed(ctx, about, "Error query data", error);
  if (error.Is(datasources::DataSourceAccessDeniedError)) {
    return ClientErrorOfStatus(http::StatusForbidden);
  }
  const auto* described = error.As<errutil::Error>();
  return described != nullptr && described->Reason == errutil::StatusBadRequest
             ? ClientErrorOfStatus(http::StatusBadRequest)
             : internal;
}

}  // namespace

/// What a client wants, with whom that is and where.
struct Decisions::Event {
  // Points into the context that `EventOn` was given, which has to outlive the event.
  const user::SignedInUser& User;
  std::string Channel;  ///< In the user's organisation.
};

std::optional<hub::CloseReason> Decisions::OnConnect(const hub::Client& client, int64_t clients) {
  const int64_t limit = services.Cfg.LiveMaxConnections;
  // A negative limit means no limit. With a limit of 100, a count of 100 still passes and 101 is
  // closed with code 3504.
  if (limit >= 0 && clients > limit) {
    LoggerFor(client).Warn(
        "Max number of Live connections reached, increase max_connections in [live] configuration section", "limit",
        limit);
    return hub::CloseReason{.Code = 3504, .Reason = "connection limit"};
  }
  LoggerFor(client).Debug("Client connected");
  return {};
}

void Decisions::OnDisconnect(const hub::Client& client, const hub::CloseReason& reason) {
  constexpr uint16_t Shutdown = 3001;
  // A shutdown closes the connections of the whole hub, and a line for each client would say
  // nothing new.
  if (reason.Code != Shutdown) {
    LoggerFor(client).Debug("Client disconnected", "reason", reason.Reason, "elapsed",
                            tasks::Clock::System().Since(client.Since));
  }
}

log::Logger Decisions::LoggerFor(const hub::Client& client) const {
  return logger.New("user", client.UserID, "client", client.ID);
}

// `OnSubscribe`, `OnPublish` and `OnMethodCall` call this before any check of rights, since those
// checks read the user from the context that it returns. The client's own context is left
// unchanged and still holds the user as he connected, which is what the next request is compared
// with.
Result<Context> Decisions::ContextOf(const hub::Client& client, const log::Logger& about) const {
  const user::SignedInUser* connected = livecontext::GetContextSignedUser(client.Context);
  if (connected == nullptr) {
    about.Error("No user found in context");
    return Internal();
  }
  // The key is the client and not the user, because the lookup runs under this client's context
  // and depends on the rights that he connected with. Two connections of one user can therefore
  // get different results. Each request puts the result into an object of its own, so that filling
  // in permissions below doesn't touch another request's user.
  auto user = std::make_shared<user::SignedInUser>(TRY(userLookups.Do(client.Context, client.ID, [&] {
    return FindPresentUser(client.Context, services.Cfg, services.Users, *connected, about);
  })));
  // Permissions are loaded after the user, because they have to match the role and teams that
  // `FindPresentUser` left him. They are filed under his organisation, replacing what was there
  // for it.
  if (!services.AccessService.IsDisabled()) {
    user->Permissions[user->OrgID] = TRY_OR(services.AccessService.GetUserPermissions(client.Context, *user),
                                            Failed(client.Context, about, "Error getting permissions", error));
  }
  return livecontext::SetContextSignedUser(client.Context, std::move(user));
}

// Needs a context from `ContextOf`: the user is used without a check for null.
Result<Decisions::Event> Decisions::EventOn(const Context& ctx, std::string_view clientChannel, std::string_view wish,
                                            const log::Logger& about) {
  const user::SignedInUser* user = livecontext::GetContextSignedUser(ctx);
  // A channel without a slash or with a prefix that isn't a number is logged as an error, and the
  // client sees only an internal error.
  const ClientChannel channel = TRY_OR(StripOrgID(clientChannel), Failed(about, "Error parsing channel", error));
  // This keeps organisations apart. For a user of organisation 1, "2/stream/s/cpu" ends here with
  // code 103. The later steps get the channel without its number and take the organisation from
  // the user.
  if (channel.OrgID != user->OrgID) {
    about.Info(text::Format("Error %s: wrong orgId", wish));
    return ClientErrorOf(103, "permission denied");
  }
  return Event{*user, std::string(channel.Channel)};
}

Result<SubscribeReply> Decisions::OnSubscribe(const hub::Client& client, std::string_view clientChannel,
                                              std::string data) {
  const log::Logger about = LoggerFor(client).New("channel", clientChannel);
  about.Debug("Client wants to subscribe");
  const Context ctx = TRY(ContextOf(client, about));
  const Event event = TRY(EventOn(ctx, clientChannel, "subscribing", about));
  SubscribeReply reply = TRY(Subscribe(ctx, event, data, about));
  about.Debug("Client subscribed");
  return reply;
}

Result<SubscribeReply> Decisions::Subscribe(const Context& ctx, const Event& event, const std::string& data,
                                            const log::Logger& about) const {
  // A rule replaces the handler altogether: where one exists, the handler is neither looked up nor
  // asked.
  if (const auto rule = TRY(FindRule(event.User, event.Channel, about))) {
    return SubscribeByRule(ctx, event, *rule, data, about);
  }
  const auto found = TRY(FindHandler(ctx, event.User, event.Channel, "subscribe", HandlerNotFound, about));
  return TRY_OR(
      found.Handler->OnSubscribe(ctx, event.User, {.Channel = event.Channel, .Path = found.Address.Path, .Data = data}),
      Explain(ctx, about, "subscribe", "Error calling channel handler subscribe", error));
}

/// The reply of the last subscriber counts.
Result<SubscribeReply> Decisions::SubscribeByRule(const Context& ctx, const Event& event,
                                                  const pipeline::LiveChannelRule& rule, std::string_view data,
                                                  const log::Logger& about) const {
  // Without a `SubscribeAuth` the rule lets in everybody who got this far, unlike `MayPublish`,
  // which then asks for an admin.
  if (rule.SubscribeAuth && !TRY_OR(rule.SubscribeAuth->CanSubscribe(ctx, event.User),
                                    Failed(ctx, about, "Error checking subscribe permissions", error))) {
    return ClientErrorOfStatus(http::StatusForbidden);
  }
  // Comes after the permission check, so a user who is refused gets 403 even for a channel that
  // can't be parsed. The parser's text is shown to the client.
  const plugin_sdk::live::Channel address =
      TRY_OR(plugin_sdk::live::ParseChannel(event.Channel), ClientErrorOf(http::StatusBadRequest, error.Text()));
  const pipeline::Vars vars{.OrgID = event.User.OrgID,
                            .Channel = event.Channel,
                            .Scope = address.Scope,
                            .Namespace = address.Namespace,
                            .Path = address.Path};
  SubscribeReply reply;
  // Subscribers run in their order, and the first failure ends the subscription, though those
  // before it have already run. A rule without subscribers accepts with an empty reply.
  for (const auto& subscriber : rule.Subscribers) {
    reply = TRY_OR(subscriber->Subscribe(ctx, vars, data),
                   Explain(ctx, about, "subscribe", "Error channel rule subscribe", error));
  }
  return reply;
}

Result<> Decisions::OnPublish(const hub::Client& client, std::string_view clientChannel, std::string data) {
  const log::Logger about = LoggerFor(client).New("channel", clientChannel);
  about.Debug("Client wants to publish");
  const Context ctx = TRY(ContextOf(client, about));
  const Event event = TRY(EventOn(ctx, clientChannel, "publishing", about));
  constexpr PublishFailures failures{.NoHandler = HandlerNotFound,
                                     .HandlerFailed = "Error calling channel handler publish"};
  const PublishDecision decision = TRY(DecidePublish(ctx, event.User, event.Channel, data, failures, about));
  // A rule has already processed the data, so publishing it here as well would send it twice.
  if (!decision.IsTakenByRule) {
    // Without a value in `Data` the client's own text goes out unchanged. An empty string in it is
    // a value, and is published as such.
    const std::string& published = decision.Data ? *decision.Data : data;
    TRY_OR(services.Node.Publish(event.User.OrgID, event.Channel, published),
           Failed(about.New("data", published), "Error publishing", error));
  }
  about.Debug("Publication successful");
  return {};
}

// Expects the channel without the organisation's number. It doesn't publish on the node itself:
// unless `IsTakenByRule` is set, that is left to the caller, who takes `Data` or else the original
// text.
Result<PublishDecision> Decisions::DecidePublish(const Context& ctx, const user::SignedInUser& user,
                                                 std::string_view channel, const std::string& data,
                                                 const PublishFailures& failures, const log::Logger& about) const {
  if (const auto rule = TRY(FindRule(user, channel, about))) {
    if (!TRY_OR(MayPublish(ctx, user, *rule), Failed(ctx, about, "Error checking publish permissions", error))) {
      return ClientErrorOfStatus(http::StatusForbidden);
    }
    // Reached only with a rule, and `FindRule` finds none without a pipeline, so the pointer isn't
    // null here.
    TRY_OR(services.Pipeline->ProcessInput(ctx, user.OrgID, channel, data),
           Failed(ctx, about, "Error processing input", error));
    return PublishDecision{.IsTakenByRule = true};
  }
  const auto found = TRY(FindHandler(ctx, user, channel, "publish", failures.NoHandler, about));
  PublishReply reply = TRY_OR(
      found.Handler->OnPublish(ctx, user, {.Channel = std::string(channel), .Path = found.Address.Path, .Data = data}),
      Explain(ctx, about, "publish", failures.HandlerFailed, error));
  return PublishDecision{.Data = std::move(reply.Data)};
}

Result<std::shared_ptr<const pipeline::LiveChannelRule>> Decisions::FindRule(const user::SignedInUser& user,
                                                                             std::string_view channel,
                                                                             const log::Logger& about) const {
  // Without a pipeline every channel looks as if it had no rule, and the handlers decide alone.
  if (services.Pipeline == nullptr) {
    return nullptr;
  }
  // The lookup takes no context, so its failure can't come from the client leaving and is logged
  // as an error each time.
  return TRY_OR(services.Pipeline->Get(user.OrgID, channel), Failed(about, "Error getting channel rule", error));
}

Result<ChannelHandlerGetter::Found> Decisions::FindHandler(const Context& ctx, const user::SignedInUser& user,
                                                           std::string_view channel, std::string_view event,
                                                           std::string_view failure, const log::Logger& about) const {
  Result<ChannelHandlerGetter::Found> found = services.Channels.GetChannelHandler(ctx, user, channel);
  // Sorted out before `Explain`, which knows only refusals and would turn a mistyped channel into
  // an internal error. The client gets 400 and the parser's text instead.
  if (found.Is(plugin_sdk::live::ErrInvalidChannelID)) {
    about.Info("Invalid channel ID");
    return ClientErrorOf(http::StatusBadRequest, found.Err().Text());
  }
  return TRY_OR(std::move(found), Explain(ctx, about, event, failure, error));
}

Result<hub::MethodAnswer> Decisions::OnMethodCall(const hub::Client& client, std::string_view method,
                                                  std::string data) {
  const log::Logger about = LoggerFor(client).New("method", method);
  about.Debug("Client calls RPC");
  // Checked before `ContextOf`, so that an unknown method costs no lookup of the user.
  if (method != "zephrin.query") {
    return ClientErrorOf(104, "method not found");
  }
  // The allowance has to be in the context before the query runs under it, because the answer's
  // `Share` is read from this same context afterwards.
  const Context ctx = tsdb::WithAllowance(TRY(ContextOf(client, about)));
  const user::SignedInUser& user = *livecontext::GetContextSignedUser(ctx);
  // The request is parsed before the permission is checked, so malformed JSON gives code 107 even
  // to a user who may not query.
  const auto request = TRY_OR(json::Unmarshal<dtos::MetricRequest>(data), ClientErrorOf(107, "bad request"));
  if (!TRY_OR(MayQueryDataSources(ctx, services.AccessControl, user),
              Failed(ctx, about, "Error checking query permissions", error))) {
    return ClientErrorOfStatus(http::StatusForbidden);
  }
  // Takes the reloaded user, so a permission withdrawn during the connection counts from the next
  // query on.
  const backend::QueryDataResponse response =
      TRY_OR(services.Queries.QueryData(ctx, user, /*skipCache=*/false, request, /*handleExpressions=*/true),
             ExplainQuery(ctx, about, error));
  std::string answer = TRY_OR(json::Marshal(response), Failed(about, "Error marshaling query response", error));
  return hub::MethodAnswer{.Data = std::move(answer), .Share = tsdb::AllowanceOf(ctx)};
}

}  // namespace lumeris::live
