#pragma once

#include <memory>

#include "pkg/services/comments/comments.h"

// clang-format off
namespace lumeris {
namespace db { class DB; }
namespace live { class Publisher; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::comments {

struct Dependencies {
  db::DB& DB;
  const setting::Cfg& Cfg;
  const tasks::Clock& Clock;
  PermissionChecker& Permissions;
  user::Service& Users;
  live::Publisher* Live = nullptr;  ///< Without one, nobody is told of new comments.
};

std::unique_ptr<Service> ProvideService(const Dependencies& services);

}  // namespace lumeris::comments
