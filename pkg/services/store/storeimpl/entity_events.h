#pragma once

#include <memory>

#include "pkg/services/store/entity_events.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::store {

/// One that does nothing while the toggle "panelTitleSearch" is off.
std::unique_ptr<EntityEventsService> ProvideEntityEventsService(db::DB& db, const featuremgmt::FeatureToggles& features,
                                                                tasks::Clock& clock);

}  // namespace lumeris::store
