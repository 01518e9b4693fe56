#pragma once

#include <string_view>

#include "base/http/handler.h"

/// The frame of the launcher's REST API: what surrounds its operations.
namespace lumeris::restapi {

/// The header that carries the caller's access token. Only the inventory can tell whether it is valid.
inline constexpr std::string_view TokenHeader = "X-Access-Token";

/// Answers {"code":…,"message":…} in the way of failures that are found before an operation's own work begins. The
/// status is the code, or 422 for the codes from 600 on.
void ServeError(http::ResponseWriter& writer, int code, std::string_view message);

/// A handler that answers 501 for an operation without one.
http::Handler NotImplemented(std::string_view operation);

/// The handlers of the fifteen operations, which `ConfigureAPI` installs. A handler gets the GET requests for its path,
/// with a token except for "/status", and does everything else itself: it checks the media types, binds the parameters
/// and answers. It is called from many tasks at once.
struct UjrwLauncherAPI {
  http::Handler GetDatastoreHandler = NotImplemented("GetDatastore");
  http::Handler GetDetailViewHandler = NotImplemented("GetDetailView");
  http::Handler GetElementmanagersHandler = NotImplemented("GetElementmanagers");
  http::Handler GetHostHandler = NotImplemented("GetHost");
  http::Handler GetHypervisorHandler = NotImplemented("GetHypervisor");
  http::Handler GetRaidCacheHandler = NotImplemented("GetRaidCache");
  http::Handler GetRaidParitygroupHandler = NotImplemented("GetRaidParitygroup");
  http::Handler GetRaidPoolHandler = NotImplemented("GetRaidPool");
  http::Handler GetRaidPortHandler = NotImplemented("GetRaidPort");
  http::Handler GetRaidProcessorHandler = NotImplemented("GetRaidProcessor");
  http::Handler GetRaidStorageHandler = NotImplemented("GetRaidStorage");
  http::Handler GetSearchPanelCallbackHandler = NotImplemented("GetSearchPanelCallback");
  http::Handler GetStatusHandler = NotImplemented("GetStatus");
  http::Handler GetSwitchHandler = NotImplemented("GetSwitch");
  http::Handler GetVMHandler = NotImplemented("GetVM");
};

/// The whole API as one handler: "/swagger.json", the page "/v1/docs", and the operations below "/v1".
http::Handler Serve(UjrwLauncherAPI api);

}  // namespace lumeris::restapi
