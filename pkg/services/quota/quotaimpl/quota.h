/*
 * Declares the factory of the quota service, which keeps references to all three arguments, so
 * they must outlive what it returns.
 */
#pragma once

#include <memory>

#include "pkg/services/quota/quota.h"

namespace lumeris::models {
class ActiveTokenService;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::sqlstore {
class Store;
}

namespace lumeris::quota {

std::unique_ptr<Service> ProvideService(sqlstore::Store& store, const setting::Cfg& cfg,
                                        models::ActiveTokenService& sessions);

}  // namespace lumeris::quota
