#pragma once

#include <optional>
#include <string_view>

#include "base/context/context.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::datasources {
struct DataSource;
}

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::plugincontext {

/// Puts together what a back end is told about who calls, and with which settings. These may be 5 seconds old. Safe to
/// use from any thread.
class Provider {
 public:
  virtual ~Provider() = default;

  /// Nothing for a plug-in that isn't there.
  virtual Result<std::optional<backend::PluginContext>> Get(const Context& ctx, std::string_view pluginID,
                                                            const user::SignedInUser& user) = 0;
  virtual Result<std::optional<backend::PluginContext>> GetWithDataSource(
      const Context& ctx, std::string_view pluginID, const user::SignedInUser& user,
      const datasources::DataSource& dataSource) = 0;
};

}  // namespace lumeris::plugincontext
