/*
 * Passes the data of a channel on as it came, before any conversion to frames. NewDataOutputter
 * makes the output that the configured type names, and its OutputData is then called with the data
 * of each message. What OutputData returns is further data with the channel it is meant for: only
 * the redirect returns some, while the builtin and local outputs act on the data themselves and
 * return an empty list. The outputs hold references to the services they were made with, which
 * must outlive them.
 */
#include "pkg/services/live/pipeline/pipelineimpl/data_outputs.h"

#include "pkg/services/live/channel_handler.h"
#include "pkg/services/live/livecontext/livecontext.h"
#include "pkg/services/live/pipeline/pipelineimpl/required.h"
#include "pkg/services/live/publisher.h"

namespace lumeris::pipeline {
namespace {

/// Lets the channel's own handler see and accept the data, and publishes nothing.
class BuiltinDataOutput final : public DataOutputter {
 public:
  explicit BuiltinDataOutput(live::ChannelHandlerGetter& channels) : channels(channels) {}

  std::string_view Type() const override { return "builtin"; }

  Result<std::vector<ChannelData>> OutputData(const Context& ctx, const Vars& vars, std::string_view data) override {
    // The user comes from the context and not from `vars`, so this output works only where the
    // caller has put one there.
    const user::SignedInUser* user = livecontext::GetContextSignedUser(ctx);
    if (user == nullptr) {
      return errors::New("user not found in context");
    }
    const auto found = TRY(channels.GetChannelHandler(ctx, *user, vars.Channel));
    // A refusal by the handler becomes one fixed message without its details; other errors go to
    // the caller unchanged. The data is copied, as `data` is only a view.
    TRY_OR(
        found.Handler->OnPublish(ctx, *user, {.Channel = vars.Channel, .Path = vars.Path, .Data = std::string(data)}),
        error.As<live::Refusal>() != nullptr ? errors::New("unauthorized publish") : error);
    return {};
  }

 private:
  live::ChannelHandlerGetter& channels;
};

class LocalSubscribersDataOutput final : public DataOutputter {
 public:
  explicit LocalSubscribersDataOutput(live::LocalPublisher& node) : node(node) {}

  std::string_view Type() const override { return "localSubscribers"; }

  Result<std::vector<ChannelData>> OutputData(const Context& /*ctx*/, const Vars& vars,
                                              std::string_view data) override {
    TRY_OR(node.PublishLocal(vars.OrgID, vars.Channel, data), errors::Format("error publishing %s: %w", data, error));
    return {};
  }

 private:
  live::LocalPublisher& node;
};

class RedirectDataOutput final : public DataOutputter {
 public:
  explicit RedirectDataOutput(std::string channel) : channel(std::move(channel)) {}

  std::string_view Type() const override { return "redirect"; }

  Result<std::vector<ChannelData>> OutputData(const Context& /*ctx*/, const Vars& vars,
                                              std::string_view data) override {
    // The data would come back to the channel that it just left. With the channel "a" configured,
    // data on "a" fails and data on "b" is returned for "a".
    if (channel == vars.Channel) {
      return errors::Format("redirect to the same channel: %s", channel);
    }
    return std::vector<ChannelData>{{.Channel = channel, .Data = std::string(data)}};
  }

 private:
  const std::string channel;
};

}  // namespace

Result<std::unique_ptr<DataOutputter>> NewDataOutputter(const DataOutputterConfig& config,
                                                        live::ChannelHandlerGetter& channels,
                                                        const OutputContext& context) {
  if (config.Type == "builtin") {
    return std::make_unique<BuiltinDataOutput>(channels);
  }
  if (config.Type == "localSubscribers") {
    return std::make_unique<LocalSubscribersDataOutput>(context.Node);
  }
  if (config.Type == "redirect") {
    // Only the channel is taken from the settings, which must be there. The two types above need
    // none.
    return std::make_unique<RedirectDataOutput>(TRY(Required(config.RedirectDataOutputConfig, config.Type)).Channel);
  }
  if (config.Type == "zephrinlog") {
    // Made elsewhere, from the whole configuration, as it needs more than a channel or a
    // publisher.
    return NewZephrinLogDataOutput(config, context);
  }
  return errors::Format("unknown data output type: %s", config.Type);
}

}  // namespace lumeris::pipeline
