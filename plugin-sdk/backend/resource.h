#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::backend {

/// An HTTP request to a resource of the plug-in's own.
struct CallResourceRequest {
  backend::PluginContext PluginContext;
  std::string Path;  ///< Below the root of the plug-in's resources.
  std::string Method;
  std::string URL;  ///< The path with its query string.
  std::map<std::string, std::vector<std::string>> Headers;
  std::string Body;
};

/// A piece of the answer. The first brings the status and the headers; each may bring bytes of the body.
struct CallResourceResponse {
  int64_t Status = 0;
  std::map<std::string, std::vector<std::string>> Headers;
  std::string Body;
};

/// For one task at a time, and only until the handler returns.
class CallResourceResponseSender {
 public:
  virtual ~CallResourceResponseSender() = default;

  virtual Result<> Send(const CallResourceResponse& response) = 0;
};

class CallResourceHandler {
 public:
  virtual ~CallResourceHandler() = default;

  /// Hands the sender one piece or more, in their order.
  virtual Result<> CallResource(const Context& ctx, const CallResourceRequest& request,
                                CallResourceResponseSender& sender) = 0;
};

}  // namespace lumeris::backend
