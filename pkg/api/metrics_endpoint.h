#pragma once

#include "pkg/web/context.h"

namespace lumeris::plugins {
class Client;
}
namespace lumeris::prom {
class Registry;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::api {

/// A global middleware that answers GET /metrics, where that is switched on, and lets everything else pass.
class MetricsEndpoint {
 public:
  MetricsEndpoint(const setting::Cfg& cfg, const prom::Registry& registry) : cfg(cfg), registry(registry) {}

  void operator()(web::Context& context) const;

 private:
  const setting::Cfg& cfg;
  const prom::Registry& registry;
};

/// A global middleware for GET /metrics/plugins/ID, which answers what the back end of that plug-in measures.
class PluginMetricsEndpoint {
 public:
  PluginMetricsEndpoint(const setting::Cfg& cfg, plugins::Client& client) : cfg(cfg), client(client) {}

  void operator()(web::Context& context) const;

 private:
  const setting::Cfg& cfg;
  plugins::Client& client;
};

}  // namespace lumeris::api
