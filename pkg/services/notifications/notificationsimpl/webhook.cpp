#include "pkg/services/notifications/notificationsimpl/webhook.h"

#include "base/http/transport.h"
#include "base/text/strings.h"

namespace lumeris::notifications {
namespace {

constexpr std::string_view Hidden = "*********";
constexpr size_t MaxAnswerSize = size_t{16} << 20;

/// For chat services the URL is the secret, so only its scheme and host may be shown.
std::string Redacted(std::string_view address) {
  const std::string shown = url::SchemeAndHost(address);
  return shown.empty() ? std::string(Hidden) : text::Concat(shown, "/", Hidden);
}

Error WithRedactedURL(const Error& error) {
  const auto* failure = error.Payload<http::RequestError>();
  return failure == nullptr ? error
                            : errors::Of(http::RequestError{failure->Method, Redacted(failure->URL), failure->Err});
}

Result<http::Request> RequestOf(const Context& ctx, std::string_view method, const Webhook& webhook) {
  // The parser's own error quotes the URL.
  http::Request request = TRY_OR(http::NewRequest(ctx, method, webhook.Url, webhook.Body),
                                 errors::Format("parse %q: invalid URL", Redacted(webhook.Url)));
  request.Header.Set("Content-Type", webhook.ContentType.empty() ? "application/json" : webhook.ContentType);
  request.Header.Set("User-Agent", "Zephrin");
  // Not sent. It lets the request go out again if it met a connection that the peer was just giving up.
  request.Header.Set("Idempotency-Key", "");
  if (!webhook.User.empty() && !webhook.Password.empty()) {
    request.SetBasicAuth(webhook.User, webhook.Password);
  }
  for (const auto& [name, value] : webhook.HttpHeader) {
    request.Header.Set(name, value);
  }
  return request;
}

}  // namespace

http::Client NewWebhookClient() {
  return {
      .Transport = http::NewTransport(
          {.Dial = http::DialTCP({.Timeout = 30s}), .TLS = {.AllowRenegotiation = true}, .TLSHandshakeTimeout = 5s}),
      .Timeout = 30s};
}

Result<> SendWebRequestSync(const Context& ctx, const http::Client& client, const logging::Logger& logger,
                            const Webhook& webhook) {
  const std::string method = webhook.HttpMethod.empty() ? "POST" : webhook.HttpMethod;
  const std::string shownURL = Redacted(webhook.Url);
  logger.Debug("Sending webhook", "url", shownURL, "http method", method);
  if (method != "POST" && method != "PUT") {
    return errors::New("webhook only supports HTTP methods PUT or POST");
  }

  http::Request request = TRY(RequestOf(ctx, method, webhook));
  const http::Response response = TRY_OR(client.Do(std::move(request)), WithRedactedURL(error));
  const std::string body = TRY(io::ReadAll(*response.Body, MaxAnswerSize));

  if (webhook.Validation) {
    if (const Result<> valid = webhook.Validation(body, response.StatusCode); !valid) {
      logger.Debug("Webhook failed validation", "url", shownURL, "statuscode", response.Status, "body", body);
      return errors::Format("webhook failed validation: %w", valid.Err());
    }
  }
  if (response.StatusCode / 100 != 2) {
    logger.Debug("Webhook failed", "url", shownURL, "statuscode", response.Status, "body", body);
    return errors::Format("webhook response status %v", response.Status);
  }
  logger.Debug("Webhook succeeded", "url", shownURL, "statuscode", response.Status);
  return {};
}

}  // namespace lumeris::notifications
