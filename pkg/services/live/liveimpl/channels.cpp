/*
 * Turns a channel's address into the object that handles it. The scope of the parsed address picks
 * a feature from a fixed table, a managed stream of the user's organisation, or a new runner for a
 * plug-in. A data source's channel reaches the same plug-in step, after a permission check and a
 * lookup. Unknown scopes, features and plug-ins come back as errors.
 */
#include "pkg/services/live/liveimpl/channels.h"

#include "pkg/plugins/store.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/live/features/plugin.h"
#include "pkg/services/live/managedstream/managedstream.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::live {

Result<bool> MayQueryDataSources(const Context& ctx, accesscontrol::AccessControl& accessControl,
                                 const user::SignedInUser& user) {
  return accessControl.IsDisabled() || TRY(accessControl.Evaluate(ctx, user, datasources::ActionQuery));
}

Result<ChannelHandlerGetter::Found> Channels::GetChannelHandler(const Context& ctx, const user::SignedInUser& user,
                                                                std::string_view channel) {
  Found found;
  found.Address = TRY(plugin_sdk::live::ParseChannel(channel));
  // `%w` keeps the cause within the new error, so a caller can still find a `Refusal` in it. The
  // parse error above goes out unwrapped.
  found.Handler =
      TRY_OR(Find(ctx, user, found.Address), errors::Format("error getting channel handler factory: %w", error));
  return found;
}

Result<std::shared_ptr<ChannelHandler>> Channels::Find(const Context& ctx, const user::SignedInUser& user,
                                                       const plugin_sdk::live::Channel& address) const {
  if (address.Scope == "zephrin") {
    const auto feature = services.Features.find(address.Namespace);
    if (feature == services.Features.end()) {
      return errors::Format("unknown feature: %q", address.Namespace);
    }
    return feature->second;
  }
  if (address.Scope == "stream") {
    // The organisation comes from the user and not from the address, so the same stream ID in
    // another organisation isn't reached from here.
    return services.ManagedStreams.GetOrCreateStream(user.OrgID, address.Scope, address.Namespace);
  }
  if (address.Scope == "plugin") {
    return OfPlugin(ctx, address.Namespace, {});
  }
  if (address.Scope == "ds") {
    return OfDataSource(ctx, user, address.Namespace);
  }
  return errors::Format("invalid scope: %q", address.Scope);
}

Result<std::shared_ptr<ChannelHandler>> Channels::OfDataSource(const Context& ctx, const user::SignedInUser& user,
                                                               std::string_view uid) const {
  // Asked before the lookup, so that a user without the permission doesn't learn which uids exist.
  // The refusal carries a status, which an ordinary error would not.
  if (!TRY(MayQueryDataSources(ctx, services.AccessControl, user))) {
    return Refuse(backend::SubscribeStreamStatus::PermissionDenied);
  }
  const datasources::DataSourcePtr dataSource =
      TRY_OR(services.DataSources.GetDatasourceByUID(ctx, uid, user, /*skipCache=*/false),
             errors::Format("error getting datasource: %w", error));
  // The type of a data source serves as the ID of its plug-in.
  return OfPlugin(ctx, dataSource->Type, dataSource->Uid);
}

Result<std::shared_ptr<ChannelHandler>> Channels::OfPlugin(const Context& ctx, const std::string& pluginID,
                                                           std::string dataSourceUID) const {
  const plugins::PluginPtr plugin = services.Plugins.Plugin(ctx, pluginID);
  if (!plugin || !plugin->SupportsStreaming()) {
    return errors::Format("can't find stream plugin: %s", pluginID);
  }
  return std::make_shared<features::PluginRunner>(pluginID, std::move(dataSourceUID), plugin->Streams,
                                                  services.PluginContexts, services.PluginStreams);
}

}  // namespace lumeris::live
