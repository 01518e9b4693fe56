/*
 * Declares the factory of the library panel service, which keeps a reference to `elements`.
 */
#pragma once

#include <memory>

#include "pkg/services/librarypanels/librarypanels.h"

namespace lumeris::libraryelements {
class Service;
}

namespace lumeris::librarypanels {

std::unique_ptr<Service> ProvideService(libraryelements::Service& elements);

}  // namespace lumeris::librarypanels
