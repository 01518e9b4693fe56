#include "pkg/web/framework.h"

#include "base/errors/guard.h"
#include "base/http/reply.h"
#include "pkg/infra/log/log.h"

namespace lumeris::web {
namespace {

constexpr ContextKey<const http::Handler*> RouteKey;

/// The end of the global chain, which all routes share.
void RunRoute(http::ResponseWriter& writer, http::Request& request) {
  const http::Handler* const* route = request.Context.Value(RouteKey);
  if (route == nullptr) {
    errors::Fail("no *web.Context found");
  }
  (**route)(writer, request);
}

void CutPrefix(url::URL& url, std::string_view prefix) {
  if (prefix.empty() || !url.Path.starts_with(prefix)) {
    return;
  }
  url.Path.erase(0, prefix.size());

  // The escaped form may spell each byte of the prefix with three characters.
  size_t escapedLength = 0;
  for (size_t i = 0; i < prefix.size() && escapedLength < url.RawPath.size(); ++i) {
    escapedLength += url.RawPath[escapedLength] == '%' ? 3 : 1;
  }
  url.RawPath.erase(0, escapedLength);
}

void AnswerFailure(const Context& context, const Error& failure) {
  const log::Logger logger = log::New("web");
  const std::string& path = context.Req().URL.Path;
  if (const auto* caught = failure.As<errors::Caught>()) {
    logger.Error("Request error", "error", failure, "path", path, "stack", caught->Stack);
  } else {
    logger.Error("Request error", "error", failure, "path", path);
  }
  if (!context.Resp().Written()) {
    http::ReplyError(context.Resp(), "Internal Server Error", http::StatusInternalServerError);
  }
}

}  // namespace

Framework::Framework() : chain(RunRoute) {}

void Framework::Use(Handler handler) {
  links.push_back(std::move(handler));
  chain = Chain(links, RunRoute);
}

void Framework::ServeHTTP(http::ResponseWriter& writer, http::Request& request) const {
  CutPrefix(request.URL, urlPrefix);
  Match match = Find(request.Method, request.URL);
  if (!match.Params.empty()) {
    SetURLParams(request, std::move(match.Params));
  }
  request.Context = request.Context.With(RouteKey, &match.Handle);

  const Context context;
  context.AttachTo(request);
  // Handlers hold references into these values, whatever one of them assigns to the request.
  const lumeris::Context values = request.Context;
  RecordingWriter response(request.Method, writer);
  const Context::Binding binding(context, response, request);

  const Result<> served = errors::Guard([&] { chain(response, request); });
  if (context.IsAborted() || served.Is(http::ErrAbortHandler)) {
    http::Abort();
  }
  if (!served) {
    AnswerFailure(context, served.Err());
  } else if (!response.Written()) {
    AnswerFailure(context, errors::New("chain did not write HTTP response"));
  }
}

http::Handler Framework::AsHandler() const {
  return [this](http::ResponseWriter& writer, http::Request& request) { ServeHTTP(writer, request); };
}

}  // namespace lumeris::web
