/*
 * Answers requests to renew data keys, to re-encrypt or roll back secrets, and to move secrets
 * into the plugin, out of it or delete them there. Work on keys and on encryption runs on the
 * context of the server's lifetime, while the handlers for the plugin use that of the request and
 * first check the state of the plugin. An operation that skipped some secrets is told apart from
 * one that failed: the first gives 206, the second an error.
 */
#include "pkg/api/admin/encryption.h"

#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/registry/lifetime.h"
#include "pkg/services/secrets/kvstore/migrations/migrations.h"
#include "pkg/services/secrets/kvstore/plugin.h"
#include "pkg/services/secrets/secrets.h"

namespace lumeris::api {
namespace {

using response::Respond;
using response::Response;

constexpr std::string_view PluginNotAvailable = "Secrets plugin is not available";

/// The answer to an operation that went on past the secrets that failed.
Response Finished(bool everySecret, std::string_view message) {
  // Reached only when the operation itself returned no error; false means that some secrets were
  // passed over.
  if (!everySecret) {
    return response::Error(http::StatusPartialContent,
                           "Something unexpected happened, refer to the server logs for more details");
  }
  return Respond(http::StatusOK, message);
}

}  // namespace

void AdminEncryptionAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireServerAdmin;
  using routing::Wrap;
  routes.Group("/api/admin/encryption", [&](routing::RouteRegister& encryption) {
    // Puts the administrator guard before every handler of the group. A route added to encryption
    // without this helper would have to name the guard itself. Unlike the routes for settings and
    // statistics, these look at no permission.
    const auto post = [&](std::string_view path, auto handler) {
      encryption.Post(path, RequireServerAdmin, Wrap(this, handler));
    };
    post("/rotate-data-keys", &AdminEncryptionAPI::AdminRotateDataEncryptionKeys);
    post("/reencrypt-data-keys", &AdminEncryptionAPI::AdminReEncryptEncryptionKeys);
    post("/reencrypt-secrets", &AdminEncryptionAPI::AdminReEncryptSecrets);
    post("/rollback-secrets", &AdminEncryptionAPI::AdminRollbackSecrets);
    post("/migrate-secrets/to-plugin", &AdminEncryptionAPI::AdminMigrateSecretsToPlugin);
    post("/migrate-secrets/from-plugin", &AdminEncryptionAPI::AdminMigrateSecretsFromPlugin);
    post("/delete-secretsmanagerplugin-secrets", &AdminEncryptionAPI::AdminDeleteAllSecretsManagerPluginSecrets);
  });
}

Response AdminEncryptionAPI::AdminRotateDataEncryptionKeys(models::ReqContext& /*c*/) const {
  // The request is left unused: with c.Ctx() the rotation would end along with the request,
  // perhaps halfway.
  TRY_OR(services.Secrets.RotateDataKeys(services.Lifetime.GetContext()),
         response::For(error, "Failed to rotate data keys"));
  // A 204 answer carries no body, hence the empty message.
  return Respond(http::StatusNoContent, "");
}

Response AdminEncryptionAPI::AdminReEncryptEncryptionKeys(models::ReqContext& /*c*/) const {
  // This call reports only success or an error, with no partial outcome, so the answer does not go
  // through Finished.
  TRY_OR(services.Secrets.ReEncryptDataKeys(services.Lifetime.GetContext()),
         response::For(error, "Failed to re-encrypt data keys"));
  return Respond(http::StatusOK, "Data encryption keys re-encrypted successfully");
}

Response AdminEncryptionAPI::AdminReEncryptSecrets(models::ReqContext& /*c*/) const {
  // Two outcomes are kept apart: an error leaves through TRY_OR, while a plain false goes on to
  // Finished. So true gives 200 and false gives 206.
  const bool everySecret = TRY_OR(services.Migrator.ReEncryptSecrets(services.Lifetime.GetContext()),
                                  response::For(error, "Failed to re-encrypt secrets"));
  return Finished(everySecret, "Secrets re-encrypted successfully");
}

