#pragma once

#include <memory>
#include <string>

#include "pkg/services/secrets/envelope.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace encryption { class Internal; }
namespace setting { class Provider; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::secrets::migrator {

struct Dependencies {
  const encryption::Internal& Encryption;
  EnvelopeService& Secrets;
  db::DB& DB;
  const setting::Provider& Settings;
  const featuremgmt::FeatureToggles& Features;
  const tasks::Clock& Clock;
  std::string DataPath;
};

/// Works in the caller's task, with a transaction for each row, while the server goes on serving: a row that somebody
/// has written since it was read is left to them.
std::unique_ptr<Migrator> ProvideSecretsMigrator(Dependencies dependencies);

}  // namespace lumeris::secrets::migrator
