#pragma once

#include "pkg/server/wiring/slot.h"

// clang-format off
namespace lumeris {
namespace registry { class BackgroundService; }
namespace searchV2 { class SearchService; }
}  // namespace lumeris
// clang-format on

namespace lumeris::wiring {

/// The roles of the service that searches in dashboards and panels.
struct Search {
  SERVICE(searchV2::SearchService, Service);
  SERVICE(registry::BackgroundService, Background);
};

}  // namespace lumeris::wiring
