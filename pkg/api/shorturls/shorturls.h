#pragma once

#include "pkg/api/response/response.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace api { class IndexPage; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace shorturls { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Short names for the console's addresses.
class ShortURLAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    shorturls::Service& ShortURLs;
    const api::IndexPage& IndexPage;  ///< Answers for a name that leads nowhere.
  };

  explicit ShortURLAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response CreateShortURL(models::ReqContext& c) const;
  response::Response RedirectFromShortURL(models::ReqContext& c) const;

  const Services services;
  const log::Logger logger = log::New("http.server");
};

}  // namespace lumeris::api
