#pragma once

#include <memory>

#include "base/http/client.h"
#include "pkg/models/jwt.h"

// clang-format off
namespace lumeris {
namespace remotecache { class RemoteCache; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::jwt {

/// With [auth.jwt] enabled, fails when the expectations or the keys are unusable; otherwise the service refuses every
/// token. Files are read now. A URL is fetched when a token comes, through `transport` or else the default one.
/// The settings need not outlive the service.
Result<std::unique_ptr<models::JWTService>> ProvideService(const setting::Cfg& cfg, remotecache::RemoteCache& cache,
                                                           const tasks::Clock& clock, http::Sender transport = nullptr);

}  // namespace lumeris::jwt
