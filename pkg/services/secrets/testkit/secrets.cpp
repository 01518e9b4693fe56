/*
 * Assembles the real secrets service for tests. Members are initialized in the order in which the
 * header declares them, and later ones use earlier ones: Service needs all the others. Moving a
 * declaration there can hand out an object that is not constructed yet.
 */
#include "pkg/services/secrets/testkit/secrets.h"

#include "pkg/services/encryption/provider/provider.h"
#include "pkg/services/encryption/service/service.h"
#include "pkg/services/secrets/database/database.h"

namespace lumeris::secrets::testkit {

Secrets::Secrets(db::DB& db, const setting::Cfg& cfg, tasks::Clock& clock, lumeris::testkit::Toggles features)
    : Features(std::move(features)),
      Settings(cfg),
      Store(database::ProvideSecretsStore(db, clock)),
      Encryption(
          MUST(encryption::service::ProvideEncryptionService(encryption::provider::Provider(), UsageStats, Settings))),
      KMSProviders(*Encryption, Settings),
      Service(MUST(manager::ProvideSecretsService(
          {*Store, KMSProviders, *Encryption, Settings, Features, UsageStats, Metrics, clock}))) {}

}  // namespace lumeris::secrets::testkit
