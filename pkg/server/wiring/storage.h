#pragma once

#include "pkg/server/wiring/slot.h"

namespace lumeris::store {
class StandardStorageService;
}

namespace lumeris::wiring {

/// The stored files.
struct Storage {
  SERVICE(store::StandardStorageService, Service);
};

}  // namespace lumeris::wiring
