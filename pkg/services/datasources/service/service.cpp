/*
 * Manages data sources in the SQL store and keeps their secure settings in step with the rows.
 * Adding, updating and deleting change the row and its secrets within one shared transaction, so
 * calls made there must get the context `inside`, not the outer one. Secrets are read through
 * DecryptedValues, which reads directly within a transaction and otherwise remembers the values
 * for each state of a record. ProvideService also lets access control translate names and ids of
 * data sources into uid scopes.
 */
#include "pkg/services/datasources/service/service.h"

#include "base/json/json.h"
#include "base/localcache/cache.h"
#include "base/tasks/clock.h"
#include "pkg/models/roletype/roletype.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/secrets/kvstore/cache.h"
#include "pkg/services/secrets/kvstore/plugin.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::datasources::service {
namespace {

/// The type of our entries in the secrets store.
constexpr std::string_view SecretType = "datasource";

/// Stored for a data source without secrets, under a name that is new to it. There a secrets plug-in may still have the
/// secrets of another one. The usual "{}" doesn't replace them, since servers that run without the plug-in, and so find
/// no secrets, store it as well.
constexpr std::string_view SurelyNoSecrets = "null";

// Logged by updates and deletions alike. The caller gets the underlying error instead of this
// text.
constexpr std::string_view SecretsFailed = "Failed to update datasource secrets -- rolling back update";

/// How long secure settings are taken for granted.
constexpr Duration SecretsLifetime = 5s;

/// How long secure settings are kept for those who hold a record that somebody has changed since, and for outages of
/// the database. Some alert rules ask for them only once an hour.
constexpr Duration OldSecretsLifetime = 2h;

/// How long the database may take to confirm secure settings that are known.
constexpr Duration ConfirmationTime = 5s;

std::vector<std::string> UidScope(const DataSource& dataSource) {
  return {Scopes.GetResourceScopeUID(dataSource.Uid)};
}

// The resolvers hold a reference to the service, so it must live for as long as access control may
// call them.
void RegisterScopeResolvers(accesscontrol::AccessControl& accessControl, Service& dataSources) {
  accessControl.RegisterScopeAttributeResolver(
      Scopes.GetResourceScopeName(""),
      [&dataSources](const Context& ctx, int64_t orgID, const std::string& scope) -> Result<std::vector<std::string>> {
        // In a scope by name, the part that this parser returns is the name.
        const std::string name = TRY(accesscontrol::ParseScopeUID(scope));
        return UidScope(TRY(dataSources.GetDataSource(ctx, {.Name = name, .OrgId = orgID})));
      });
  accessControl.RegisterScopeAttributeResolver(
      Scopes.GetResourceScope(""),
      [&dataSources](const Context& ctx, int64_t orgID, const std::string& scope) -> Result<std::vector<std::string>> {
        const int64_t id = TRY(accesscontrol::ParseScopeID(scope));
        // The organisation is part of the query, so an id that belongs to another organisation
        // isn't resolved.
        return UidScope(TRY(dataSources.GetDataSource(ctx, {.Id = id, .OrgId = orgID})));
      });
}

}  // namespace

// The resolvers' reference stays valid when the returned pointer is moved, since the service
// itself stays where it is on the heap.
std::unique_ptr<Service> ProvideService(const Dependencies& dependencies) {
  auto dataSources = std::make_unique<Service>(dependencies);
  RegisterScopeResolvers(dependencies.AccessControl, *dataSources);
  return dataSources;
}

// If the secrets store has a cache in front, `uncachedSecrets` is the store behind it, otherwise
// the store itself. Whether secrets lie in a plug-in is settled here once, for the life of the
// service.
Service::Service(const Dependencies& dependencies)
    : dependencies(dependencies),
      store(dependencies.DB, dependencies.Clock, dependencies.Metrics),
      uncachedSecrets(
          *secrets::kvstore::GetUnwrappedStoreFromCache(dependencies.SecretsStore).Or(&dependencies.SecretsStore)),
      secretsLieInPlugin(secrets::kvstore::LiesInPlugin(dependencies.SecretsStore)) {}

