#pragma once

#include <memory>

#include "pkg/services/secrets/kvstore/kvstore.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::secrets {
class Service;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::secrets::kvstore {

class RemotePlugin;

/// The server's store, behind a cache of five seconds: in the plug-in if that may be used and starts, else in the
/// database. Fails when the plug-in does not start although it is the only home of some secrets.
Result<std::unique_ptr<SecretsKVStore>> ProvideService(db::DB& db, Service& secrets, RemotePlugin& plugin,
                                                       const featuremgmt::FeatureToggles& features,
                                                       tasks::Clock& clock);

}  // namespace lumeris::secrets::kvstore
