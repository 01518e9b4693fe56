/*
 * Declares the provider of plug-in contexts and the services it draws on. The services are only
 * named here, so that users of this header needn't include theirs.
 */
#pragma once

#include "pkg/plugins/plugincontext/plugincontext.h"

namespace lumeris::datasources {
class DataSourceService;
}
namespace lumeris::localcache {
class CacheService;
}
namespace lumeris::plugins {
class Store;
}
namespace lumeris::pluginsettings {
class Service;
}

namespace lumeris::plugincontext {

// Holds references and owns nothing: the four services must outlive each provider made from them.
struct Services {
  localcache::CacheService& Cache;
  const plugins::Store& Plugins;
  datasources::DataSourceService& DataSources;
  pluginsettings::Service& PluginSettings;
};

class ProviderImpl final : public Provider {
 public:
  explicit ProviderImpl(const Services& services) : services(services) {}

  Result<std::optional<backend::PluginContext>> Get(const Context& ctx, std::string_view pluginID,
                                                    const user::SignedInUser& user) override;
  Result<std::optional<backend::PluginContext>> GetWithDataSource(const Context& ctx, std::string_view pluginID,
                                                                  const user::SignedInUser& user,
                                                                  const datasources::DataSource& dataSource) override;

 private:
  // Gives empty settings when the organisation has stored none for the plug-in, and an error when
  // they can't be read, encoded or decrypted.
  Result<backend::AppInstanceSettings> AppSettings(const Context& ctx, const std::string& pluginID, int64_t orgID);

  // A copy of the struct, so the argument of the constructor may be a temporary; the services
  // behind its references may not.
  const Services services;
};

}  // namespace lumeris::plugincontext
