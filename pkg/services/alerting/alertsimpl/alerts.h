#pragma once

#include <memory>

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::alerting {

class AlertStore;

/// The store on the table "alert".
std::unique_ptr<AlertStore> ProvideAlertStore(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock);

}  // namespace lumeris::alerting
