#pragma once

#include <memory>

#include "pkg/services/tag/tag.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::tag {

/// The service on the table tag.
std::unique_ptr<Service> ProvideService(db::DB& db);

}  // namespace lumeris::tag