// This and the next four lookups go straight to the store, without a cache.
Result<DataSource> Service::GetDataSource(const Context& ctx, const GetDataSourceQuery& query) {
  return store.GetDataSource(ctx, query);
}

Result<std::vector<DataSource>> Service::GetDataSources(const Context& ctx, const GetDataSourcesQuery& query) {
  return store.GetDataSources(ctx, query);
}

Result<std::vector<DataSource>> Service::GetAllDataSources(const Context& ctx) {
  return store.GetAllDataSources(ctx);
}

Result<std::vector<DataSource>> Service::GetDataSourcesByType(const Context& ctx,
                                                              const GetDataSourcesByTypeQuery& query) {
  return store.GetDataSourcesByType(ctx, query);
}

Result<DataSource> Service::GetDefaultDataSource(const Context& ctx, int64_t orgID) {
  return store.GetDefaultDataSource(ctx, orgID);
}

// Each step returns its error out of the transaction function, so a failure to store secrets or
// permissions also fails the new row.
Result<DataSource> Service::AddDataSource(const Context& ctx, const AddDataSourceCommand& command) {
  return dependencies.DB.FromSharedTransaction(ctx, [&](const Context& inside) -> Result<DataSource> {
    if (command.IsDefault) {
      TRY(store.LockDefault(inside, command.OrgId));
    }
    const encryption::SecureJsonData encrypted = TRY(EncryptForColumn(inside, command.SecureJsonData));
    DataSource added = TRY(store.AddDataSource(inside, command, encrypted));
    TRY(StoreSecretsOfNewName(inside, command.OrgId, command.Name, command.SecureJsonData));
    if (dependencies.AccessControl.IsDisabled()) {
      return added;
    }
    std::vector<accesscontrol::SetResourcePermissionCommand> permissions{
        {.BuiltinRole = roletype::RoleViewer.String(), .Permission = "Query"},
        {.BuiltinRole = roletype::RoleEditor.String(), .Permission = "Query"}};
    // With UserId 12 there are three permissions, with 0 only the two for the roles.
    if (command.UserId != 0) {
      permissions.push_back({.UserID = command.UserId, .Permission = "Edit"});
    }
    // Takes the uid from the stored row, as the command's may be empty.
    TRY(dependencies.Permissions.SetPermissions(inside, command.OrgId, added.Uid, permissions));
    return added;
  });
}

// Secure settings are merged, not replaced: those of the command win, then the stored ones, then
// the old password columns.
Result<DataSource> Service::UpdateDataSource(const Context& ctx, const UpdateDataSourceCommand& command) {
  return dependencies.DB.FromSharedTransaction(ctx, [&](const Context& inside) -> Result<DataSource> {
    if (command.IsDefault) {
      // The default is locked before the row, and AddDataSource starts with it as well. Keeping
      // one order prevents two transactions from each waiting for the other's lock.
      TRY(store.LockDefault(inside, command.OrgId));
    }
    const DataSource stored = TRY(store.GetForUpdate(inside, command.OrgId, command.Id));
    SecureSettings merged = command.SecureJsonData;
    // merge() only adds missing keys. A command with password "b" and stored settings with
    // password "a" and token "t" give password "b" and token "t". As `inside` carries the
    // transaction, the stored values are read afresh and not taken from memory.
    merged.merge(TRY(DecryptedValues(inside, stored)));
    // For an old row, these two columns hold the only copy. They are emptied now.
    if (!stored.Password.empty()) {
      merged.try_emplace("password", stored.Password);
    }
    if (!stored.BasicAuthPassword.empty()) {
      merged.try_emplace("basicAuthPassword", stored.BasicAuthPassword);
    }
    DataSource updated = TRY(store.UpdateDataSource(inside, stored, command, TRY(EncryptForColumn(inside, merged))));
    // An empty name in the command means that the name stays. The result is held rather than
    // passed to TRY, so that the failure can be logged before it is returned.
    const Result<> moved = MoveSecrets(inside, stored, command.Name.empty() ? stored.Name : command.Name, merged);
    if (!moved) {
      logger.Error(SecretsFailed, "UID", stored.Uid, "name", stored.Name, "type", stored.Type, "orgId", stored.OrgId);
      return moved.Err();
    }
    return updated;
  });
}

