#pragma once

#include "pkg/web/context.h"

namespace lumeris::prom {
class Registry;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::api {

/// A link of the global chain that answers GET /metrics, where that is switched on, and lets everything else pass.
class MetricsEndpoint {
 public:
  MetricsEndpoint(const setting::Cfg& cfg, const prom::Registry& registry) : cfg(cfg), registry(registry) {}

  void operator()(web::Context& context) const;

 private:
  bool IsAllowed(const http::Request& request) const;

  const setting::Cfg& cfg;
  const prom::Registry& registry;
};

}  // namespace lumeris::api
