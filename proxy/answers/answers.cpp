#include "proxy/answers/answers.h"

#include "base/http/status.h"
#include "base/text/strings.h"

namespace lumeris::answers {
namespace {

/// The query without the values that would let its reader take over the sign-in.
std::string WithoutSecrets(std::string_view query) {
  return text::Join(text::SplitViews(query, "&"), "&", [](std::string_view pair) {
    const std::string_view name = text::Cut(pair, "=").Before;
    const std::string decoded = url::QueryUnescape(name).Or("");
    return decoded == "code" || decoded == "state" ? text::Concat(name, "=*********") : std::string(pair);
  });
}

}  // namespace

void LogHttp(const linelog::LineWriter& log, int status, const http::Request& request) {
  std::string target = request.URL.Path;
  if (const std::string& query = request.URL.RawQuery; !query.empty()) {
    target += "?" + (target == CallbackPath ? WithoutSecrets(query) : query);
  }
  log.Print(status < http::StatusBadRequest ? linelog::Level::Info : linelog::Level::Error, "%d %s: %s %s", status,
            http::StatusText(status), request.Method, target);
}

void ErrorResponse(const linelog::LineWriter& log, http::ResponseWriter& writer, const http::Request& request,
                   int status, const Error& error) {
  writer.Header().Set("Content-Type", "text/plain; charset=utf-8");
  writer.WriteHeader(status);
  writer.Write(error.Text()).Ignore();
  LogHttp(log, status, request);
}

void AbortIfGone(const linelog::LineWriter& log, const Context& request, std::string_view failure) {
  if (request.IsDone()) {
    log.Print(linelog::Level::Info, "The client left: %s", failure);
    http::Abort();
  }
}

}  // namespace lumeris::answers
