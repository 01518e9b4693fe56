#pragma once

#include <memory>

#include "pkg/services/preference/preference.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::preference {

/// The service on the table preferences: through the ORM, or with the toggle "newDBLibrary" through the plain session.
std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg,
                                        const featuremgmt::FeatureToggles& features, const tasks::Clock& clock);

}  // namespace lumeris::preference
