/*
 * Offers what plug-ins publish to the channel rules, then to the local subscribers if the rules
 * didn't take it, and looks up the context that plug-ins receive.
 */
#include "pkg/services/live/liveplugin/liveplugin.h"

#include "pkg/plugins/plugincontext/plugincontext.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/live/pipeline/pipeline.h"

namespace lumeris::liveplugin {

Result<> ChannelLocalPublisher::PublishLocal(int64_t orgID, std::string_view channel, std::string_view data) {
  // The pointer is read once, so the null check and the call see the same pipeline even if
  // UsePipeline runs meanwhile. An error from the rules ends the call, and the subscribers are not
  // reached from here.
  if (pipeline::Pipeline* rules = pipeline; rules != nullptr && TRY(rules->ProcessInput({}, orgID, channel, data))) {
    return {};
  }
  return subscribers.PublishLocal(orgID, channel, data);
}

Result<std::optional<backend::PluginContext>> ContextGetter::GetPluginContext(const Context& ctx,
                                                                              const user::SignedInUser& user,
                                                                              std::string_view pluginID,
                                                                              std::string_view dataSourceUID,
                                                                              bool skipCache) const {
  if (dataSourceUID.empty()) {
    return contexts.Get(ctx, pluginID, user);
  }
  // Only this lookup heeds skipCache. If it fails, no context is built.
  const datasources::DataSourcePtr dataSource =
      TRY_OR(dataSources.GetDatasourceByUID(ctx, dataSourceUID, user, skipCache),
             errors::Format("Failed to get datasource: %w", error));
  return contexts.GetWithDataSource(ctx, pluginID, user, *dataSource);
}

}  // namespace lumeris::liveplugin
