#pragma once

#include "pkg/api/response/response.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace pipeline { class Storage; class Trial; }
namespace routing { class RouteRegister; }
namespace secrets { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// How the administrators of an organisation manage its channel rules and write configurations. No answer shows a
/// secret.
class LivePipelineAPI {
 public:
  struct Services {
    pipeline::Storage* Storage;  ///< Null when rules aren't stored; then the routes that need it don't exist.
    pipeline::Trial& Trial;
    secrets::Service& Secrets;
  };

  explicit LivePipelineAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response HandlePipelineConvertTestHTTP(models::ReqContext& c) const;
  response::Response HandlePipelineEntitiesListHTTP(models::ReqContext& c) const;

  response::Response HandleChannelRulesListHTTP(models::ReqContext& c) const;
  response::Response HandleChannelRulesPostHTTP(models::ReqContext& c) const;
  response::Response HandleChannelRulesPutHTTP(models::ReqContext& c) const;
  response::Response HandleChannelRulesDeleteHTTP(models::ReqContext& c) const;

  response::Response HandleWriteConfigsListHTTP(models::ReqContext& c) const;
  response::Response HandleWriteConfigsPostHTTP(models::ReqContext& c) const;
  response::Response HandleWriteConfigsPutHTTP(models::ReqContext& c) const;
  response::Response HandleWriteConfigsDeleteHTTP(models::ReqContext& c) const;

  const Services services;
  const log::Logger logger = log::New("live");
};

}  // namespace lumeris::api
