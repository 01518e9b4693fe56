#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "pkg/services/live/channel_handler.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace datasources { class CacheService; }
namespace liveplugin { class ContextGetter; }
namespace managedstream { class Runner; }
namespace plugins { class Store; }
namespace runstream { class Manager; }
}  // namespace lumeris
// clang-format on

namespace lumeris::live {

/// Asks for the same permission as queries over HTTP.
Result<bool> MayQueryDataSources(const Context& ctx, accesscontrol::AccessControl& accessControl,
                                 const user::SignedInUser& user);

/// Leads from a channel to its handler, by its scope and namespace:
///
///     zephrin/broadcast/...    what the console itself has channels for
///     stream/ID/...            a managed stream
///     plugin/ID/...            a plug-in, and by the uid of a data source:
///     ds/UID/...
class Channels final : public ChannelHandlerGetter {
 public:
  struct Services {
    std::map<std::string, std::shared_ptr<ChannelHandler>, std::less<>> Features;
    managedstream::Runner& ManagedStreams;
    runstream::Manager& PluginStreams;
    const liveplugin::ContextGetter& PluginContexts;
    const plugins::Store& Plugins;
    datasources::CacheService& DataSources;
    accesscontrol::AccessControl& AccessControl;
  };

  explicit Channels(Services services) : services(std::move(services)) {}

  Result<Found> GetChannelHandler(const Context& ctx, const user::SignedInUser& user,
                                  std::string_view channel) override;

 private:
  Result<std::shared_ptr<ChannelHandler>> Find(const Context& ctx, const user::SignedInUser& user,
                                               const plugin_sdk::live::Channel& address) const;
  Result<std::shared_ptr<ChannelHandler>> OfDataSource(const Context& ctx, const user::SignedInUser& user,
                                                       std::string_view uid) const;
  Result<std::shared_ptr<ChannelHandler>> OfPlugin(const Context& ctx, const std::string& pluginID,
                                                   std::string dataSourceUID) const;

  const Services services;
};

}  // namespace lumeris::live
