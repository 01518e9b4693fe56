#pragma once

#include "pkg/services/contexthandler/authproxy/authproxy.h"
#include "pkg/services/contexthandler/identity_method.h"

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::contexthandler {

/// The header of an authenticating proxy. A request that carries it is signed in by it or gets an error page, whatever
/// session it has.
class AuthProxyMethod final : public IdentityMethod {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    tracing::Tracer& Tracer;
    const authproxy::AuthProxy& AuthProxy;
  };

  explicit AuthProxyMethod(const Services& services) : services(services) {}

  bool Identify(models::ReqContext& c, int64_t orgID) override;

 private:
  Result<user::SignedInUser> FindCaller(const models::ReqContext& c, int64_t orgID) const;
  Result<int64_t> LogUserIn(const models::ReqContext& c, authproxy::Cache cache) const;
  void RecordHeaders(models::ReqContext& c) const;
  std::string_view RawUsername(const models::ReqContext& c) const;
  bool HandleError(const models::ReqContext& c, const Error& error, int status) const;

  const Services services;
  const log::Logger logger = log::New("auth.proxy");
};

}  // namespace lumeris::contexthandler
