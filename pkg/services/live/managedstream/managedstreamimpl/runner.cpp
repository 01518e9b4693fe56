/*
 * Serves managed channels: a push is encoded, kept and sent, and a new subscriber begins with the
 * frame kept last. The runner and its streams share one Services object, so streams hold no frames
 * themselves and keep the cache alive after the runner is gone. Whether Shared is set decides the
 * path: without it, the local cache and the node do all the work; with it, the shared frames give
 * the revision, answer subscribers and take the messages of channels that aren't local.
 */
#include "pkg/services/live/managedstream/managedstreamimpl/runner.h"

#include <algorithm>

#include "pkg/infra/log/log.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/live/managedstream/managedstreamimpl/frame_cache.h"
#include "pkg/services/live/managedstream/managedstreamimpl/shared_frames.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/stream.h"
#include "plugin-sdk/data/field.h"
#include "plugin-sdk/data/frame_json.h"

namespace lumeris::managedstream {
namespace {

struct Services {
  Services(hub::Node& node, const tasks::Clock& clock) : Node(node), Frames(clock) {}

  hub::Node& Node;
  FrameCache Frames;
  std::unique_ptr<SharedFrames> Shared;  ///< Null for a server alone.
  const log::Logger Logger = log::New("live.managed_stream");
};

class StreamOfNamespace final : public NamespaceStream {
 public:
  StreamOfNamespace(std::shared_ptr<Services> services, int64_t orgID, std::string_view scope, std::string_view ns)
      : services(std::move(services)), orgID(orgID), scope(scope), ns(ns) {}

  Result<> Push(const Context& ctx, std::string_view path, const data::Frame& frame) override {
    // Encoding comes before Touch, so a frame that can't be encoded leaves no channel behind.
    const data::FrameJSONCache encoded = TRY(data::FrameToJSONCache(frame));
    const std::string name =
        plugin_sdk::live::Channel{.Scope = scope, .Namespace = ns, .Path = std::string(path)}.String();
    // Touch precedes the wait for the lock, so a push counts toward the rate even while it waits.
    // The shared pointer keeps the channel alive should the cache drop it meanwhile.
    const std::shared_ptr<PushedChannel> channel = services->Frames.Touch(orgID, name);
    const tasks::Mutex::Guard turn = TRY(channel->Pushing.Lock(ctx));

    LastFrame last{.Schema = encoded.Bytes(data::IncludeSchemaPart), .Whole = encoded.Bytes(data::IncludeBothParts)};
    // Update writes the revision into the frame, and the message below copies it, so this must
    // come first.
    services->Frames.Update(orgID, *channel, last);
    const std::string data = encoded.Bytes(data::IncludeDataPart);
    services->Logger.Debug("Publish data to channel", "channel", name, "dataLength", data.size());
    hub::Message message{.Data = data, .Revision = last.Revision, .Schema = last.Schema};
    if (services->Shared) {
      // The revision of the shared frames replaces the local one, which counts only this server's
      // pushes. A channel that isn't local hands its message over here, and Push sends nothing
      // more itself; a local one passes null and is published below. On failure Push ends, though
      // the local cache already has the frame.
      message.Revision =
          TRY_OR(services->Shared->Update(ctx, orgID, name, last, IsLocal() ? nullptr : &message), Failed(error));
      return IsLocal() ? services->Node.PublishLocal(orgID, name, message) : Result<>();
    }
    return IsLocal() ? services->Node.PublishLocal(orgID, name, message) : services->Node.Publish(orgID, name, message);
  }

  Result<live::SubscribeReply> OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                           const live::SubscribeEvent& event) override {
    live::SubscribeReply reply;
    std::optional<LastFrame> last = services->Shared ? TRY(services->Shared->Get(ctx, user.OrgID, event.Channel))
                                                     : services->Frames.Get(user.OrgID, event.Channel);
    // Without a kept frame the reply stays empty and the subscription still succeeds. A kept one
    // goes out whole, as a new subscriber has no schema yet.
    if (last) {
      reply.Data = std::move(last->Whole);
      reply.Revision = last->Revision;
      reply.Schema = std::move(last->Schema);
    }
    return reply;
  }

