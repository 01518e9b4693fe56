#pragma once

#include <memory>

#include "pkg/services/pluginsettings/pluginsettings.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace secrets { class Service; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::pluginsettings::service {

/// The service on the table plugin_setting.
std::unique_ptr<Service> ProvideService(db::DB& db, secrets::Service& secrets, const tasks::Clock& clock);

}  // namespace lumeris::pluginsettings::service
