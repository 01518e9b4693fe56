#pragma once

#include "pkg/services/contexthandler/identity_method.h"

// clang-format off
namespace lumeris {
namespace setting { struct Cfg; }
namespace sqlstore { class Store; }
namespace tracing { class Tracer; }
}  // namespace lumeris
// clang-format on

namespace lumeris::contexthandler {

/// A caller whom no other method knows, where anonymous access is on: with the configured role and organisation.
class AnonymousMethod final : public IdentityMethod {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    tracing::Tracer& Tracer;
    sqlstore::Store& SQLStore;
  };

  explicit AnonymousMethod(const Services& services) : services(services) {}

  bool Identify(models::ReqContext& c, int64_t orgID) override;

 private:
  const Services services;
};

}  // namespace lumeris::contexthandler
