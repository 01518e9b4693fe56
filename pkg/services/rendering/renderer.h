#pragma once

#include <cstdint>
#include <string>

#include "base/context/context.h"
#include "base/http/header.h"
#include "base/time/duration.h"

namespace lumeris::rendering {

inline constexpr errors::Named ErrTimeout{"timeout error - you can set timeout in seconds with &timeout url parameter"};

/// Which page is to be rendered for whom, and how.
struct Opts {
  Duration Timeout{};
  Duration RequestTimeoutMultiplier{};  ///< 0: the usual one.
  int64_t OrgID = 0;
  int64_t UserID = 0;
  std::string OrgRole;
  bool ErrorConcurrentLimitReached = false;  ///< Fail where a placeholder would be the result.
  bool ErrorRenderUnavailable = false;       ///< The same.
  int64_t Width = 0;
  int64_t Height = 0;
  std::string Path;  ///< With the query, relative to the console's address.
  std::string Encoding;
  std::string Timezone;
  int64_t ConcurrentLimit = 0;
  double DeviceScaleFactor = 0;  ///< What is no possible factor counts as 1.
  http::Header Headers;          ///< For the browser's requests.
  std::string Theme;
};

struct RenderResult {
  std::string FilePath;
};

/// Makes images of pages. Safe to use from any thread.
class Renderer {
 public:
  virtual ~Renderer() = default;

  /// As a PNG file. `ErrTimeout` when the page takes longer than it may.
  virtual Result<RenderResult> Render(const Context& ctx, const Opts& options) = 0;
};

}  // namespace lumeris::rendering
