#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/context/context.h"

namespace lumeris::rendering {

/// For whom the renderer's browser loads a page.
struct RenderUser {
  int64_t OrgID = 0;
  int64_t UserID = 0;  ///< 0 when the server renders for itself.
  std::string OrgRole;
};

/// Makes images of panels and dashboards. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Nothing for a key that is unknown, has expired or can't be read.
  virtual std::optional<RenderUser> GetRenderUser(const Context& ctx, std::string_view key) = 0;
};

}  // namespace lumeris::rendering
