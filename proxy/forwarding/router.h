#pragma once

#include "proxy/oidc/sign_in.h"
#include "proxy/resolver/resolver.h"
#include "suite/restserver/router.h"

/// The proxy API: calls of the suite's servers, forwarded for a browser that is signed in.
namespace lumeris::forwarding {

/// The arguments must outlive the router.
restserver::Router NewRouter(oidc::SignIn& signIn, const resolver::Resolver& resolver,
                             const transport::Transports& transports, const linelog::LineWriter& log);

}  // namespace lumeris::forwarding
