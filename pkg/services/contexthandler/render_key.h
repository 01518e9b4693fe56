#pragma once

#include "pkg/services/contexthandler/identity_method.h"

// clang-format off
namespace lumeris {
namespace rendering { class Service; }
namespace tasks { class Clock; }
namespace tracing { class Tracer; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::contexthandler {

/// The image renderer's browser, which comes with the cookie "renderKey". An unknown key is refused.
class RenderKeyMethod final : public IdentityMethod {
 public:
  struct Services {
    const tasks::Clock& Clock;
    tracing::Tracer& Tracer;
    rendering::Service& RenderService;
    user::Service& Users;
  };

  explicit RenderKeyMethod(const Services& services) : services(services) {}

  bool Identify(models::ReqContext& c, int64_t orgID) override;

 private:
  const Services services;
};

}  // namespace lumeris::contexthandler
