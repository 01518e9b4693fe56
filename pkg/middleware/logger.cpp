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

/// Whether a query, or one of its parts, has a login token or the code of a mailed link.
bool HasSecret(std::string_view query) {
  for (const std::string_view name : {"auth_token=", "code="}) {
    for (size_t at = query.find(name); at != std::string_view::npos; at = query.find(name, at + 1)) {
      // ";" stands there if the link was copied as HTML, "?" and "#" if there is an address in the address.
      if (at == 0 || std::string_view("&;?#").contains(query[at - 1])) {
        return true;
      }
    }
  }
  return false;
}

std::string WithoutPlainSecrets(std::string_view address) {
  // Four characters stay, by which an administrator finds the snapshot or the invitation in its list.
  static const regex::Regex keys = regex::Regex::MustCompile(
      R"(((?:^|/)(?:invites?|snapshots?(?:-delete)?|public-dashboards|public/dashboards)/[^/?&#]{4})[^/?&#]{16,})");
  std::string shown = keys.ReplaceAll(address, "$1...");
  const auto [path, query, hasQuery] = text::Cut(shown, "?");
  if (!HasSecret(query)) {
    return shown;
  }
  std::vector<std::string_view> parts = text::SplitViews(query, "&");
  std::erase_if(parts, HasSecret);
  return text::Concat(path, parts.empty() ? "" : "?", text::Join(parts, "&"));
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
  std::string shown = WithoutPlainSecrets(address);
  // Mail programs and redirects escape the addresses that they take over.
  if (const size_t escape = shown.find('%'); escape != std::string::npos) {
    const std::string plain = url::PathUnescape(shown).Or("");
    if (WithoutPlainSecrets(plain) != plain) {
      shown.replace(escape, std::string::npos, "...");
    }
  }
  return shown;
}

}  // namespace lumeris::middleware
