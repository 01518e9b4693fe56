// The server for bench/middleware.sh: the answer of bench/http_server.cpp from a guarded API route behind the
// middleware, with the shipped settings and a caller who is taken to be signed in.
// Usage: middleware_server ADDRESS LOOPS

#include <cstdio>

#include "base/http/server.h"
#include "base/net/listener.h"
#include "base/text/numbers.h"
#include "pkg/api/response/response.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/tracing/tracingimpl/service.h"
#include "pkg/middleware/csrf/csrf.h"
#include "pkg/middleware/guards.h"
#include "pkg/middleware/gziper.h"
#include "pkg/middleware/headers.h"
#include "pkg/middleware/logger.h"
#include "pkg/middleware/recovery.h"
#include "pkg/middleware/redirects.h"
#include "pkg/middleware/request_metrics.h"
#include "pkg/middleware/request_tracing.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/renderer.h"
#include "pkg/web/testkit/app.h"

namespace lumeris {
namespace {

// Serves a single route whose handler gives a fixed answer, so that a request's cost lies in what
// surrounds it. Run loads the settings, fills the app with middleware and the route, and then
// stays in Serve. An error on the way comes back to main, which prints it.
response::Response Answer(models::ReqContext& /*context*/) {
  return response::Success("ok");
}

Result<> Run(std::span<char*> arguments) {
  if (arguments.size() != 2) {
    return errors::New("usage: middleware_server ADDRESS LOOPS");
  }
  const setting::Cfg cfg = testkit::LoadCfg();
  const testkit::Toggles features;
  const csrf::Service csrf(cfg);
  const auto tracer = TRY(tracing::ProvideService(cfg));

  web::testkit::App app;
  app.Use(middleware::RequestTracing(*tracer));
  app.Use(middleware::RequestMetrics(features, prom::Registry::Default(), metrics::Catalogue::Default()));
  app.Use(middleware::Logger(cfg));
  app.Use(middleware::Gziper());
  app.Use(middleware::Recovery(cfg));
  app.Use(csrf.Middleware());
  app.Use(middleware::AddDefaultResponseHeaders(cfg));
  app.Use(web::Renderer("public/views", "[[", "]]"));
  // Puts a viewer into the request in place of a real login, for RequireSignedIn on the route to
  // find.
  app.Use(web::testkit::WithReqContext(web::testkit::SignedInAs(roletype::RoleViewer)));
  // The callback for changing the organization does nothing and reports success, so no user store
  // is needed.
  app.Use(middleware::OrgRedirect(cfg, [](const Context&, int64_t, int64_t) { return Result<>(); }));
  app.Use(middleware::HandleNoCacheHeader);
  app.Use(middleware::AddCSPHeader(cfg, log::New("http.server")));

  routing::RouteRegister routes = routing::ProvideRegister();
  routes.Get("/api/things/:id", middleware::RequireSignedIn, Answer);
  // Routes are first gathered in the register and handed to the app here, before its handler is
  // taken for the server.
  routes.Register(app);

  // Decimal and at most 16 bits, so up to 65,535: the cast to unsigned loses nothing.
  const auto loops = static_cast<unsigned>(TRY(text::ParseUint(arguments[1], 10, 16)));
  const auto listener = TRY(net::Listen(Context::Background(), net::Network::TCP, arguments[0]));
  const auto server = TRY(http::Server::New(app.AsHandler(), {.Loops = loops}));
  return server->Serve(*listener);
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  // Leaves out the program's name, so Run sees just ADDRESS and LOOPS.
  const lumeris::Result<> outcome = lumeris::Run({arguments + 1, arguments + count});
  std::fprintf(stderr, "%s\n", std::string(outcome.Err().Text()).c_str());
  // Reached once Serve has returned or the preparation has failed. The status is 1 in either case.
  return 1;
}
