/*
 * Looks up settings with their environment overrides, builds the address of the front-end files
 * and logs where the configuration came from. A section obtained here keeps a copy of the logger
 * and consults the environment at each key lookup.
 */
#include "pkg/setting/cfg.h"

#include "base/text/path.h"
#include "pkg/setting/overrides.h"

namespace lumeris::setting {
namespace {

constexpr std::string_view OverriddenFromEnvironment = "Config overridden from Environment variable";

}  // namespace

std::string_view String(Scheme scheme) {
  constexpr std::string_view Names[] = {"http", "https", "h2", "socket"};
  // The enumerator's value is the index, so the names must keep the order of Scheme: HTTP2 is 2
  // and gives "h2".
  return Names[static_cast<size_t>(scheme)];
}

ini::Key DynamicSection::Key(std::string_view name) const {
  const ini::Key key = section.Key(name);
  // The override has to come before the return, so that the caller reads the variable's value.
  if (const std::optional<std::string> applied = ApplyEnvOverride(section, key)) {
    logger.Info(OverriddenFromEnvironment, "var", *applied);
  }
  return key;
}

DynamicSection Cfg::SectionWithEnvOverrides(std::string_view name) const {
  return {Raw.Section(name), Logger};
}

std::string Cfg::GetContentDeliveryURL(std::string_view prefix) const {
  if (!CDNRootURL) {
    return {};
  }
  // A copy, because the path is changed below and the configured root must stay as it is.
  url::URL files = *CDNRootURL;
  // With the root path "/x", the prefix "oss" and the version "1.2.3", the result ends in
  // "/x/oss/1.2.3/".
  files.Path = path::Join(files.Path, prefix, BuildVersion);
  return files.String() + "/";
}

void Cfg::LogConfigSources() const {
  for (const std::string& file : Sources.Files) {
    Logger.Info("Config loaded from", "file", file);
  }
  for (const std::string& argument : Sources.CommandLineOverrides) {
    Logger.Info("Config overridden from command line", "arg", argument);
  }
  for (const std::string& variable : Sources.EnvironmentOverrides) {
    Logger.Info(OverriddenFromEnvironment, "var", variable);
  }
  for (const std::string& setting : Sources.Unknown) {
    Logger.Warn("There is no such setting", "setting", setting);
  }
  Logger.Info("Path Home", "path", HomePath);
  Logger.Info("Path Data", "path", DataPath);
  Logger.Info("Path Logs", "path", LogsPath);
  Logger.Info("Path Plugins", "path", PluginsPath);
  Logger.Info("Path Provisioning", "path", ProvisioningPath);
  Logger.Info("App mode " + Process().Env);
}

}  // namespace lumeris::setting
