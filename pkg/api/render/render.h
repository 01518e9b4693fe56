#pragma once

// clang-format off
namespace lumeris {
namespace models { class ReqContext; }
namespace rendering { class Renderer; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Any page of the console as an image: /render/ and the page's path and query.
class RenderAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    rendering::Renderer& Renderer;
  };

  explicit RenderAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  void RenderToPng(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
