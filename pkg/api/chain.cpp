// The global chain, through which every request goes before the router picks a route.

#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/api/http_server.h"
#include "pkg/api/httpstatic/static.h"
#include "pkg/api/index/index_page.h"
#include "pkg/api/metrics_endpoint.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/csrf/csrf.h"
#include "pkg/middleware/guards.h"
#include "pkg/middleware/gziper.h"
#include "pkg/middleware/headers.h"
#include "pkg/middleware/logger.h"
#include "pkg/middleware/recovery.h"
#include "pkg/middleware/redirects.h"
#include "pkg/middleware/request_metrics.h"
#include "pkg/middleware/request_tracing.h"
#include "pkg/middleware/route_name.h"
#include "pkg/models/user.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/contexthandler/context_handler.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"
#include "pkg/web/renderer.h"

namespace lumeris::api {
namespace {

/// The front end's bundles have checksums in their names, or behind them, so they never change.
constexpr const char* BundlePrefix = "public/build";

// In development browsers must ask again each time, so a rebuilt front end shows at once.
// Otherwise bundles may be kept for a year (31536000 seconds) and other files for an hour.
std::string_view CacheControl(std::string_view prefix) {
  if (setting::Process().Env == setting::Dev) {
    return "max-age=0, must-revalidate, no-cache";
  }
  return prefix == BundlePrefix ? "public, max-age=31536000" : "public, max-age=3600";
}

/// While servers of two versions run side by side, one may be asked for the other's script. It answers with its own,
/// which browsers must not cache under that name.
bool IsOtherBuildsScript(const http::Request& request, const std::string& appScript) {
  // If AppScript is public/build/app.js?a1, a request for /public/build/app.js?b2 is for another
  // build's script, while one with ?a1 or without a query is not. When AppScript has no query, no
  // request counts as another's.
  const auto [path, checksum, hasChecksum] = text::Cut(appScript, "?");
  const std::string& asked = request.URL.RawQuery;
  return hasChecksum && !asked.empty() && asked != checksum && request.URL.Path == text::Concat("/", path);
}

}  // namespace

void HTTPServer::ApplyRoutes() {
  AddMiddlewaresAndStaticRoutes();
  services.RouteRegister.Register(framework, namedMiddlewares);
  // Answers paths that no route matches. RequireSignedIn relies on the user that the global chain
  // has looked up by then.
  framework.NotFound({middleware::ProvideRouteOperationName("notfound"), middleware::RequireSignedIn,
                      routing::Wrap(&services.IndexPage, &IndexPage::NotFoundHandler)});
}

// Handlers run in the order of the Use calls, so moving a line changes what it sees and what it
// covers.
void HTTPServer::AddMiddlewaresAndStaticRoutes() {
  const setting::Cfg& cfg = services.Cfg;

  framework.Use(middleware::RequestTracing(services.Tracer));
  framework.Use(middleware::RequestMetrics(services.Features, services.Metrics.Registry(), services.Metrics));
  framework.Use(middleware::Logger(cfg));
  if (cfg.EnableGzip) {
    framework.Use(middleware::Gziper());
  }
  // Stands inside tracing, metrics, logging and gzip, so that the answer it makes for a failure
  // passes through them too.
  framework.Use(middleware::Recovery(cfg));
  framework.Use(services.Csrf.Middleware());

  // Must come before public, which also covers these paths and would have them cached for an hour
  // instead of a year.
  MapStatic(path::Join(cfg.StaticRootPath, "build"), BundlePrefix);
  MapStatic(cfg.StaticRootPath, "public", {"/public/views/swagger.html"});
  MapStatic(path::Join(cfg.StaticRootPath, "robots.txt"), "robots.txt");
  if (cfg.ImageUploadProvider == "local") {
    MapStatic(cfg.ImagesDir, "/public/img/attachments");
  }

  framework.Use(middleware::AddDefaultResponseHeaders(cfg));
  if (cfg.ServeFromSubPath) {
    framework.SetURLPrefix(cfg.AppSubURL);
  }
  framework.Use(web::Renderer(path::Join(cfg.StaticRootPath, "views"), "[[", "]]"));

  // Probes, scrapes and reports are answered before any user is looked up, so they stay cheap and need no sign-in.
  framework.Use([this](web::Context& context) { health.HealthzHandler(context); });
  framework.Use([this](web::Context& context) { health.APIHealthHandler(context); });
  framework.Use(MetricsEndpoint(cfg, services.Metrics.Registry()));
  framework.Use(PluginMetricsEndpoint(cfg, services.PluginClient));
  framework.Use([this](web::Context& context) { frontendLog.Handler(context); });

  // From here on the request has a user, which the redirect and the permissions need.
  framework.Use(services.ContextHandler.Middleware());
  framework.Use(
      middleware::OrgRedirect(cfg, [&store = services.SQLStore](const Context& ctx, int64_t userID, int64_t orgID) {
        return store.SetUsingOrg(ctx, {.UserId = userID, .OrgId = orgID});
      }));
  // Follows OrgRedirect, which may switch the user to another organisation through SetUsingOrg, so
  // that the permissions are not loaded for the one being left.
  framework.Use(accesscontrol::LoadPermissionsMiddleware(services.AccessControl));
  // Stands behind the health and metrics handlers, so a probe that calls by address rather than by
  // domain still gets its answer.
  if (cfg.EnforceDomain) {
    framework.Use(middleware::ValidateHostHeader(cfg));
  }
  framework.Use(middleware::HandleNoCacheHeader);
  framework.Use(middleware::AddCSPHeader(cfg, logger));

  // Added handlers come last and can count on the user and the permissions.
  for (const web::Handler& added : middlewares) {
    framework.Use(added);
  }
}

void HTTPServer::MapStatic(std::string_view directory, std::string prefix, std::vector<std::string> exclude) {
  // The usual value is chosen once, before prefix is moved away, and refers to a string literal,
  // so the lambda may keep it. Whether the script is another build's depends on the request and is
  // decided each time.
  const auto addHeaders = [this, usual = CacheControl(prefix)](web::Context& context) {
    const bool isOthers = IsOtherBuildsScript(context.Req(), services.IndexPage.AppScript());
    context.Resp().Header().Set("Cache-Control", isOthers ? "no-store" : usual);
  };
  framework.Use(httpstatic::Static(directory, {.Prefix = std::move(prefix),
                                               .SubPath = services.Cfg.AppSubURL,
                                               .SkipLogging = true,
                                               .AddHeaders = addHeaders,
                                               .Exclude = std::move(exclude)}));
}

}  // namespace lumeris::api
