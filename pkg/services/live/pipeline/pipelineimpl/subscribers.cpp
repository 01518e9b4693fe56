/*
 * Decides whether a client may subscribe to a channel, and with what first reply. The
 * configuration is turned into a tree of subscribers, whose leaves take the signed-in user from
 * the context and pass the request on to a channel handler or a managed stream, while the inner
 * nodes merge the replies below them. A refusal travels up as an error. The subscribers hold
 * references to the services they ask, which must outlive them.
 */
#include "pkg/services/live/pipeline/pipelineimpl/subscribers.h"

#include "pkg/services/live/channel_handler.h"
#include "pkg/services/live/livecontext/livecontext.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "pkg/services/live/pipeline/pipelineimpl/required.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::pipeline {
namespace {

// Turns a missing user into a refusal, so callers that use `TRY` can dereference the result. The
// pointer doesn't own the user.
Result<const user::SignedInUser*> UserOf(const Context& ctx) {
  const user::SignedInUser* user = livecontext::GetContextSignedUser(ctx);
  if (user == nullptr) {
    return live::Refuse(backend::SubscribeStreamStatus::PermissionDenied);
  }
  return user;
}

/// As if there were no rule.
class BuiltinSubscriber final : public Subscriber {
 public:
  explicit BuiltinSubscriber(live::ChannelHandlerGetter& channels) : channels(channels) {}

  std::string_view Type() const override { return "builtin"; }

  Result<live::SubscribeReply> Subscribe(const Context& ctx, const Vars& vars, std::string_view data) override {
    const user::SignedInUser* user = TRY(UserOf(ctx));
    const auto found = TRY(channels.GetChannelHandler(ctx, *user, vars.Channel));
    return found.Handler->OnSubscribe(ctx, *user,
                                      {.Channel = vars.Channel, .Path = vars.Path, .Data = std::string(data)});
  }

 private:
  live::ChannelHandlerGetter& channels;
};

class ManagedStreamSubscriber final : public Subscriber {
 public:
  explicit ManagedStreamSubscriber(managedstream::Runner& streams) : streams(streams) {}

  std::string_view Type() const override { return "managedStream"; }

  Result<live::SubscribeReply> Subscribe(const Context& ctx, const Vars& vars, std::string_view /*data*/) override {
    const user::SignedInUser* user = TRY(UserOf(ctx));
    // This gives a stream and no error, so a refusal comes either from `UserOf` before it or from
    // the stream after it.
    const auto stream = streams.GetOrCreateStream(vars.OrgID, vars.Scope, vars.Namespace);
    // The client's data isn't passed on.
    return stream->OnSubscribe(ctx, *user, {.Channel = vars.Channel, .Path = vars.Path});
  }

 private:
  managedstream::Runner& streams;
};

/// All of its subscribers must agree. The client gets the data of the first one that has some.
class MultipleSubscriber final : public Subscriber {
 public:
  explicit MultipleSubscriber(std::vector<std::unique_ptr<Subscriber>> subscribers)
      : subscribers(std::move(subscribers)) {}

  std::string_view Type() const override { return "multiple"; }

  Result<live::SubscribeReply> Subscribe(const Context& ctx, const Vars& vars, std::string_view data) override {
    live::SubscribeReply all;
    for (const auto& subscriber : subscribers) {
      // The first error ends the loop and is returned as it is; subscribers further down aren't
      // asked, so their order decides which refusal the client sees.
      live::SubscribeReply reply = TRY(subscriber->Subscribe(ctx, vars, data));
      // A flag is set in the end if at least one reply sets it.
      all.Presence |= reply.Presence;
      all.JoinLeave |= reply.JoinLeave;
      all.Recover |= reply.Recover;
      // Revision and schema are taken along with the data, so that they belong together. If the
      // replies have no data, then "last" with revision 7, then "x" with 9, the result is "last"
      // with 7. While there is no data, each reply replaces the revision and schema of the one
      // before.
      if (!all.Data) {
        all.Data = std::move(reply.Data);
        all.Revision = reply.Revision;
        all.Schema = std::move(reply.Schema);
      }
    }
    return all;
  }

 private:
  const std::vector<std::unique_ptr<Subscriber>> subscribers;
};

}  // namespace

Result<std::unique_ptr<Subscriber>> NewSubscriber(const SubscriberConfig& config, managedstream::Runner& managedStreams,
                                                  live::ChannelHandlerGetter& channels) {
  if (config.Type == "builtin") {
    return std::make_unique<BuiltinSubscriber>(channels);
  }
  if (config.Type == "managedStream") {
    return std::make_unique<ManagedStreamSubscriber>(managedStreams);
  }
  if (config.Type == "multiple") {
    const MultipleSubscriberConfig settings = TRY(Required(config.MultipleSubscriberConfig, config.Type));
    // Calls itself for each inner configuration, so a "multiple" may contain others.
    auto subscribers = TRY(BuildAll<Subscriber>(settings.Subscribers, [&](const SubscriberConfig& inner) {
      return NewSubscriber(inner, managedStreams, channels);
    }));
    return std::make_unique<MultipleSubscriber>(std::move(subscribers));
  }
  return errors::Format("unknown subscriber type: %s", config.Type);
}

}  // namespace lumeris::pipeline
