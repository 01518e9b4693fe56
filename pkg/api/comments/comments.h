#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace comments { class Service; }
namespace routing { class RouteRegister; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The comments on dashboards and annotations.
class CommentsAPI {
 public:
  struct Services {
    comments::Service& Comments;
  };

  explicit CommentsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response CommentsGet(models::ReqContext& c) const;
  response::Response CommentsCreate(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
