#pragma once

#include "pkg/server/wiring/slot.h"

// clang-format off
namespace lumeris {
namespace registry { class BackgroundService; }
namespace rendering { class Service; }
namespace thumbs { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::wiring {

/// What makes images of pages.
struct Rendering {
  SERVICE(rendering::Service, Service);
  SERVICE(registry::BackgroundService, Background);
  SERVICE(thumbs::Service, Previews);  ///< Of dashboards; made much later than the others.
};

}  // namespace lumeris::wiring
