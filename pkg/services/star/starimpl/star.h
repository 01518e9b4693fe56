#pragma once

#include <memory>

#include "pkg/services/star/star.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::star {

/// The service on the table star: through the ORM, or with the toggle "newDBLibrary" through the plain session.
std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg);

}  // namespace lumeris::star
