#pragma once

#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/web/handler.h"

// clang-format off
namespace lumeris {
namespace featuremgmt { class FeatureToggles; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
namespace tracing { class Tracer; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::contexthandler {

class IdentityMethod;

/// The middleware of the global chain that gives each request its `ReqContext` and finds out who is calling. It refuses
/// nobody for being unknown: that is for the guards of the routes.
class ContextHandler {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    tracing::Tracer& Tracer;
    const featuremgmt::FeatureToggles& Features;
    user::Service& Users;
  };

  /// The methods are tried in this order, and outlive the handler.
  ContextHandler(const Services& services, std::vector<IdentityMethod*> methods);

  web::Middleware Middleware() const;

 private:
  void Serve(http::ResponseWriter& writer, http::Request& request, const http::Handler& next) const;
  models::ReqContext& AttachReqContext(const web::Context& context) const;
  void Identify(models::ReqContext& c) const;
  void UpdateLastSeen(const models::ReqContext& c) const;

  const Services services;
  const std::vector<IdentityMethod*> methods;
  const bool returnsLogin;
  const log::Logger logger = log::New("context");
};

}  // namespace lumeris::contexthandler
