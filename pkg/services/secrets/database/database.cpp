/*
 * Keeps data keys in a SQL table and can wrap them anew for another provider. The simple
 * operations each run one statement in a session from the database. ReEncryptDataKeys instead
 * reads all keys and handles them one by one: Rewrap decrypts with the key's old provider and
 * encrypts with the current one, then UpdateWrapping stores the result in a transaction of its
 * own. A key that fails is logged and counted, and the rest still proceed. The database and clock
 * are held by reference and have to outlive the store.
 */
#include "pkg/services/secrets/database/database.h"

#include "base/tasks/clock.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/kmsproviders/kmsproviders.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::secrets::database {
namespace {

// Turns a query that found no row into ErrDataKeyAbsent. A query that failed has already returned
// with its own message, so callers can tell the two apart.
Result<DataKey> Found(std::optional<DataKey> key) {
  if (!key) {
    return ErrDataKeyAbsent;
  }
  return std::move(*key);
}

class SecretsStoreImpl final : public Store {
 public:
  SecretsStoreImpl(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  Result<DataKey> GetDataKey(const Context& ctx, std::string_view id) override {
    const auto read = [&](db::DBSession& session) { return session.Get<DataKey>("name = ?", id); };
    return Found(TRY_OR(db.FromSession(ctx, read), errors::Format("failed getting data key: %w", error)));
  }

  Result<DataKey> GetCurrentDataKey(const Context& ctx, std::string_view label) override {
    const auto read = [&](db::DBSession& session) {
      // The label alone is not enough, since a disabled key keeps its label. The dialect supplies
      // the form in which the database writes a boolean.
      return session.Get<DataKey>("label = ? AND active = ?", label, db.GetDialect().BooleanStr(true));
    };
    return Found(TRY_OR(db.FromSession(ctx, read), errors::Format("failed getting current data key: %w", error)));
  }

  Result<std::vector<DataKey>> GetAllDataKeys(const Context& ctx) override {
    return db.FromSession(ctx, [](db::DBSession& session) { return session.Find<DataKey>(); });
  }

  Result<> CreateDataKey(const Context& ctx, const DataKey& key) override {
    return db.WithDbSession(ctx, [&](db::DBSession& session) { return CreateDataKeyWithDBSession(ctx, key, session); });
  }

  // Takes the key by value because it stamps the times on its own copy. The insert runs in the
  // caller's session, so it can be part of the caller's transaction.
  Result<> CreateDataKeyWithDBSession(const Context&, DataKey key, db::DBSession& session) override {
    if (!key.Active) {
      return errors::New("cannot insert deactivated data keys");
    }
    key.Created = key.Updated = clock.Now();
    return session.Insert(key).Status();
  }

  Result<> DisableDataKeys(const Context& ctx) override {
    return db.WithTransactionalDbSession(ctx, [&](db::DBSession& session) {
      // Affects the active keys under every label. Naming the column keeps the other, default
      // fields of this DataKey from overwriting the rows, and leaves the updated time as it was.
      return session.Where("active = ?", db.GetDialect().BooleanStr(true))
          .Cols("active")
          .Update(DataKey{.Active = false})
          .Status();
    });
  }

  Result<> DeleteDataKey(const Context& ctx, std::string_view id) override {
    // An empty id is an error, but an id that matches no row is not: the delete then simply
    // removes nothing.
    if (id.empty()) {
      return errors::New("data key id is missing");
    }
    return db.WithDbSession(
        ctx, [&](db::DBSession& session) { return session.Where("name = ?", id).Delete(DataKey{}).Status(); });
  }

  Result<> ReEncryptDataKeys(const Context& ctx, const Providers& providers, const ProviderID& current) override {
    // Checked before any key is touched. Rewrap relies on it when it calls providers.at(current),
    // which would throw for a missing entry.
    if (!providers.contains(current)) {
      return errors::Format("could not find encryption provider '%s'", current);
    }
    // Includes disabled keys, which GetDataKey still returns by id.
    const std::vector<DataKey> all = TRY(db.NewSession(ctx).Find<DataKey>());
    size_t left = 0;
    for (const DataKey& key : all) {
      // Stopping here keeps the keys already rewrapped, as each was committed separately.
      TRY(ctx.Check());
      const std::optional<DataKey> rewrapped = Rewrap(ctx, key, providers, current);
      // When Rewrap yields nothing, UpdateWrapping is not called and the row keeps its old
      // wrapping.
      if (!rewrapped || !UpdateWrapping(ctx, *rewrapped)) {
        ++left;
      }
    }
    if (left > 0) {
      return errors::Format("%d of %d data keys were not re-encrypted, see the log", left, all.size());
    }
    return {};
  }

 private:
  void Warn(std::string_view message, const DataKey& key, const Error& error) const {
    logger.Warn(message, "id", key.Id, "label", key.Label, "provider", key.Provider, "err", error);
  }

  /// Nothing, after a warning, when a provider is missing or fails.
  std::optional<DataKey> Rewrap(const Context& ctx, DataKey key, const Providers& providers,
                                const ProviderID& current) const {
    // The stored provider may lack the version that the map's ids have: "secretKey" is looked up
    // as "secretKey.v1".
    const auto provider = providers.find(kmsproviders::NormalizeProviderID(key.Provider));
    if (provider == providers.end()) {
      logger.Warn("Could not find provider to re-encrypt data encryption key", "id", key.Id, "label", key.Label,
                  "provider", key.Provider);
      return std::nullopt;
    }
    const Result<std::string> plain = provider->second->Decrypt(ctx, AsText(key.EncryptedData));
    if (!plain) {
      Warn("Error while decrypting data encryption key to re-encrypt it", key, plain.Err());
      return std::nullopt;
    }
    key.Provider = current;
    key.Updated = clock.Now();
    key.Label = KeyLabel(key.Scope, current, key.Updated);
    const Result<std::string> wrapped = providers.at(current)->Encrypt(ctx, *plain);
    if (!wrapped) {
      Warn("Error while re-encrypting data encryption key", key, wrapped.Err());
      return std::nullopt;
    }
    key.EncryptedData = ToBytes(*wrapped);
    return key;
  }

  /// False, after a warning, when that fails.
  bool UpdateWrapping(const Context& ctx, const DataKey& key) {
    // One transaction for each key, so a failed update does not undo the others.
    const Result<> updated = db.WithTransactionalDbSession(ctx, [&](db::DBSession& session) {
      // Not `active`, which a rotation may have changed since the key was read.
      return session.Where("name = ?", key.Id)
          .Cols("label", "provider", "encrypted_data", "updated")
          .Update(key)
          .Status();
    });
    if (!updated) {
      Warn("Error while re-encrypting data encryption key", key, updated.Err());
    }
    return updated.Ok();
  }

  db::DB& db;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("secrets.store");
};

}  // namespace

std::unique_ptr<Store> ProvideSecretsStore(db::DB& db, const tasks::Clock& clock) {
  return std::make_unique<SecretsStoreImpl>(db, clock);
}

}  // namespace lumeris::secrets::database
