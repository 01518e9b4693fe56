#pragma once

#include <atomic>
#include <optional>
#include <string_view>

#include "base/context/context.h"
#include "pkg/services/live/publisher.h"
#include "plugin-sdk/backend/plugin_context.h"

// clang-format off
namespace lumeris {
namespace datasources { class CacheService; }
namespace pipeline { class Pipeline; }
namespace plugincontext { class Provider; }
namespace user { struct SignedInUser; }
}  // namespace lumeris
// clang-format on

/// What plug-ins and their streams need of the rest of the server.
namespace lumeris::liveplugin {

/// What plug-ins publish goes to the subscribers here, unless a channel rule decides otherwise.
class ChannelLocalPublisher final : public live::LocalPublisher {
 public:
  explicit ChannelLocalPublisher(live::LocalPublisher& subscribers) : subscribers(subscribers) {}

  /// The pipeline is built later, for its own rules use the channels of plug-ins.
  void UsePipeline(pipeline::Pipeline& built) { pipeline = &built; }

  Result<> PublishLocal(int64_t orgID, std::string_view channel, std::string_view data) override;

 private:
  live::LocalPublisher& subscribers;
  std::atomic<pipeline::Pipeline*> pipeline = nullptr;
};

class ContextGetter {
 public:
  ContextGetter(plugincontext::Provider& contexts, datasources::CacheService& dataSources)
      : contexts(contexts), dataSources(dataSources) {}

  /// What the plug-in is told of the user, its settings and, unless `dataSourceUID` is empty, the data source. Nothing
  /// when there is no such plug-in.
  Result<std::optional<backend::PluginContext>> GetPluginContext(const Context& ctx, const user::SignedInUser& user,
                                                                 std::string_view pluginID,
                                                                 std::string_view dataSourceUID, bool skipCache) const;

 private:
  plugincontext::Provider& contexts;
  datasources::CacheService& dataSources;
};

}  // namespace lumeris::liveplugin
