#pragma once

#include <memory>

#include "pkg/services/secrets/kvstore/kvstore.h"
#include "pkg/services/secrets/kvstore/remote_plugin.h"

namespace lumeris::secrets::kvstore {

/// The store in a plug-in: one call for each operation. What the plug-in has to say to users comes back as
/// `datasources::ErrDatasourceSecretsPluginUserFriendly`. In one transaction on SQLite, which keeps all other writers
/// waiting, the plug-in has four seconds for its answers.
class SecretsKVStorePlugin final : public SecretsKVStore {
 public:
  SecretsKVStorePlugin(RemotePlugin& plugin, bool backwardsCompatibilityDisabled,
                       std::unique_ptr<SecretsKVStore> fallbackStore)
      : plugin(plugin),
        backwardsCompatibilityDisabled(backwardsCompatibilityDisabled),
        fallbackStore(std::move(fallbackStore)) {}

  Result<std::optional<std::string>> Get(const Context& ctx, int64_t orgId, std::string_view space,
                                         std::string_view type) override;
  Result<> Set(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
               std::string_view value) override;
  Result<> Del(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type) override;
  Result<std::vector<Key>> Keys(const Context& ctx, int64_t orgId, std::string_view space,
                                std::string_view type) override;
  Result<> Rename(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
                  std::string_view newSpace) override;
  Result<std::vector<Item>> GetAll(const Context& ctx) override;

  /// What a server that ran without the plug-in has left in the database, to be moved. It is newer than what the
  /// plug-in has, so it is what `Get` returns. An entry that is empty or can't be decrypted counts for nothing.
  Result<std::optional<std::string>> GetWaiting(const Context& ctx, int64_t orgId, std::string_view space,
                                                std::string_view type);

  /// What the plug-in itself has.
  Result<std::optional<std::string>> GetFromPlugin(const Context& ctx, int64_t orgId, std::string_view space,
                                                   std::string_view type);

  /// Where the secret still waits in the database to be moved, `Set` also changes it there, or the next start would
  /// move the old one over the new one. This one leaves the database alone.
  Result<> SetInPlugin(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
                       std::string_view value);

  /// The store in the database.
  SecretsKVStore& Fallback() const { return *fallbackStore; }

 private:
  RemotePlugin& plugin;
  const bool backwardsCompatibilityDisabled;
  const std::unique_ptr<SecretsKVStore> fallbackStore;
};

/// Whether the server's secrets lie in the plug-in. One may be installed and yet not be used.
bool LiesInPlugin(SecretsKVStore& store);

}  // namespace lumeris::secrets::kvstore