Response AdminEncryptionAPI::AdminRollbackSecrets(models::ReqContext& /*c*/) const {
  // As with re-encryption, false means that some secrets were not rolled back, and gives 206.
  const bool everySecret = TRY_OR(services.Migrator.RollBackSecrets(services.Lifetime.GetContext()),
                                  response::For(error, "Failed to rollback secrets"));
  return Finished(everySecret, "Secrets rolled back successfully");
}

Response AdminEncryptionAPI::AdminMigrateSecretsToPlugin(models::ReqContext& c) const {
  // Moving secrets into the plugin asks whether it is available for use; the way back below asks
  // only whether it is installed.
  if (!services.SecretsPlugin.EvaluateRemoteSecretsPlugin(c.Ctx())) {
    c.Logger.Warn("Received secrets plugin migration request while plugin is not available");
    return Respond(http::StatusBadRequest, PluginNotAvailable);
  }
  // The flag is the direction: true moves secrets to the plugin, false moves them from it.
  if (const Result<> migrated = services.Migrations.TriggerPluginMigration(c.Ctx(), true); !migrated) {
    // The cause goes to the log only; the client gets a general message.
    c.Logger.Error("Failed to trigger secret migration to plugin", "error", migrated.Err());
    return Respond(http::StatusInternalServerError, "Secret migration to plugin failed");
  }
  return Respond(http::StatusOK, "Secret migration to plugin triggered successfully");
}

// The common first step of the handlers that take secrets out of the plugin or delete them there.
// An empty result lets the handler go on; otherwise TRY returns the 400 from the handler as it
// stands. The word in request appears only in the log.
response::OrAnswer<> AdminEncryptionAPI::RequireInstalledPlugin(const models::ReqContext& c,
                                                                std::string_view request) const {
  if (!services.SecretsPlugins.SecretsManager(c.Ctx())) {
    c.Logger.Warn(text::Format("Received secrets plugin %s request while plugin is not installed", request));
    return Respond(http::StatusBadRequest, "Secrets plugin is not installed");
  }
  return {};
}

Response AdminEncryptionAPI::AdminMigrateSecretsFromPlugin(models::ReqContext& c) const {
  TRY(RequireInstalledPlugin(c, "migration"));
  if (const Result<> migrated = services.Migrations.TriggerPluginMigration(c.Ctx(), false); !migrated) {
    c.Logger.Error("Failed to trigger secret migration from plugin", "error", migrated.Err());
    return Respond(http::StatusInternalServerError, "Secret migration from plugin failed");
  }
  return Respond(http::StatusOK, "Secret migration from plugin triggered successfully");
}

Response AdminEncryptionAPI::AdminDeleteAllSecretsManagerPluginSecrets(models::ReqContext& c) const {
  TRY(RequireInstalledPlugin(c, "deletion"));
  // An installed plugin need not be the store in use. The calls below work on SecretsStore
  // whatever lies behind it, so without this check they would delete the secrets of another store.
  if (!secrets::kvstore::LiesInPlugin(services.SecretsStore)) {
    return Respond(http::StatusBadRequest, PluginNotAvailable);
  }
  // The list is read in full before the first deletion, so a failure here leaves every secret in
  // place.
  const Result<std::vector<secrets::kvstore::Item>> items = services.SecretsStore.GetAll(c.Ctx());
  if (!items) {
    c.Logger.Error("Failed to retrieve the secrets of the plugin", "error", items.Err());
    return Respond(http::StatusInternalServerError, "an error occurred while retrieving secrets");
  }
  for (const secrets::kvstore::Item& item : *items) {
    // The first failure ends the loop, and what was deleted before it stays deleted: if the third
    // of five items fails, two are gone and two were not tried. The answer names the item that
    // failed. A new request lists the store afresh and so works on what is left.
    TRY_OR(services.SecretsStore.Del(c.Ctx(), item.OrgId, item.Namespace, item.Type),
           Respond(http::StatusInternalServerError,
                   text::Format("error deleting key with org=%d namespace=%s type=%s. error=%v", item.OrgId,
                                item.Namespace, item.Type, error)));
  }
  // Reached only when every deletion succeeded, so the size of the list is the number deleted. An
  // empty store gives 200 with a count of 0.
  return Respond(http::StatusOK, text::Format("All %d Secrets Manager plugin secrets deleted", items->size()));
}

}  // namespace lumeris::api
