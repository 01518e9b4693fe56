#include "pkg/api/render/render.h"

#include "base/http/content/content.h"
#include "base/os/file.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/rendering/renderer.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/url.h"

namespace lumeris::api {
namespace {

using models::ReqContext;

// The fallback is text and goes through the same parser. It stands in for an absent parameter
// only: "width=" is an error, not 800.
Result<int64_t> IntOf(const util::URLQueryReader& query, std::string_view name, std::string_view fallback) {
  return TRY_OR(text::ParseInt(query.Get(name, fallback)), errors::Format("cannot parse %s as int: %w", name, error));
}

Result<Duration> TimeoutOf(const util::URLQueryReader& query) {
  const int64_t seconds = TRY(IntOf(query, "timeout", "60"));
  const Duration timeout = SpanOf(seconds, 1s);
  // Dividing back reveals a number of seconds too large for Duration. 60 comes back as 60, but
  // 9223372036854775807 parses as an integer and does not survive the conversion, so it is
  // reported as out of range.
  if (timeout / 1s != seconds) {
    return errors::Format("cannot parse timeout as int: %w", text::ErrRange);
  }
  return timeout;
}

Result<rendering::Opts> OptionsOf(const ReqContext& c, int64_t concurrentLimit) {
  const url::URL& address = c.Req().URL;
  const util::URLQueryReader query = TRY(util::NewURLQueryReader(address));
  rendering::Opts options{.OrgID = c.OrgID,
                          .UserID = c.UserID,
                          .OrgRole = c.OrgRole.String(),
                          .Path = text::Concat(request::Param(c, "*"), "?", address.RawQuery),
                          .Encoding = query.Get("encoding", ""),
                          .Timezone = query.Get("tz", ""),
                          .ConcurrentLimit = concurrentLimit,
                          .Theme = "dark"};
  // Sizes are passed on without a range check, so height=-1 reaches the renderer as -1.
  options.Width = TRY(IntOf(query, "width", "800"));
  options.Height = TRY(IntOf(query, "height", "400"));
  options.Timeout = TRY(TimeoutOf(query));
  options.DeviceScaleFactor =
      TRY_OR(text::ParseFloat(query.Get("scale", "1")), errors::Format("cannot parse scale as float: %w", error));
  for (const std::string_view language : c.Req().Header.Values("Accept-Language")) {
    options.Headers.Add("Accept-Language", language);
  }
  return options;
}

Result<> ServeImage(ReqContext& c, const std::string& path) {
  // Opening and reading the file's details come before the response is touched, so a failure here
  // can still become an error page.
  const os::File file = TRY(os::File::Open(path));
  const os::FileInfo info = TRY(file.Stat());
  c.Resp().Header().Set("Content-Type", "image/png");
  http::ServeContent(c.Resp(), c.Req(), http::Content::OfFile(file, info));
  return {};
}

}  // namespace

void RenderAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  // The handler captures this, so the RenderAPI has to outlive the routes.
  routes.Get("/render/*", middleware::RequireSignedIn, [this](ReqContext& c) { RenderToPng(c); });
}

void RenderAPI::RenderToPng(ReqContext& c) const {
  const auto refuse = [&](int status, std::string_view title, const Error& error) {
    c.Handle(services.Cfg, status, title, error);
  };
  const rendering::Opts options = TRY_OR(OptionsOf(c, services.Cfg.RendererConcurrentRequestLimit),
                                         refuse(http::StatusBadRequest, "Render parameters error", error));
  const rendering::RenderResult image =
      TRY_OR(services.Renderer.Render(c.Ctx(), options),
             refuse(http::StatusInternalServerError,
                    error.Is(rendering::ErrTimeout) ? rendering::ErrTimeout.Text : "Rendering failed.", error));
  TRY_OR(ServeImage(c, image.FilePath), refuse(http::StatusInternalServerError, "Rendering failed.", error));
}

}  // namespace lumeris::api