Result<int64_t> Service::DeleteDataSource(const Context& ctx, const DeleteDataSourceCommand& command) {
  return dependencies.DB.FromSharedTransaction(ctx, [&](const Context& inside) -> Result<int64_t> {
    const int64_t deleted = TRY(store.DeleteDataSource(inside, command));
    // The entry is found by organisation and name alone, so the id or uid of the command is of no
    // use here.
    const Result<> removed = dependencies.SecretsStore.Del(inside, command.OrgID, command.Name, SecretType);
    if (!removed) {
      logger.Error(SecretsFailed, "UID", command.UID, "name", command.Name, "orgId", command.OrgID);
      return removed.Err();
    }
    return deleted;
  });
}

// With the flag on, the column gets no values, and the secrets store holds the only copy.
Result<encryption::SecureJsonData> Service::EncryptForColumn(const Context& ctx, const SecureSettings& values) const {
  if (dependencies.Features.IsEnabled(featuremgmt::FlagDisableSecretsCompatibility)) {
    return {};
  }
  return dependencies.Secrets.EncryptJsonData(ctx, values, secrets::RootScope);
}

// The whole map becomes one JSON entry, which replaces the former one. An empty map is stored as
// "{}".
Result<> Service::StoreSecrets(const Context& ctx, int64_t orgID, std::string_view name,
                               const SecureSettings& values) const {
  return dependencies.SecretsStore.Set(ctx, orgID, name, SecretType, TRY(json::Marshal(values)));
}

Result<> Service::StoreSecretsOfNewName(const Context& ctx, int64_t orgID, std::string_view name,
                                        const SecureSettings& values) const {
  return values.empty() ? dependencies.SecretsStore.Set(ctx, orgID, name, SecretType, SurelyNoSecrets)
                        : StoreSecrets(ctx, orgID, name, values);
}

// Expects the complete merged settings, because the entry is overwritten as a whole.
Result<> Service::MoveSecrets(const Context& ctx, const DataSource& stored, const std::string& name,
                              const SecureSettings& values) const {
  if (name != stored.Name) {
    // Renaming first leaves nothing behind under the old name. The entry is then overwritten with
    // the merged values.
    TRY(dependencies.SecretsStore.Rename(ctx, stored.OrgId, stored.Name, SecretType, name));
    return StoreSecretsOfNewName(ctx, stored.OrgId, name, values);
  }
  // An entry that says "null" is left alone, since replacing it with "{}" would lose its special
  // meaning. A missing entry doesn't compare equal, so it gets "{}". If there are values, the
  // store isn't read at all.
  if (values.empty() && TRY(uncachedSecrets.Get(ctx, stored.OrgId, name, SecretType)) == SurelyNoSecrets) {
    return {};
  }
  return StoreSecrets(ctx, stored.OrgId, name, values);
}

