#include "pkg/services/ngalert/notifier/channels/sending.h"

#include "base/http/transport.h"
#include "base/io/io.h"
#include "base/logging/logger.h"

namespace lumeris::ngalert::channels {
namespace {

constexpr size_t MaxAnswerSize = size_t{16} << 20;

Error WithoutSecrets(const Error& error) {
  const auto* failure = error.Payload<http::RequestError>();
  return failure == nullptr
             ? error
             : errors::Of(http::RequestError{failure->Method, url::SchemeAndHost(failure->URL), failure->Err});
}

}  // namespace

http::Client NewClient() {
  return {.Transport = http::NewTransport({.Dial = http::DialTCP({.Timeout = 30s}),
                                           .TLS = {.AllowRenegotiation = true},
                                           .TLSHandshakeTimeout = 5s,
                                           .DisableKeepAlives = true}),
          .Timeout = 30s};
}

Result<Answer> Send(const http::Client& client, http::Request request) {
  const http::Response response = TRY_OR(client.Do(std::move(request)), WithoutSecrets(error));
  std::string body =
      TRY_OR(io::ReadAll(*response.Body, MaxAnswerSize), errors::Format("failed to read response body: %w", error));
  return Answer{response.StatusCode, response.Status, std::move(body)};
}

Result<std::string> PostJSON(const Context& ctx, const http::Client& client, std::string_view url, std::string body,
                             std::string_view user, std::string_view password, const logging::Logger& logger) {
  const std::string shownURL = url::SchemeAndHost(url);
  // The parser's own error quotes the URL.
  http::Request request = TRY_OR(http::NewRequest(ctx, "POST", url, std::move(body)),
                                 errors::Format("failed to create HTTP request: invalid URL %q", shownURL));
  if (!user.empty() && !password.empty()) {
    request.SetBasicAuth(user, password);
  }
  request.Header.Set("Content-Type", "application/json");
  request.Header.Set("User-Agent", "Zephrin");

  Answer answer = TRY(Send(client, std::move(request)));
  if (answer.StatusCode / 100 != 2) {
    logger.Warn("HTTP request failed", "url", shownURL, "statusCode", answer.Status, "body", answer.Body);
    return errors::Format("failed to send HTTP request - status code %d", answer.StatusCode);
  }
  logger.Debug("sending HTTP request succeeded", "url", shownURL, "statusCode", answer.Status);
  return std::move(answer.Body);
}

}  // namespace lumeris::ngalert::channels
