#pragma once

#include <cstdint>
#include <string>

#include "base/context/context.h"

/// Takes pictures of the panels of dashboards.
namespace lumeris::screenshot {

inline constexpr errors::Named ErrScreenshotsUnavailable{"screenshots unavailable"};

/// Which picture to take. What is 0 or empty gets its default from the service.
struct ScreenshotOptions {
  int64_t OrgID = 0;  ///< That of the dashboard: two organisations may have dashboards of one uid.
  std::string DashboardUID;
  int64_t PanelID = 0;
  int Width = 0;  ///< In pixels; so is `Height`.
  int Height = 0;
  std::string Theme;  ///< "dark" or "light".
  Duration Timeout{};

  /// A copy with defaults in place of values that no picture could be taken with.
  ScreenshotOptions SetDefaults() const;
};

struct Screenshot {
  std::string Path;  ///< The file on this server.
};

/// Called by many tasks at once.
class ScreenshotService {
 public:
  virtual ~ScreenshotService() = default;

  /// Blocks until the picture is there. Fails with the dashboard service's own error when there is no such dashboard,
  /// and with `ErrScreenshotsUnavailable` where none can be taken.
  virtual Result<Screenshot> Take(const Context& ctx, const ScreenshotOptions& options) = 0;
};

}  // namespace lumeris::screenshot
