/*
 * Makes the back end client of a plug-in through the configured factories and hands it the
 * environment for its process. That environment joins the plug-in's own settings with the server's
 * version and its cloud settings.
 */
#include "pkg/plugins/manager/loader/initializer.h"

#include "base/os/environment.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"

namespace lumeris::plugins::loader {

Result<> Initializer::Initialize(const std::shared_ptr<Plugin>& plugin) const {
  if (!plugin->Backend) {
    return {};
  }
  const backendplugin::PluginFactoryFunc factory = backEnds(plugin);
  if (!factory) {
    return errors::New("could not find backend factory for plugin");
  }
  // The client is registered only if the factory succeeded; otherwise the error goes to the caller
  // and the plug-in stays without one.
  plugin->RegisterClient(TRY(factory(plugin->ID, plugin->Logger(), Environment(*plugin))));
  return {};
}

std::vector<std::string> Initializer::Environment(const Plugin& plugin) const {
  std::vector<std::string> entries;
  if (const auto settings = cfg.PluginSettings.find(plugin.ID); settings != cfg.PluginSettings.end()) {
    for (const auto& [key, value] : settings->second) {
      if (key == "path" || text::AsciiEqualFold(key, "id")) {
        continue;
      }
      const std::string name = "ZQ_PLUGIN_" + text::ToUpper(key);
      const std::string own = os::GetEnv(name);
      // The server's own environment wins over the configuration: a setting "url" becomes
      // ZQ_PLUGIN_URL with the configured value, unless that variable is already set and not
      // empty.
      entries.push_back(text::Concat(name, "=", own.empty() ? value : own));
    }
  }

  entries.push_back("ZQ_VERSION=" + cfg.BuildVersion);
  if (cfg.AWSAssumeRoleEnabled) {
    entries.emplace_back("AWS_AUTH_AssumeRoleEnabled=true");
  }
  if (!cfg.AWSAllowedAuthProviders.empty()) {
    entries.push_back("AWS_AUTH_AllowedAuthProviders=" + text::Join(cfg.AWSAllowedAuthProviders, ","));
  }
  std::ranges::move(azsettings::WriteToEnvStr(cfg.Azure), std::back_inserter(entries));
  return entries;
}

}  // namespace lumeris::plugins::loader
