#pragma once

#include <memory>

#include "pkg/infra/usagestats/testkit/recorder.h"
#include "pkg/services/encryption/encryption.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/kmsproviders/osskmsproviders/service.h"
#include "pkg/services/secrets/manager/manager.h"
#include "pkg/setting/provider.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::secrets::testkit {

/// The real secrets service with all that it stands on. A second one on the same database is another instance.
///
///     secrets::testkit::Secrets secrets{store, around.Cfg, around.Clock};
///     TokenStore tokens(store, *secrets.Service);
struct Secrets {
  Secrets(db::DB& db, const setting::Cfg& cfg, tasks::Clock& clock, lumeris::testkit::Toggles features = {});

  lumeris::testkit::Toggles Features;
  setting::OSSImpl Settings;
  usagestats::testkit::Recorder UsageStats;
  prom::Registry Metrics;
  const std::unique_ptr<secrets::Store> Store;
  const std::unique_ptr<encryption::Internal> Encryption;
  const osskmsproviders::Service KMSProviders;
  const std::unique_ptr<manager::SecretsService> Service;
};

}  // namespace lumeris::secrets::testkit
