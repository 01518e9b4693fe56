/*
 * Builds GET requests below the data source's URL, sends them and reads the answers, as frames in
 * DataQuery or as plain text in RawQuery. Both go through MakeRequest, which adds the caller's
 * headers, and then through Send, which turns a status outside 200 to 299 into an error, so the
 * code after it reads only successful answers.
 */
#include "pkg/tsdb/zephrinlog/api.h"

#include "base/json/json.h"
#include "base/text/format.h"
#include "base/text/path.h"
#include "pkg/util/converter/prometheus.h"

namespace lumeris::zephrinlog {

/// What the log database says about a request that it refuses.
struct ZephrinlogError {
  std::string Message;
};
RECORD(ZephrinlogError);
DESCRIBE(ZephrinlogError, FIELD(Message, .json = "message"));

namespace {

Error MakeZephrinLogError(const http::Response& response) {
  const Result<std::string> text = io::ReadAll(*response.Body);
  if (!text) {
    return text.Err();
  }
  // The error's text is the best at hand: the status line for an empty body, the message if the
  // body is JSON with one, or else the whole body.
  if (text->empty()) {
    return errors::New(response.Status);
  }
  const auto answer = json::Unmarshal<ZephrinlogError>(*text);
  return errors::New(answer && !answer->Message.empty() ? answer->Message : *text);
}

}  // namespace

Result<http::Request> ZephrinLogAPI::MakeRequest(const Context& ctx, std::string_view escapedPath,
                                                 std::string rawQuery) const {
  http::Request request = TRY(http::NewRequest(ctx, "GET", url));
  // Joined in escaped form, so that an escaped slash in a part of the path isn't taken for a
  // separator.
  TRY(request.URL.SetEscapedPath(path::Join(request.URL.EscapedPath(), escapedPath)));
  request.URL.RawQuery = std::move(rawQuery);
  for (const auto& [name, value] : headers) {
    request.Header.Set(name, value);
  }
  return request;
}

Result<http::Request> ZephrinLogAPI::MakeDataRequest(const Context& ctx, const ZephrinlogQuery& query) const {
  const bool isRange = query.QueryType == QueryType::Range;
  url::Values parameters;
  parameters.Set("query", query.Expr);
  parameters.Set("direction", std::string(String(query.Direction)));
  // With 0 or less no limit is sent.
  if (query.MaxLines > 0) {
    parameters.Set("limit", text::ToString(query.MaxLines));
  }
  if (isRange) {
    parameters.Set("start", text::ToString(query.Start.UnixNano()));
    parameters.Set("end", text::ToString(query.End.UnixNano()));
    // In whole milliseconds: 1.5 s becomes "1500ms".
    parameters.Set("step", text::Format("%dms", query.Step / 1ms));
  } else {
    // An instant query is evaluated at the end of the range, and its start isn't sent.
    parameters.Set("time", text::ToString(query.End.UnixNano()));
  }
  http::Request request = TRY(
      MakeRequest(ctx, isRange ? "/zephrinLog/api/v1/query_range" : "/zephrinLog/api/v1/query", parameters.Encode()));
  if (query.VolumeQuery) {
    // Set after the caller's headers, so it replaces one of the same name.
    request.Header.Set("X-Query-Tags", "Source=logvolhist");
  }
  return request;
}

Result<http::Request> ZephrinLogAPI::MakeRawRequest(const Context& ctx, std::string_view path) const {
  const url::URL resource = TRY(url::Parse(path));
  return MakeRequest(ctx, resource.EscapedPath(), resource.RawQuery);
}

Result<http::Response> ZephrinLogAPI::Send(http::Request request) const {
  http::Response response = TRY(client.Do(std::move(request)));
  if (response.StatusCode < 200 || response.StatusCode > 299) {
    return MakeZephrinLogError(response);
  }
  return response;
}

Result<data::Frames> ZephrinLogAPI::DataQuery(const Context& ctx, const ZephrinlogQuery& query) const {
  const http::Response response = TRY(Send(TRY(MakeDataRequest(ctx, query))));
  json::Reader tokenizer(*response.Body, json::Numbers::Double);
  std::optional<backend::DataResponse> answer = converter::ReadPrometheusStyleResult(tokenizer);
  // An error in the answer goes first, before any complaint about the text around it.
  if (answer && answer->Error) {
    return *answer->Error;
  }
  tokenizer.ExpectEnd();
  // Also catches a body that broke off or has more text after the result. Only then does a missing
  // answer count as no frames.
  TRY(tokenizer.Status());
  return answer && answer->Frames ? std::move(*answer->Frames) : data::Frames();
}

Result<std::string> ZephrinLogAPI::RawQuery(const Context& ctx, std::string_view path) const {
  const http::Response response = TRY(Send(TRY(MakeRawRequest(ctx, path))));
  return io::ReadAll(*response.Body);
}

}  // namespace lumeris::zephrinlog
