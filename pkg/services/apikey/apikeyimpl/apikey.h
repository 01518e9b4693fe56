#pragma once

#include <memory>

#include "pkg/services/apikey/apikey.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::apikey {

/// On the ORM, or with the toggle "newDBLibrary" on the plain session.
std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock);

}  // namespace lumeris::apikey
