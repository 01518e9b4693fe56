#pragma once

#include <cstdint>

namespace lumeris::backend {

class CallResourceHandler;
class CheckHealthHandler;
class QueryDataHandler;
class StreamHandler;

/// The largest messages, in bytes, of a plug-in that serves the protocol in a process of its own.
struct GRPCSettings {
  int64_t MaxReceiveMsgSize = 0;
  int64_t MaxSendMsgSize = 0;
};

/// The handlers that make up one back end. Each may be null, and none is owned.
struct ServeOpts {
  backend::CheckHealthHandler* CheckHealthHandler = nullptr;
  backend::CallResourceHandler* CallResourceHandler = nullptr;
  backend::QueryDataHandler* QueryDataHandler = nullptr;
  backend::StreamHandler* StreamHandler = nullptr;
  backend::GRPCSettings GRPCSettings;
};

}  // namespace lumeris::backend
