/*
 * Builds a "multiple" subscriber from JSON and checks how it merges the replies of a builtin and a
 * managed stream subscriber, then which refusal comes through. One fake stands in for both
 * services, and its two replies are fields that the test can change between calls.
 */
#include "pkg/services/live/pipeline/pipelineimpl/subscribers.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/services/live/channel_handler.h"
#include "pkg/services/live/livecontext/livecontext.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::pipeline {
namespace {

using backend::SubscribeStreamStatus;

/// The handler of all channels, and every managed stream.
struct Everything : live::ChannelHandlerGetter, managedstream::Runner {
  // Serves both as channel handler and as managed stream, and checks that either way the event has
  // the channel and path of `vars`.
  struct Stream : managedstream::NamespaceStream {
    explicit Stream(const live::SubscribeReply& reply) : reply(reply) {}

    Result<live::SubscribeReply> OnSubscribe(const Context&, const user::SignedInUser&,
                                             const live::SubscribeEvent& event) override {
      EXPECT_EQ(event.Channel, "s/n/p");
      EXPECT_EQ(event.Path, "p");
      return reply;
    }
    Result<live::PublishReply> OnPublish(const Context&, const user::SignedInUser&,
                                         const live::PublishEvent&) override {
      return live::PublishReply();
    }
    Result<> Push(const Context&, std::string_view, const data::Frame&) override { return {}; }

    const live::SubscribeReply reply;
  };

  Result<Found> GetChannelHandler(const Context&, const user::SignedInUser&, std::string_view) override {
    // When the field holds a refusal, the lookup itself fails with it and there is no handler to
    // ask.
    TRY(Builtin);
    return Found{.Handler = std::make_shared<Stream>(*Builtin)};
  }
  std::shared_ptr<managedstream::NamespaceStream> GetOrCreateStream(int64_t, std::string_view scope,
                                                                    std::string_view ns) override {
    EXPECT_EQ(scope, "s");
    EXPECT_EQ(ns, "n");
    return std::make_shared<Stream>(Managed);
  }
  Result<std::vector<managedstream::ManagedChannel>> GetManagedChannels(int64_t) override {
    return std::vector<managedstream::ManagedChannel>();
  }

  // The two replies set different flags, and only the managed one has data, so each value in the
  // merged reply shows where it came from.
  Result<live::SubscribeReply> Builtin = live::SubscribeReply{.Presence = true};
  live::SubscribeReply Managed{.JoinLeave = true, .Data = "last", .Revision = 7};
};

TEST(Subscribers, TogetherGiveWhatEachOfThemGives) {
  Everything all;
  const auto subscriber = MUST(NewSubscriber(
      MUST(json::Unmarshal<SubscriberConfig>(
          R"({"type":"multiple","multiple":{"subscribers":[{"type":"builtin"},{"type":"managedStream"}]}})")),
      all, all));
  const Context ctx = livecontext::SetContextSignedUser({}, std::make_shared<user::SignedInUser>());
  const Vars vars{.OrgID = 1, .Channel = "s/n/p", .Scope = "s", .Namespace = "n", .Path = "p"};
  const live::SubscribeReply reply = MUST(subscriber->Subscribe(ctx, vars, ""));
  // Neither reply sets `Recover`, so it must stay false.
  EXPECT_TRUE(reply.Presence && reply.JoinLeave && !reply.Recover);
  EXPECT_EQ(reply.Data, "last");
  EXPECT_EQ(reply.Revision, 7U);

  // The subscriber refers to `all`, so the change counts for the one already built.
  all.Builtin = live::Refuse(SubscribeStreamStatus::NotFound);
  const auto statusOf = [&](const Context& caller) {
    return subscriber->Subscribe(caller, vars, "").Err().As<live::Refusal>()->Status;
  };
  EXPECT_EQ(statusOf(ctx), static_cast<int32_t>(SubscribeStreamStatus::NotFound));
  // Without a user, the builtin subscriber refuses before it looks for a handler, so the
  // `NotFound` still set above isn't reached.
  EXPECT_EQ(statusOf({}), static_cast<int32_t>(SubscribeStreamStatus::PermissionDenied));
}

}  // namespace
}  // namespace lumeris::pipeline
