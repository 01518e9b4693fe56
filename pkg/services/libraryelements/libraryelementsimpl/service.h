/*
 * Declares what the service is built from and the function that builds it.
 */
#pragma once

#include <memory>

#include "pkg/services/libraryelements/libraryelements.h"

// clang-format off
namespace lumeris {
namespace dashboards { class FolderService; }
namespace db { class DB; }
namespace guardian { class Guardians; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::libraryelements {

// Holds only references, so these objects have to outlive the service, which keeps its own copy of
// the struct.
struct Dependencies {
  const setting::Cfg& Cfg;
  const tasks::Clock& Clock;
  db::DB& DB;
  dashboards::FolderService& Folders;
  guardian::Guardians& Guardians;
};

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::libraryelements
