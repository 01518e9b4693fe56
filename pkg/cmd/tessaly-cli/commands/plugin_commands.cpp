#include "pkg/cmd/tessaly-cli/commands/plugin_commands.h"

#include "base/flags/command.h"
#include "base/os/console.h"
#include "base/os/executable.h"
#include "base/os/file.h"
#include "base/os/paint.h"
#include "base/semver/version.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/cmd/tessaly-cli/services/local_plugins.h"

namespace lumeris::cli::commands {
namespace {

std::string ArgumentOf(const flags::Invocation& line, size_t index) {
  return index < line.Arguments().size() ? line.Arguments()[index] : "";
}

}  // namespace

Command::Command(const flags::Invocation& line, std::string productVersion)
    : id(ArgumentOf(line, 0)),
      version(ArgumentOf(line, 1)),
      pluginsDir(line.String("pluginsDir")),
      repoURL(line.String("repo")),
      pluginURL(line.String("pluginUrl")),
      debug(line.Bool("debug")),
      system{.ZephrinVersion = productVersion, .OS = "linux", .Arch = std::string(os::Architecture)},
      client({.Version = std::move(productVersion), .Insecure = line.Bool("insecure"), .Debug = debug}),
      repository(repoURL, line.Bool("insecure"), log::New("plugin.repository"), tasks::Clock::System()),
      storage(pluginsDir, log::New("loader.fs")) {}

Result<> Command::ValidateInput() const {
  if (id.empty()) {
    return errors::New("please specify plugin to install");
  }
  if (pluginsDir.empty()) {
    return errors::New("missing pluginsDir flag");
  }
  const Result<os::FileInfo> folder = os::Stat(pluginsDir);
  if (!folder) {
    TRY_OR(os::MakeDirectories(pluginsDir, 0777),
           errors::Format("pluginsDir (%s) is not a writable directory", pluginsDir));
  } else if (!folder->IsDirectory()) {
    return errors::New("path is not a directory");
  }
  return {};
}

Result<> Command::InstallCommand() const {
  TRY(ValidateInput());
  return InstallPlugin(id, TRY(FetchArchive(id, version)));
}

Result<zip::Archive> Command::FetchArchive(const std::string& plugin, std::string_view wanted) const {
  TRY(plugins::CheckInstallableID(plugin));
  return pluginURL.empty() ? repository.GetPluginArchive({}, plugin, wanted, system)
                           : repository.GetPluginArchiveByURL({}, pluginURL, "", system);
}

Result<> Command::InstallPlugin(const std::string& plugin, const zip::Archive& archive) const {
  const plugins::storage::ExtractedPluginArchive extracted = TRY(storage.Add(plugin, archive));
  for (const plugins::Dependency& dependency : extracted.Dependencies) {
    os::Print("Fetching %s dependency...\n\n", dependency.ID);
    const zip::Archive fetched =
        TRY_OR(repository.GetPluginArchive({}, dependency.ID, dependency.Version, system),
               errors::Format("failed to download plugin %s from repository: %w", dependency.ID, error));
    TRY(storage.Add(dependency.ID, fetched));
  }
  return {};
}

Result<> Command::ListRemoteCommand() const {
  const services::PluginRepo offer = TRY(client.ListAllPlugins(repoURL));
  for (const plugins::repo::Plugin& plugin : offer.Plugins) {
    if (const plugins::repo::Version* latest = plugin.LatestFor(system)) {
      os::Print("id: %v version: %s\n", plugin.ID, latest->Version);
    }
  }
  return {};
}

Result<> Command::ListVersionsCommand() const {
  if (id.empty()) {
    return errors::New("please specify plugin to list versions for");
  }
  const plugins::repo::Plugin plugin = TRY(client.GetPlugin(id, repoURL));
  for (const plugins::repo::Version& each : plugin.Versions) {
    os::Print("%s\n", each.Version);
  }
  return {};
}

Result<> Command::LsCommand() const {
  if (pluginsDir.empty()) {
    return errors::New("missing path flag");
  }
  if (debug) {
    os::Print("plugindir: %s\n", pluginsDir);
  }
  if (!TRY(os::Stat(pluginsDir)).IsDirectory()) {
    return errors::New("plugin path is not a directory");
  }
  const std::vector<services::InstalledPlugin> installed = services::GetLocalPlugins(pluginsDir);
  if (!installed.empty()) {
    os::Print("installed plugins:\n");
  }
  for (const services::InstalledPlugin& plugin : installed) {
    os::Print("%s %s %s\n", plugin.ID, os::Paint(os::Color::Yellow, "@"), plugin.Info.Version);
  }
  return {};
}

Result<> Command::RemoveCommand() const {
  if (id.empty()) {
    return errors::New("missing plugin parameter");
  }
  const Result<> removed = services::RemoveInstalledPlugin(pluginsDir, id, debug);
  return removed.Is(os::ErrNotExist) ? errors::New("plugin does not exist") : removed;
}

bool Command::ShouldUpgrade(std::string_view installed, const plugins::repo::Plugin& remote) const {
  const plugins::repo::Version* latest = remote.LatestFor(system);
  if (latest == nullptr) {
    return false;
  }
  const Result<semver::Version> before = semver::Parse(installed);
  const Result<semver::Version> after = semver::Parse(latest->Version);
  return before && after && *before < *after;
}

Result<> Command::UpgradeCommand() const {
  TRY(plugins::CheckInstallableID(id));
  const services::InstalledPlugin installed = TRY(services::ReadPlugin(pluginsDir, id));
  if (!ShouldUpgrade(installed.Info.Version, TRY(client.GetPlugin(id, repoURL)))) {
    os::Print("%s %s is up to date \n", os::Paint(os::Color::Green, "✔"), id);
    return {};
  }
  const zip::Archive archive = TRY(FetchArchive(id, ""));
  TRY_OR(services::AnnounceRemoval(pluginsDir, id, debug),
         errors::Format("failed to remove plugin '%s': %w", id, error));
  return InstallPlugin(id, archive);  // The old version goes once the new one is there.
}

Result<> Command::UpgradeAllCommand() const {
  const std::vector<services::InstalledPlugin> installed = services::GetLocalPlugins(pluginsDir);
  const services::PluginRepo offer = TRY(client.ListAllPlugins(repoURL));
  std::vector<std::string> outdated;
  for (const services::InstalledPlugin& plugin : installed) {
    for (const plugins::repo::Plugin& remote : offer.Plugins) {
      if (remote.ID == plugin.ID && ShouldUpgrade(plugin.Info.Version, remote)) {
        outdated.push_back(plugin.ID);
      }
    }
  }
  for (const std::string& plugin : outdated) {
    os::Print("Updating %v \n", plugin);
    // The flag "pluginUrl" names the archive of one plug-in.
    const zip::Archive archive = TRY(repository.GetPluginArchive({}, plugin, "", system));
    TRY(services::AnnounceRemoval(pluginsDir, plugin, debug));
    TRY(InstallPlugin(plugin, archive));
  }
  return {};
}

}  // namespace lumeris::cli::commands
