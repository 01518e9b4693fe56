#pragma once

#include <memory>

#include "pkg/services/dashboards/folder_service.h"

namespace lumeris::guardian {
class Guardians;
}

namespace lumeris::search {
class Service;
}

namespace lumeris::dashboards {

class DashboardService;
class Store;

namespace service {

/// All of it outlives the service.
struct FolderDependencies {
  dashboards::Store& Store;
  DashboardService& Dashboards;
  search::Service& Search;
  guardian::Guardians& Guardians;
};

std::unique_ptr<FolderService> ProvideFolderService(const FolderDependencies& dependencies);

}  // namespace service
}  // namespace lumeris::dashboards
