#pragma once

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace plugins { class SecretsPluginManager; }
namespace registry { class Lifetime; }
namespace routing { class RouteRegister; }
namespace secrets { class Migrator; class Service; }
namespace secrets::kvstore { class RemotePlugin; class SecretsKVStore; }
namespace secrets::kvstore::migrations { class SecretMigrationProvider; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// How the server's administrators renew its data keys, and move its secrets. Work with the keys goes on when the
/// client leaves, as a proxy does after its time limit.
class AdminEncryptionAPI {
 public:
  struct Services {
    const registry::Lifetime& Lifetime;
    secrets::Service& Secrets;
    secrets::Migrator& Migrator;
    const plugins::SecretsPluginManager& SecretsPlugins;
    const secrets::kvstore::RemotePlugin& SecretsPlugin;
    secrets::kvstore::SecretsKVStore& SecretsStore;
    secrets::kvstore::migrations::SecretMigrationProvider& Migrations;
  };

  explicit AdminEncryptionAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response AdminRotateDataEncryptionKeys(models::ReqContext& c) const;
  response::Response AdminReEncryptEncryptionKeys(models::ReqContext& c) const;
  response::Response AdminReEncryptSecrets(models::ReqContext& c) const;
  response::Response AdminRollbackSecrets(models::ReqContext& c) const;
  response::Response AdminMigrateSecretsToPlugin(models::ReqContext& c) const;
  response::Response AdminMigrateSecretsFromPlugin(models::ReqContext& c) const;
  response::Response AdminDeleteAllSecretsManagerPluginSecrets(models::ReqContext& c) const;

  response::OrAnswer<> RequireInstalledPlugin(const models::ReqContext& c, std::string_view request) const;

  const Services services;
};

}  // namespace lumeris::api
