#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/http/round_tripper.h"
#include "plugin-sdk/backend/httpclient/secret_headers.h"

/// A debugging aid for data source back ends: records their outgoing HTTP traffic.
namespace lumeris::experimental::http_logger {

struct Options {
  /// Empty: ZQ_PLUGIN_HAR_LOG_PATH, or else a file in the temporary folder, named after the plug-in and the time.
  std::string Path;
  /// Asked for each request. Null: whether ZQ_PLUGIN_HAR_LOG_ENABLED is "true".
  std::function<bool()> EnabledFn;
  /// Sent, but left out of the archive.
  backend::httpclient::SecretHeaders SecretHeaders{};
};

/// A round tripper that passes each request on to `next` and, unless an equal one is there already, records the
/// exchange in an HTTP Archive file. Both bodies are then held in memory, the response reaches the caller without its
/// cookies, and a failure to record fails the request.
http::Sender NewHTTPLogger(std::string_view pluginID, http::Sender next, Options options = {});

}  // namespace lumeris::experimental::http_logger
