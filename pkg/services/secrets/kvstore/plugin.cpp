/*
 * Forwards store operations to the plug-in and reconciles them with a fallback store that may hold
 * newer values. Each operation takes a client, gets its context from ForCall and passes the
 * response through Accepted, which turns a message for users into an error. Get looks in the
 * fallback store before it asks the plug-in, while Set writes to the plug-in first and then to an
 * entry that still waits in the fallback store. Del, Keys, Rename and GetAll speak to the plug-in
 * alone.
 */
#include "pkg/services/secrets/kvstore/plugin.h"

#include "base/tasks/clock.h"
#include "pkg/plugins/backendplugin/secretsmanagerplugin/secretsmanager.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/secrets/kvstore/cache.h"
#include "pkg/services/sqlstore/db_session.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::secrets::kvstore {
namespace {

secretsmanagerplugin::Key Descriptor(int64_t orgId, std::string_view space, std::string_view type) {
  return {orgId, std::string(space), std::string(type)};
}

/// The response of a call that failed neither on its way nor in the plug-in.
template <class Response>
Result<Response> Accepted(Result<Response> response) {
  // Failure comes on two levels: the Result fails when the call itself did, and a response that
  // arrived can still carry an error text. A failed Result passes through unchanged.
  if (response && !response->UserFriendlyError.empty()) {
    return errors::Of(datasources::ErrDatasourceSecretsPluginUserFriendly{response->UserFriendlyError});
  }
  return response;
}

/// On SQLite others wait five seconds for the writer that holds the lock.
constexpr Duration TimeInTransaction = 4s;
// Kept on the session, so that separate store calls in one transaction find the same end. It is
// empty until the first of them.
constexpr sqlstore::SessionKey<std::optional<Instant>> EndOfCalls;

/// The context of a call to the plug-in. All calls in one transaction share its time, from the first of them on.
CancelScope ForCall(const Context& ctx) {
  sqlstore::DBSession* transaction = sqlstore::CarriedTransaction(ctx);
  // Outside a transaction, or on another database, no deadline is added here.
  if (transaction == nullptr || transaction->GetDialect().DriverName() != migrator::SQLite) {
    return ctx.WithCancel();
  }
  std::optional<Instant>& end = transaction->Value(EndOfCalls);
  // Only the first call sets the end. If it starts at second 0, the end is second 4, and a call
  // made at second 3 has one second left rather than four. The total thus stays below the five
  // seconds that other writers wait.
  end = end.value_or(tasks::DeadlineAfter(TimeInTransaction));
  return ctx.WithDeadline(*end);
}

}  // namespace

Result<std::optional<std::string>> SecretsKVStorePlugin::Get(const Context& ctx, int64_t orgId, std::string_view space,
                                                             std::string_view type) {
  std::optional<std::string> waiting = TRY(GetWaiting(ctx, orgId, space, type));
  return waiting ? std::move(waiting) : GetFromPlugin(ctx, orgId, space, type);
}

Result<std::optional<std::string>> SecretsKVStorePlugin::GetWaiting(const Context& ctx, int64_t orgId,
                                                                    std::string_view space, std::string_view type) {
  // Looking for the key first keeps two failures apart: an error here is returned, while an error
  // from the Get below counts as no entry and sends the caller on to the plug-in.
  if (TRY(fallbackStore->Keys(ctx, orgId, space, type)).empty()) {
    return std::nullopt;
  }
  std::optional<std::string> value = fallbackStore->Get(ctx, orgId, space, type).Or(std::nullopt);
  return value == NoSecrets ? std::nullopt : std::move(value);
}

Result<std::optional<std::string>> SecretsKVStorePlugin::GetFromPlugin(const Context& ctx, int64_t orgId,
                                                                       std::string_view space, std::string_view type) {
  auto answer = TRY(plugin.Client(ctx))->GetSecret(ForCall(ctx), {Descriptor(orgId, space, type)});
  // Only a secret that was really found touches the flag; a failed call or a missing secret leaves
  // it alone. This must come before the answer is moved from below.
  if (answer && answer->Exists) {
    plugin.UpdateFatalFlag(ctx, backwardsCompatibilityDisabled);
  }
  auto response = TRY(Accepted(std::move(answer)));
  return response.Exists ? std::optional(std::move(response.DecryptedValue)) : std::nullopt;
}

