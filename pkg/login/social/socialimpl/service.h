#pragma once

#include <memory>

#include "pkg/login/social/social.h"

// clang-format off
namespace lumeris {
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::social {

/// Reads the providers' sections. A value that makes no sense counts as empty or false.
std::unique_ptr<Service> ProvideService(const setting::Cfg& cfg, const tasks::Clock& clock);

}  // namespace lumeris::social
