#pragma once

#include <string>
#include <string_view>

#include "pkg/cmd/tessaly-cli/services/catalog_portal_client.h"
#include "pkg/plugins/repo/repo.h"
#include "pkg/plugins/storage/fs.h"

namespace lumeris::flags {
class Invocation;
}

namespace lumeris::cli::commands {

/// What the commands below "plugins" do. None of them needs settings or a database.
class Command {
 public:
  /// `version` is the product's.
  Command(const flags::Invocation& line, std::string version);

  Result<> InstallCommand() const;
  Result<> ListRemoteCommand() const;
  Result<> ListVersionsCommand() const;
  Result<> UpgradeCommand() const;
  Result<> UpgradeAllCommand() const;
  Result<> LsCommand() const;
  Result<> RemoveCommand() const;

 private:
  Result<> ValidateInput() const;
  Result<zip::Archive> FetchArchive(const std::string& id, std::string_view version) const;
  Result<> InstallPlugin(const std::string& id, const zip::Archive& archive) const;
  bool ShouldUpgrade(std::string_view installed, const plugins::repo::Plugin& remote) const;

  /// The first argument, which may be absent.
  const std::string id;
  const std::string version;
  const std::string pluginsDir;
  const std::string repoURL;
  const std::string pluginURL;
  const bool debug;
  const plugins::CompatOpts system;
  const services::CatalogPortalClient client;
  const plugins::repo::Manager repository;
  const plugins::storage::FS storage;
};

}  // namespace lumeris::cli::commands
