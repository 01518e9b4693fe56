#pragma once

#include "pkg/infra/log/log.h"
#include "pkg/tsdb/prometheus/client/client.h"

namespace lumeris::prometheus::resource {

/// Passes on what query editors ask of a server, such as its metrics and labels.
class Resource {
 public:
  Resource(client::Client promClient, log::Logger logger)
      : promClient(std::move(promClient)), logger(std::move(logger)) {}

  /// The server's answer as it is. The request goes without cookies. One that doesn't only look things up gets 403.
  Result<backend::CallResourceResponse> Execute(const Context& ctx, backend::CallResourceRequest request) const;

  /// What the server says about its build, with status 200 whatever its own.
  Result<backend::CallResourceResponse> DetectVersion(const Context& ctx,
                                                      const backend::CallResourceRequest& request) const;

 private:
  const client::Client promClient;
  const log::Logger logger;
};

}  // namespace lumeris::prometheus::resource
