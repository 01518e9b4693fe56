#pragma once

#include <string>

#include "pkg/infra/log/log.h"
#include "pkg/services/live/channel_handler.h"
#include "plugin-sdk/backend/plugin_context.h"

// clang-format off
namespace lumeris {
namespace backend { class StreamHandler; }
namespace liveplugin { class ContextGetter; }
namespace runstream { class Manager; }
}  // namespace lumeris
// clang-format on

namespace lumeris::features {

/// The channels of a plug-in, or of one of its data sources. The plug-in decides who may do what there, and the first
/// subscription starts a channel's stream.
class PluginRunner final : public live::ChannelHandler {
 public:
  /// `dataSourceUID` is empty for the plug-in's own channels.
  PluginRunner(std::string pluginID, std::string dataSourceUID, std::shared_ptr<backend::StreamHandler> handler,
               const liveplugin::ContextGetter& contexts, runstream::Manager& streams)
      : pluginID(std::move(pluginID)),
        dataSourceUID(std::move(dataSourceUID)),
        handler(std::move(handler)),
        contexts(contexts),
        streams(streams) {}

  Result<live::PublishReply> OnPublish(const Context& ctx, const user::SignedInUser& user,
                                       const live::PublishEvent& event) override;
  Result<live::SubscribeReply> OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                           const live::SubscribeEvent& event) override;

 private:
  Result<backend::PluginContext> PluginContext(const Context& ctx, const user::SignedInUser& user,
                                               std::string_view path) const;

  const std::string pluginID;
  const std::string dataSourceUID;
  const std::shared_ptr<backend::StreamHandler> handler;
  const liveplugin::ContextGetter& contexts;
  runstream::Manager& streams;
  const log::Logger logger = log::New("live.features");
};

}  // namespace lumeris::features
