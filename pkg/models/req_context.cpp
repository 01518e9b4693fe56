/*
 * Answers a failed request with an HTML page or with JSON. Both ways first ask whether the error
 * is only the client's own cancellation; if so, the answer is a bare 499 and a debug line, and
 * nothing else is written. Otherwise an error is logged before the answer goes out.
 */
#include "pkg/models/req_context.h"

#include "base/tmpl/value.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"
#include "pkg/util/context.h"
#include "pkg/util/proxyutil/reverse_proxy.h"
#include "pkg/web/error_body.h"

namespace lumeris::models {

bool ReqContext::HasClientLeft(const Error& error) const {
  return util::IsCancellation(Ctx(), error);
}

bool ReqContext::AnswerIfClientLeft(const Error& error) const {
  if (!HasClientLeft(error)) {
    return false;
  }
  Logger.Debug("Request cancelled by client", "error", error);
  Resp().WriteHeader(proxyutil::StatusClientClosedRequest);
  return true;
}

void ReqContext::Handle(const setting::Cfg& cfg, int status, std::string_view title,
                        const std::optional<Error>& error) const {
  if (error && AnswerIfClientLeft(*error)) {
    return;
  }
  if (error) {
    Logger.Error(title, "error", *error);
  }
  // True only when there is an error, so `error->Text()` below never reads an empty optional.
  const bool showsError = error && setting::Process().Env != setting::Prod;
  HTML(status, cfg.ErrTemplateName,
       tmpl::Map{{"Title", title},
                 {"AppTitle", "Zephrin"},
                 {"AppSubUrl", cfg.AppSubURL},
                 {"Theme", "dark"},
                 {"ErrorMsg", showsError ? error->Text() : ""}});
}

void ReqContext::JsonApiErr(int status, std::string_view message, const std::optional<Error>& error) const {
  if (error && AnswerIfClientLeft(*error)) {
    return;
  }
  json::Value body = web::ErrorBody(status, message, error);
  if (error) {
    // Unsampled traces count too. The answer and the log line carry the same id, so a reported
    // answer leads to its line; without a trace it is empty.
    const std::string traceID = tracing::TraceIDFromContext(Ctx(), /*sampledOnly=*/false);
    body.Set("traceID", traceID);
    Logger.Error(message, "error", *error, "traceID", traceID);
  }
  JSON(status, body);
}

bool ReqContext::QueryBoolWithDefault(std::string_view field, bool fallback) const {
  // With a fallback of true, "?x=" gives true and "?x=no" gives false.
  return Query(field).empty() ? fallback : QueryBool(field);
}

}  // namespace lumeris::models
