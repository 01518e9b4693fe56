#pragma once

#include "pkg/api/response/response.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace live { class Service; }
namespace managedstream { class Runner; }
namespace pipeline { class Pipeline; }
namespace routing { class RouteRegister; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Takes what outside programs push, to streams of live messaging or through the channel rules: one payload with each
/// request, or with each message of a WebSocket. docs/live.md describes both. Callers get a status only; why something
/// failed is in the log.
class LivePushAPI {
 public:
  struct Services {
    live::Service& Live;
    managedstream::Runner& ManagedStreams;
    pipeline::Pipeline* Pipeline = nullptr;  ///< Null while the feature is switched off.
    tasks::Clock& Clock;
  };

  explicit LivePushAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response Handle(models::ReqContext& c) const;
  response::Response HandlePipelinePush(models::ReqContext& c) const;
  void ConnectStreamPush(models::ReqContext& c) const;
  void ConnectPipelinePush(models::ReqContext& c) const;

  const Services services;
  const log::Logger logger = log::New("live.push_http");
};

}  // namespace lumeris::api
