#pragma once

#include <memory>

#include "pkg/infra/remotecache/remotecache.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::secrets {
class Service;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::remotecache {

/// The cache that [remote_cache] describes. Fails for an unknown type or a malformed connection string, not for a
/// server that is down.
Result<std::unique_ptr<RemoteCache>> ProvideService(const setting::Cfg& cfg, db::DB& db, secrets::Service& secrets,
                                                    tasks::Clock& clock);

}  // namespace lumeris::remotecache
