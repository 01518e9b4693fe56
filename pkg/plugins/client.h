#pragma once

#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/diagnostics.h"
#include "plugin-sdk/backend/resource.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::plugins {

/// All that a back end can be asked for. A call fails with one of the errors of backendplugin/errors.h when the back
/// end doesn't run or doesn't offer the operation. Safe to use from any thread.
class Client : public backend::QueryDataHandler,
               public backend::CallResourceHandler,
               public backend::CheckHealthHandler,
               public backend::StreamHandler {
 public:
  virtual Result<backend::CollectMetricsResult> CollectMetrics(const Context& ctx,
                                                               const backend::CollectMetricsRequest& request) = 0;
};

}  // namespace lumeris::plugins
