#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>

#include "pkg/infra/kvstore/kvstoreimpl/sql.h"
#include "pkg/plugins/backendplugin/secretsmanagerplugin/secretsmanager.h"
#include "pkg/services/secrets/kvstore/provide.h"
#include "pkg/services/secrets/kvstore/remote_plugin.h"
#include "pkg/services/secrets/kvstore/sql.h"
#include "pkg/services/secrets/testkit/secrets.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::secrets::kvstore::testkit {

namespace protocol = secretsmanagerplugin;

/// A plug-in that keeps its secrets in memory, and its own manager. For one task at a time.
class MemoryPlugin final : public plugins::SecretsPluginManager,
                           public plugins::SecretsPlugin,
                           public protocol::SecretsManagerPlugin {
 public:
  using Secrets = std::map<protocol::Key, std::string>;

  std::shared_ptr<SecretsPlugin> SecretsManager(const Context&) const override;
  std::shared_ptr<SecretsManagerPlugin> SecretsManager() const override;
  Result<> Start(const Context&) override;
  Result<> Stop(const Context&) override;

  Result<protocol::GetSecretResponse> GetSecret(const Context&, const protocol::GetSecretRequest& request) override;
  Result<protocol::SetSecretResponse> SetSecret(const Context&, const protocol::SetSecretRequest& request) override;
  Result<protocol::DeleteSecretResponse> DeleteSecret(const Context&,
                                                      const protocol::DeleteSecretRequest& request) override;
  Result<protocol::ListSecretsResponse> ListSecrets(const Context&,
                                                    const protocol::ListSecretsRequest& request) override;
  Result<protocol::RenameSecretResponse> RenameSecret(const Context&,
                                                      const protocol::RenameSecretRequest& request) override;
  Result<protocol::GetAllSecretsResponse> GetAllSecrets(const Context&) override;

  enum class OnStart { Run, Fail, GiveNoClient };

  bool Installed = true;
  OnStart Starting = OnStart::Run;
  int Starts = 0;
  bool Running = false;
  Secrets Held;
  std::set<Instant> Deadlines;  ///< Those of all calls.
  /// Asked before each call with its name. A text that is not empty is answered as the user-friendly error.
  std::function<Result<std::string>(std::string_view call)> Objection = [](std::string_view) { return std::string(); };

 private:
  template <class Response, class Work>
  Result<Response> Answer(const Context& ctx, std::string_view call, const Work& work);
};

/// A database with the real secrets service, and a plug-in that is installed and configured.
class SecretsStoreTest : public sqlstore::testkit::StoreTest {
 protected:
  SecretsStoreTest() { Configure("use_plugin", true); }

  void Configure(std::string_view key, bool value) {
    around.Cfg.Raw.Section("secrets").Key(key).SetValue(value ? "true" : "false");
  }

  /// Builds `remote` and `served` anew, as a start of the server does.
  Result<> Restart();

  /// The table, without a cache in front.
  std::unique_ptr<SecretsKVStore> OpenTable() {
    return NewSQLSecretsKVStore(store, *secrets.Service, around.Clock, log::New("secrets.kvstore"));
  }

  secrets::testkit::Secrets secrets{store, around.Cfg, around.Clock};
  const std::unique_ptr<lumeris::kvstore::KVStore> values = lumeris::kvstore::ProvideService(store, around.Clock);
  const std::unique_ptr<SecretsKVStore> table = OpenTable();
  lumeris::testkit::Toggles features;
  MemoryPlugin plugin;
  std::optional<RemotePlugin> remote;
  std::unique_ptr<SecretsKVStore> served;
};

}  // namespace lumeris::secrets::kvstore::testkit
