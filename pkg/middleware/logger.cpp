#include "pkg/middleware/logger.h"

#include "base/prom/metrics.h"
#include "base/regex/regex.h"
#include "base/text/strings.h"
#include "pkg/infra/log/request_counters.h"
#include "pkg/middleware/route_name.h"
#include "pkg/models/req_context.h"
#include "pkg/services/contexthandler/from_context.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/setting/cfg.h"

namespace lumeris::middleware {
namespace {

void LogCompleted(const setting::Cfg& cfg, const models::ReqContext& context, const http::Request& request,
                  const web::ResponseWriter& response, Duration elapsed) {
  const std::string path = WithoutSecrets(request.URL.Path);
  const std::string remoteAddress = context.RemoteAddr();
  const std::string duration = FormatDuration(elapsed);
  const std::string referer = SanitizeURL(context, request.Header.Get("Referer"));

  std::vector<text::Arg> pairs;
  const auto add = [&pairs](const char* key, text::Arg value) { pairs.insert(pairs.end(), {key, value}); };
  add("method", request.Method);
  add("path", path);
  add("status", response.Status());
  add("remote_addr", remoteAddress);
  add("time_ms", elapsed / 1ms);
  add("duration", duration);
  add("size", response.Size());
  add("referer", referer);
  if (cfg.IsFeatureToggleEnabled(featuremgmt::FlagDatabaseMetrics)) {
    add("db_call_count", log::TotalDBCallCount(request.Context));
  }
  if (const auto name = RouteOperationName(request)) {
    add("handler", *name);
  }
  const bool isServerError = response.Status() >= http::StatusInternalServerError;
  context.Logger.Write(isServerError ? log::Level::Error : log::Level::Info, "Request Completed", pairs);
}

}  // namespace

web::Middleware Logger(const setting::Cfg& cfg, const tasks::Clock& clock) {
  return [&cfg, &clock](http::Handler next) -> http::Handler {
    return [&cfg, &clock, next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      const Instant start = clock.Monotonic();
      request.Context = log::InitstartTime(log::InitCounter(request.Context), start);
      const web::Rw response(writer, request);
      next(*response, request);

      const models::ReqContext* context = contexthandler::FromContext(request.Context);
      if (context == nullptr) {
        return;
      }
      const Duration elapsed = clock.Since(start);
      if (context->PerfmonTimer != nullptr) {
        context->PerfmonTimer->Observe(static_cast<double>(elapsed / 1ms));
      }
      const bool isRoutine = response->Status() == http::StatusOK || response->Status() == http::StatusNotModified;
      if (!isRoutine || cfg.RouterLogging) {
        LogCompleted(cfg, *context, request, *response, elapsed);
      }
    };
  };
}

std::string SanitizeURL(const models::ReqContext& context, std::string_view referer) {
  if (referer.empty()) {
    return {};
  }
  auto url = url::ParseRequestURI(referer);
  if (!url) {
    context.Logger.Warn("Received invalid referer in request headers, removed for log forgery prevention");
    return {};
  }
  url->RawQuery = url->Query().Encode();
  return WithoutSecrets(url->Redacted());
}

std::string WithoutSecrets(std::string_view address) {
  // Four characters stay, by which an administrator finds the snapshot or the invitation in its list.
  static const regex::Regex keys = regex::Regex::MustCompile(
      R"((/(?:invites?|snapshots?(?:-delete)?|public-dashboards|public/dashboards)/[\w-]{4})[\w-]{16,})");
  const auto [path, query, hasQuery] = text::Cut(address, "?");
  const std::string shown = keys.ReplaceAll(path, "$1...");
  if (!query.contains("auth_token=") && !query.contains("code=")) {
    return text::Concat(shown, hasQuery ? "?" : "", query);
  }
  url::Values parameters;
  parameters.AddEncoded(query).Ignore();
  parameters.Del("auth_token");
  parameters.Del("code");
  return text::Concat(shown, parameters.empty() ? "" : "?", parameters.Encode());
}

}  // namespace lumeris::middleware