Result<> SecretsKVStorePlugin::Set(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
                                   std::string_view value) {
  // The plug-in goes first: if it refuses the value, TRY returns and the entry in the database
  // stays as it was.
  TRY(SetInPlugin(ctx, orgId, space, type, value));
  // Only an existing entry is overwritten. A secret that lives just in the plug-in gets no new
  // row, which would otherwise wait there to be moved.
  const bool isInDatabase = !TRY(fallbackStore->Keys(ctx, orgId, space, type)).empty();
  return isInDatabase ? fallbackStore->Set(ctx, orgId, space, type, value) : Result<>();
}

Result<> SecretsKVStorePlugin::SetInPlugin(const Context& ctx, int64_t orgId, std::string_view space,
                                           std::string_view type, std::string_view value) {
  const PluginClient client = TRY(plugin.Client(ctx));
  Result<> done =
      Accepted(client->SetSecret(ForCall(ctx), {Descriptor(orgId, space, type), std::string(value)})).Status();
  // Called whatever the outcome, since a call that failed on its way back, such as by a timeout,
  // may still have stored the secret.
  plugin.UpdateFatalFlag(ctx, backwardsCompatibilityDisabled);
  return done;
}

Result<> SecretsKVStorePlugin::Del(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type) {
  return Accepted(TRY(plugin.Client(ctx))->DeleteSecret(ForCall(ctx), {Descriptor(orgId, space, type)})).Status();
}

Result<std::vector<Key>> SecretsKVStorePlugin::Keys(const Context& ctx, int64_t orgId, std::string_view space,
                                                    std::string_view type) {
  // The request says explicitly whether all organizations are meant: with orgId equal to
  // AllOrganizations the last field is true, with a particular organization it is false.
  auto response = TRY(Accepted(
      TRY(plugin.Client(ctx))->ListSecrets(ForCall(ctx), {Descriptor(orgId, space, type), orgId == AllOrganizations})));
  std::vector<Key> keys;
  for (secretsmanagerplugin::Key& key : response.Keys) {
    keys.push_back({key.OrgId, std::move(key.Namespace), std::move(key.Type)});
  }
  return keys;
}

Result<> SecretsKVStorePlugin::Rename(const Context& ctx, int64_t orgId, std::string_view space, std::string_view type,
                                      std::string_view newSpace) {
  return Accepted(TRY(plugin.Client(ctx))
                      ->RenameSecret(ForCall(ctx), {Descriptor(orgId, space, type), std::string(newSpace)}))
      .Status();
}

Result<std::vector<Item>> SecretsKVStorePlugin::GetAll(const Context& ctx) {
  auto response = TRY(Accepted(TRY(plugin.Client(ctx))->GetAllSecrets(ForCall(ctx))));
  std::vector<Item> items;
  for (secretsmanagerplugin::Item& item : response.Items) {
    // Id, Created and Updated are not filled in, so callers can't tell from these items when a
    // secret was last written.
    items.push_back({.OrgId = item.Key.OrgId,
                     .Namespace = std::move(item.Key.Namespace),
                     .Type = std::move(item.Key.Type),
                     .Value = std::move(item.Value)});
  }
  return items;
}

bool LiesInPlugin(SecretsKVStore& store) {
  // The cast must see the store beneath the cache, as the wrapper itself is not a
  // SecretsKVStorePlugin. If unwrapping fails, the given store is tested directly.
  const Result<SecretsKVStore*> unwrapped = GetUnwrappedStoreFromCache(store);
  return dynamic_cast<SecretsKVStorePlugin*>(unwrapped.Or(&store)) != nullptr;
}

}  // namespace lumeris::secrets::kvstore
