#pragma once

#include "pkg/services/screenshot/screenshot.h"

namespace lumeris::screenshot {

/// Stands where nothing can render panels.
class ScreenshotUnavailableService final : public ScreenshotService {
 public:
  Result<Screenshot> Take(const Context&, const ScreenshotOptions&) override { return ErrScreenshotsUnavailable; }
};

}  // namespace lumeris::screenshot