// Outside a transaction, values up to 5 seconds old are returned at once. Older ones are read
// again and count only if the record proves unchanged afterwards. If that can't be confirmed,
// known values may step in. If the record has changed, the caller gets the secrets that belong to
// the state it holds, or an error.
Result<Service::SecureSettings> Service::DecryptedValues(const Context& ctx, const DataSource& dataSource) {
  if (db::CarriedTransaction(ctx) != nullptr) {
    return ReadSecrets(ctx, dataSource);  // Nothing that may still be rolled back is remembered.
  }
  using KnownPtr = std::shared_ptr<const KnownSecrets>;
  // Id 7, updated at second 1000, gives "ds-secrets-7-1000". Each change of a record sets a later
  // second, so the new state never meets the secrets of the old one.
  const std::string state = text::Format("ds-secrets-%d-%d", dataSource.Id, dataSource.Updated.Unix());
  const KnownPtr known = dependencies.Cache.Get<KnownPtr>(state).value_or(nullptr);
  if (known && dependencies.Clock.Since(known->ReadAt) < SecretsLifetime) {
    return known->Values;
  }
  const auto keepKnown = [&] {
    // Extends the stay in the cache but leaves ReadAt as it was, so the values still count as due
    // for confirmation.
    dependencies.Cache.Set(state, known, OldSecretsLifetime);
    return known->Values;
  };
  // A plug-in may get new secrets, or refuse them, without a change of the record.
  const bool suffices = known && !secretsLieInPlugin;
  // Taken before the read, so that the time spent reading counts as age: after a read of 3
  // seconds, the values are fresh for 2 more.
  const Instant now = dependencies.Clock.Monotonic();
  // The time of failure is shared by all data sources: one failure at second 100 spares the others
  // the wait until second 105.
  if (suffices && now < failedAt.load() + SecretsLifetime) {
    return keepKnown();  // Somebody has just waited for the database in vain.
  }
  // The short limit applies only if there are values to fall back on. Otherwise the caller's own
  // context decides how long to wait.
  const CancelScope limited = suffices ? ctx.WithTimeout(ConfirmationTime) : ctx.WithCancel();
  Result<SecureSettings> values = ReadSecrets(limited, dataSource);
  // Asked afterwards: whoever has changed the secrets by then has changed the record, too.
  const Result<bool> isUnchanged =
      values ? store.IsUnchanged(limited, dataSource, secretsLieInPlugin) : Result<bool>(values.Err());
  // If the caller's context has ended, the failure says nothing about the database. It is then
  // returned as an error and not noted in `failedAt`.
  if (!isUnchanged.Ok() && suffices && !ctx.IsDone()) {
    failedAt = dependencies.Clock.Monotonic();
    return keepKnown();
  }
  // An error that known values couldn't cover leaves here.
  if (TRY(isUnchanged)) {
    dependencies.Cache.Set(state, std::make_shared<const KnownSecrets>(now, *values), OldSecretsLifetime);
    return values;
  }
  // The record is outdated. New secrets must not go to its address.
  if (known) {
    // Returned even when older than 5 seconds, since they belong to the very state that the caller
    // holds.
    return known->Values;
  }
  // The column travels with the caller's record, so its values match that record's address.
  if (!dependencies.Features.IsEnabled(featuremgmt::FlagDisableSecretsCompatibility)) {
    return dependencies.Secrets.DecryptJsonData(ctx, dataSource.SecureJsonData);
  }
  // With the flag on, the column isn't kept up, so the caller has to fetch the record again.
  return DataSourceChangedError;
}

// An entry in the secrets store takes precedence over the column. The column serves only if the
// entry is missing or can't be parsed. A store that fails to answer is an error and doesn't lead
// to the column.
Result<Service::SecureSettings> Service::ReadSecrets(const Context& ctx, const DataSource& dataSource) const {
  const std::optional<std::string> entry = TRY(uncachedSecrets.Get(ctx, dataSource.OrgId, dataSource.Name, SecretType));
  if (entry) {
    Result<SecureSettings> values = json::Unmarshal<SecureSettings>(*entry);
    if (values) {
      return values;
    }
    logger.Debug("failed to unmarshal secret value, using legacy secrets", "err", values.Err());
  }
  return dependencies.Secrets.DecryptJsonData(ctx, dataSource.SecureJsonData);
}

// A setting that doesn't exist gives nullopt, which differs from one stored as an empty text.
Result<std::optional<std::string>> Service::DecryptedValue(const Context& ctx, const DataSource& dataSource,
                                                           std::string_view key) {
  SecureSettings values = TRY(DecryptedValues(ctx, dataSource));
  const auto found = values.find(std::string(key));
  return found != values.end() ? std::optional(std::move(found->second)) : std::nullopt;
}

// A missing password becomes an empty text, while a failure to read the secrets stays an error.
// Use DecryptedValue where the difference between missing and empty matters.
Result<std::string> Service::DecryptedBasicAuthPassword(const Context& ctx, const DataSource& dataSource) {
  return TRY(DecryptedValue(ctx, dataSource, "basicAuthPassword")).value_or("");
}

Result<std::string> Service::DecryptedPassword(const Context& ctx, const DataSource& dataSource) {
  return TRY(DecryptedValue(ctx, dataSource, "password")).value_or("");
}

}  // namespace lumeris::datasources::service
