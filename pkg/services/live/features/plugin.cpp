/*
 * Passes what clients do on a plug-in's channels on to the plug-in's stream handler, and turns its
 * answers into replies of live messaging. Both calls first get the plug-in context for the user
 * and go no further without it. A status other than OK becomes a refusal, which isn't logged,
 * while a failed call is logged, unless it was canceled, and its error returned. A subscription
 * that the plug-in permits also submits the channel's stream to the manager, and fails if that
 * does.
 */
#include "pkg/services/live/features/plugin.h"

#include "pkg/services/live/liveplugin/liveplugin.h"
#include "pkg/services/live/runstream/manager.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/util/context.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::features {
namespace {

/// That a client has left is no failure of the plug-in.
void LogFailure(const Context& ctx, const log::Logger& logger, std::string_view message, const Error& error,
                std::string_view path) {
  // Only the log entry depends on this. The callers return the error in either case.
  if (!util::IsCancellation(ctx, error)) {
    logger.Error(message, "error", error, "path", path);
  }
}

}  // namespace

// The lookup can end in three ways: with an error, with no context, or with one. The first two
// both become errors here, so that the callers need to check only once.
Result<backend::PluginContext> PluginRunner::PluginContext(const Context& ctx, const user::SignedInUser& user,
                                                           std::string_view path) const {
  Result<std::optional<backend::PluginContext>> context =
      contexts.GetPluginContext(ctx, user, pluginID, dataSourceUID, /*skipCache=*/false);
  if (!context) {
    LogFailure(ctx, logger, "Get plugin context error", context.Err(), path);
    return context.Err();
  }
  if (!*context) {
    logger.Error("Plugin context not found", "path", path);
    return errors::New("plugin context not found");
  }
  return **std::move(context);
}

Result<live::SubscribeReply> PluginRunner::OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                                       const live::SubscribeEvent& event) {
  const std::string& path = event.Path;
  // Not const, because the stream takes it over in the end. The handler is called before that and
  // gets a copy.
  backend::PluginContext context = TRY(PluginContext(ctx, user, path));
  const Result<backend::SubscribeStreamResponse> response =
      handler->SubscribeStream(ctx, {.PluginContext = context, .Path = path, .Data = event.Data});
  if (!response) {
    LogFailure(ctx, logger, "Plugin OnSubscribe call error", response.Err(), path);
    return response.Err();
  }
  if (response->Status != backend::SubscribeStreamStatus::OK) {
    return live::Refuse(response->Status);
  }
  // The stream can outlast this call, so it gets its own copy of the user, to whom there is only a
  // reference here. It is submitted after the plug-in has agreed, so a refused client starts
  // nothing.
  const Result<bool> submitted = streams.SubmitStream({.Channel = event.Channel,
                                                       .Path = path,
                                                       .Data = event.Data,
                                                       .User = std::make_shared<const user::SignedInUser>(user),
                                                       .PluginContext = std::move(context)});
  if (!submitted.Ok()) {
    logger.Error("Error submitting stream to manager", "error", submitted.Err(), "path", path);
    return submitted.Err();
  }
  // True means that this subscription started the stream, false that the channel had one already.
  // Both are a success for the client.
  logger.Debug(*submitted ? "Running a new unidirectional stream" : "Skip running new stream (already exists)", "path",
               path);
  live::SubscribeReply reply{.Presence = true};
  if (response->InitialData) {
    reply.Data = response->InitialData->Data();
  }
  return reply;
}

// Works like OnSubscribe, but leaves the streams alone. The reply carries the data that the
// plug-in returns, not what the client sent.
Result<live::PublishReply> PluginRunner::OnPublish(const Context& ctx, const user::SignedInUser& user,
                                                   const live::PublishEvent& event) {
  const backend::PluginContext context = TRY(PluginContext(ctx, user, event.Path));
  Result<backend::PublishStreamResponse> response =
      handler->PublishStream(ctx, {.PluginContext = context, .Path = event.Path, .Data = event.Data});
  if (!response) {
    LogFailure(ctx, logger, "Plugin OnPublish call error", response.Err(), event.Path);
    return response.Err();
  }
  if (response->Status != backend::PublishStreamStatus::OK) {
    return live::Refuse(response->Status);
  }
  live::PublishReply reply;
  // Without data from the plug-in, `Data` stays unset instead of holding an empty message.
  if (!response->Data.empty()) {
    reply.Data = std::move(response->Data);
  }
  return reply;
}

}  // namespace lumeris::features
