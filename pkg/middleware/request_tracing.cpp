#include "pkg/middleware/request_tracing.h"

#include "base/text/strings.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/middleware/logger.h"
#include "pkg/middleware/route_name.h"

namespace lumeris::middleware {
namespace {

bool IsStaticFile(std::string_view path) {
  return path.starts_with("/public/") || path == "/robots.txt" || path == "/favicon.ico";
}

std::string SpanName(const http::Request& request, std::string_view operation) {
  return text::Concat("HTTP ", request.Method, " ", operation);
}

void Describe(tracing::Span& span, const http::Request& request, int status) {
  span.SetAttributes("http.status_code", int64_t{status});
  span.SetAttributes("http.url", WithoutSecrets(request.RequestURI));
  span.SetAttributes("http.method", request.Method);
  if (status >= http::StatusBadRequest) {
    span.SetStatus(tracing::StatusCode::Error, text::Format("error with HTTP status code %d", status));
  }
}

}  // namespace

web::Middleware RequestTracing(tracing::Tracer& tracer) {
  return [&tracer](http::Handler next) -> http::Handler {
    return [&tracer, next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      if (IsStaticFile(request.URL.Path)) {
        next(writer, request);
        return;
      }
      const web::Rw response(writer, request);
      auto span = tracer.Start(tracer.Extract(request.Context, request.Header), SpanName(request, request.URL.Path),
                               {.LinkToParent = true});
      request.Context = span.Context();
      next(*response, request);

      if (!span->IsRecording()) {
        return;
      }
      if (const auto name = RouteOperationName(request)) {
        span->SetName(SpanName(request, *name));
        Describe(*span, request, response->Status());
      } else {
        span.Discard();
      }
    };
  };
}

}  // namespace lumeris::middleware
