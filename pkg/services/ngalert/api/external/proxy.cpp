/*
 * Runs one exchange with an external system through the data source proxy and turns its outcome
 * into a response. WithReq binds a copy of the caller's context to a new request and an in-memory
 * writer, so the proxy service writes there and not to the caller. Afterwards a problem noted by
 * the writer becomes a 502, a status from 400 up is passed on with its message, and a lower one
 * goes through the extractor and leaves as JSON. Segment prepares route parameters for the paths
 * that callers hand in.
 */
#include "pkg/services/ngalert/api/external/proxy.h"

#include "base/http/server.h"
#include "pkg/api/request/request.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/datasourceproxy/datasourceproxy.h"
#include "pkg/services/datasources/models.h"
#include "pkg/services/datasources/timeout.h"
#include "pkg/services/ngalert/api/answers.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::models::ReqContext;

// 64 times 2^20 bytes, or 64 MiB. A body of exactly this length is still kept.
constexpr size_t MaxAnswer = 64 << 20;

/// Keeps an answer, unless it is too long.
class Captured final : public http::ResponseWriter {
 public:
  http::Header& Header() override { return header; }

  void WriteHeader(int newStatus) override { status = newStatus; }

  Result<> Write(std::string_view data) override {
    // The sum is checked before the data is added, so the body can't outgrow the limit. The
    // problem stays set: even if a shorter write fits later, WithReq answers with a 502.
    if (body.size() + data.size() > MaxAnswer) {
      Discard("the answer is too long");
      return errors::New(problem);
    }
    body += data;
    return {};
  }

  void Discard(std::string reason) { problem = std::move(reason); }

  /// Why there is no answer; empty when there is one.
  std::string Problem() const { return status == 0 && problem.empty() ? "there is no answer" : problem; }
  int Status() const { return status; }
  UpstreamAnswer Answer() && { return {std::string(header.Get("Content-Type")), std::move(body)}; }

 private:
  http::Header header;
  int status = 0;
  std::string body;
  std::string problem;
};

/// What a refusal says to people.
std::string MessageOf(const UpstreamAnswer& refusal) {
  // A prefix is enough, since parameters such as "; charset=utf-8" may follow. JSON that can't be
  // parsed, or whose message isn't a string, falls through to the plain body below.
  if (refusal.ContentType.starts_with("application/json")) {
    if (const Result<json::Value> document = json::Parse(refusal.Body); document && (*document)["message"].IsString()) {
      return (*document)["message"].String();
    }
  }
  return refusal.ContentType.starts_with("text/html") ? "redacted html" : refusal.Body;
}

}  // namespace

Result<> UpstreamAnswer::CheckFormat(std::string_view word, std::string_view format) const {
  return ContentType.contains(word)
             ? Result<>()
             : errors::Format("unexpected content type from upstream. expected %s, got %v", format, ContentType);
}

Result<std::string> MessageExtractor(const UpstreamAnswer& answer) {
  return json::Marshal(json::Value::Object({{"message", answer.Body}}));
}

response::Response AlertingProxy::WithReq(const ReqContext& c, const datasources::DataSource& target, Outgoing outgoing,
                                          Extractor extract) const {
  const Duration timeout = datasources::TimeoutOf(target);
  const http::DetachedScope detached(c.Ctx());
  const CancelScope limited = timeout > 0s ? detached.WithTimeout(timeout) : detached.WithCancel();
  http::Request request{.Context = limited, .Method = std::string(outgoing.Method), .URL = c.Req().URL};
  TRY_OR(request.URL.SetEscapedPath(outgoing.Path), ErrResp(http::StatusBadRequest, error));
  // The URL began as a copy of the caller's, query included. A query that is given but empty
  // therefore clears it, while an absent one leaves it.
  if (outgoing.Query) {
    request.URL.RawQuery = *outgoing.Query;
  }
  if (!outgoing.Body.empty()) {
    request.SetBody(std::move(outgoing.Body));
  }
  if (!outgoing.ContentType.empty()) {
    request.Header.Set("Content-Type", outgoing.ContentType);
  }

  // The role and the web part are changed on this copy, so the caller's context keeps its own.
  ReqContext proxied = c;
  static_cast<web::Context&>(proxied) = web::Context();
  // Who gets here may do what the route does, whatever the role; the data source's own routes ask for an Editor.
  if (!accessControl.IsDisabled() && !proxied.IsZephrinAdmin && !proxied.HasUserRole(roletype::RoleEditor)) {
    proxied.OrgRole = roletype::RoleEditor;
  }
  Captured captured;
  {
    const web::Context::Binding binding(proxied, captured, request);
    try {
      dataProxy.ProxyDatasourceRequestWithUID(proxied, target.Uid);
    } catch (const errors::HardFailure& failure) {
      // By now a status and half a body may have been captured. Without the discard they would
      // pass for a whole answer.
      if (!failure.Cause().Is(http::ErrAbortHandler)) {
        throw;
      }
      captured.Discard("the answer broke off");
    }
  }
  if (!captured.Problem().empty()) {
    return ErrResp(http::StatusBadGateway, errors::New(captured.Problem()));
  }
  const int status = captured.Status();
  const UpstreamAnswer answer = std::move(captured).Answer();
  if (status >= http::StatusBadRequest) {
    return ErrResp(status, errors::New(MessageOf(answer)));
  }
  return response::JSON(status, TRY_OR(extract(answer), ErrResp(http::StatusInternalServerError, error)));
}

response::OrAnswer<std::string> Segment(const ReqContext& c, std::string_view name) {
  const std::string& value = request::Param(c, name);
  // Escaping leaves dots as they are, so these two would still be read as steps within the path.
  // The message drops the parameter's colon: ":SilenceId" gives "SilenceId is invalid".
  if (value == "." || value == "..") {
    return ErrResp(http::StatusBadRequest, errors::Format("%s is invalid", name.substr(1)));
  }
  return url::PathEscape(value);
}

}  // namespace lumeris::ngalert::api