  Result<live::PublishReply> OnPublish(const Context& /*ctx*/, const user::SignedInUser& /*user*/,
                                       const live::PublishEvent& /*event*/) override {
    // Clients can't publish to these channels; frames come in through Push.
    return live::Refuse(backend::PublishStreamStatus::PermissionDenied);
  }

 private:
  /// Each server runs the streams of plug-ins for its own subscribers.
  bool IsLocal() const { return scope == "ds" || scope == "plugin"; }

  // Logs the error and hands it on unchanged, as Push returns it to its caller.
  Error Failed(const Error& error) const {
    services->Logger.Error("Error updating managed stream schema", "error", error);
    return error;
  }

  const std::shared_ptr<Services> services;
  const int64_t orgID;
  const std::string scope;
  const std::string ns;
};

/// The streams of the test data, which are there without being pushed.
std::vector<ManagedChannel> TestDataChannels() {
  // The fields get no values, as only the schema is taken from this frame.
  const data::FramePtr frame =
      data::NewFrame("testdata", {data::NewField<Time>("Time"), data::NewField<double>("Value"),
                                  data::NewField<double>("Min"), data::NewField<double>("Max")});
  const json::Raw schema{MUST(data::FrameToJSON(*frame, data::IncludeSchemaPart))};
  // The rates are fixed pushes per minute: one every 2 s makes 30, and 20 Hz makes 1200.
  return {
      {.Channel = "plugin/testdata/random-2s-stream", .MinuteRate = 30, .Data = schema},
      {.Channel = "plugin/testdata/random-flakey-stream", .MinuteRate = 150, .Data = schema},
      {.Channel = "plugin/testdata/random-labeled-stream", .MinuteRate = 250, .Data = schema},
      {.Channel = "plugin/testdata/random-20Hz-stream", .MinuteRate = 1200, .Data = schema},
  };
}

class RunnerOfStreams final : public Runner {
 public:
  explicit RunnerOfStreams(std::shared_ptr<Services> services) : services(std::move(services)) {}

  std::shared_ptr<NamespaceStream> GetOrCreateStream(int64_t orgID, std::string_view scope,
                                                     std::string_view ns) override {
    // A new object each time is enough, since the channels live in services: two streams of one
    // namespace share the same frames.
    return std::make_shared<StreamOfNamespace>(services, orgID, scope, ns);
  }

  Result<std::vector<ManagedChannel>> GetManagedChannels(int64_t orgID) override {
    std::vector<ManagedChannel> channels = TestDataChannels();
    for (FrameCache::Listed& each : services->Frames.List(orgID)) {
      channels.push_back({std::move(each.Channel), each.MinuteRate, {std::move(each.Schema)}});
    }
    // A pushed channel with the name of a test stream is listed beside it, and the stable sort
    // keeps the test entry first.
    std::ranges::stable_sort(channels, {}, &ManagedChannel::Channel);
    return channels;
  }

 private:
  const std::shared_ptr<Services> services;
};

}  // namespace

std::unique_ptr<Runner> NewRunner(hub::Node& node, const tasks::Clock& clock) {
  return std::make_unique<RunnerOfStreams>(std::make_shared<Services>(node, clock));
}

Result<std::unique_ptr<Runner>> NewSharedRunner(hub::Node& node, const tasks::Clock& clock,
                                                const std::string& redisAddress) {
  auto services = std::make_shared<Services>(node, clock);
  services->Shared = std::make_unique<SharedFrames>(redisAddress);
  // The ping makes an unreachable Redis fail the construction instead of the first push.
  TRY_OR(services->Shared->Ping(), errors::Format("error pinging Redis: %v", error));
  return std::make_unique<RunnerOfStreams>(std::move(services));
}

}  // namespace lumeris::managedstream
