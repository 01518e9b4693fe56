/*
 * Carries a call from a request to its response. `Get` and `Post` build a request for `Do`, which
 * sets the time limit, picks the transport, and either sends once or goes round a loop that
 * rewrites the same request for each redirect. Each round sends a copy, while the rewritten
 * request stays behind and tells a failure which URL was last asked. Under a time limit, the limit
 * moves into the body of the response that is returned.
 */
#include "base/http/client.h"

#include "base/http/client/credentials.h"
#include "base/http/client/route.h"
#include "base/http/transport.h"
#include "base/net/shown_address.h"
#include "base/text/strings.h"

namespace lumeris::http {
namespace {

constexpr int MaxRedirects = 10;

/// Keeps a call's time limit running for as long as its body is read.
class TimedBody final : public io::Reader {
 public:
  TimedBody(CancelScope limit, std::unique_ptr<io::Reader> body) : limit(std::move(limit)), body(std::move(body)) {}

  Result<size_t> Read(std::span<char> buffer) override { return body->Read(buffer); }

 private:
  // Declared before `body` and so destroyed after it: the limit still stands while the body is
  // torn down.
  const CancelScope limit;
  const std::unique_ptr<io::Reader> body;
};

Error Failure(const Request& request, Error cause) {
  const std::string url = request.URL.Redacted();
  // Without a host, somebody has given an address for a URL: "user:password@host" is read like "mailto:a@b".
  const std::string_view shown = request.URL.Host.empty() ? net::ShownAddress(url) : url;
  return errors::Of(RequestError{request.Method, std::string(shown), std::move(cause)});
}

bool TurnsIntoGet(int status) {
  return status == StatusMovedPermanently || status == StatusFound || status == StatusSeeOther;
}

bool CanFollow(int status, const Request& request) {
  // These two need the body once more, and by then `Body` has been handed out for sending, so
  // there must be a way to make another.
  const bool repeats = status == StatusTemporaryRedirect || status == StatusPermanentRedirect;
  return TurnsIntoGet(status) || (repeats && (!request.Body || request.GetBody));
}

/// The same scheme, host and port, or the usual step up from "http" to "https".
bool IsSameServer(const url::URL& from, const url::URL& to) {
  const bool staysPut = from.Scheme == to.Scheme && client::PortOf(from) == client::PortOf(to);
  const bool stepsUp =
      from.Scheme == "http" && client::PortOf(from) == "80" && to.Scheme == "https" && client::PortOf(to) == "443";
  return text::AsciiEqualFold(from.Hostname(), to.Hostname()) && (staysPut || stepsUp);
}

void DropBody(Request& request) {
  request.Body = nullptr;
  request.GetBody = nullptr;
  request.ContentLength = 0;
  for (const std::string_view name : {"Content-Type", "Content-Encoding", "Content-Language", "Expect"}) {
    request.Header.Del(name);
  }
}

void Redirect(Request& request, int status, url::URL target) {
  if (TurnsIntoGet(status)) {
    request.Method = request.Method == "HEAD" ? "HEAD" : "GET";
    DropBody(request);
  } else if (request.Body) {
    request.Body = request.GetBody();
  }
  if (!IsSameServer(request.URL, target)) {
    // The mark and the removals stay in `request` for the rest of the call, so a later hop back to
    // the first server does not restore the credentials.
    request.Context = request.Context.With(LeftServerKey, true);
    request.Host.clear();
    for (const std::string_view name : {"Authorization", "Proxy-Authorization", "Cookie"}) {
      request.Header.Del(name);
    }
  }
  request.URL = std::move(target);
}

/// Takes a copy, so that what middlewares add to one exchange is not carried into the next.
Result<Response> SendOnce(RoundTripper& transport, Request request) {
  // Works on the copy, so credentials taken from this URL don't get into the request that a
  // redirect rewrites.
  AuthorizeFromURL(request);
  Response response = TRY(transport.RoundTrip(std::move(request)));
  if (!response.Body) {
    response.Body = std::make_unique<io::StringReader>("");
  }
  return response;
}

/// Leaves `request` as it was last sent.
Result<Response> SendAndFollow(RoundTripper& transport, Request& request) {
  for (int redirects = 0;; ++redirects) {
    Response response = TRY(SendOnce(transport, request));
    if (!CanFollow(response.StatusCode, request)) {
      return response;
    }
    std::optional<url::URL> target = TRY(Location(response, request.URL));
    if (!target) {
      return response;
    }
    // Counts the redirects already followed: 0 at the first exchange and 10 at the eleventh, whose
    // answer may still be final but may not lead on.
    if (redirects == MaxRedirects) {
      return ErrTooManyRedirects;
    }
    Redirect(request, response.StatusCode, std::move(*target));
  }
}

}  // namespace

std::string RequestError::Text() const {
  return text::Format("%s %q: %s", Method, URL, Err.Text());
}

Result<Response> Client::Do(Request request) const {
  CancelScope limit;
  if (Timeout > 0s) {
    // One deadline for all exchanges: with 30s, three that take 8s each leave 6s for reading the
    // body.
    limit = request.Context.WithTimeout(Timeout);
    request.Context = limit;
  }
  RoundTripper& transport = Transport ? *Transport : *DefaultTransport();
  Response response = TRY_OR(FollowRedirects ? SendAndFollow(transport, request) : SendOnce(transport, request),
                             Failure(request, error));
  if (Timeout > 0s) {
    response.Body = std::make_unique<TimedBody>(std::move(limit), std::move(response.Body));
  }
  return response;
}

Result<Response> Client::Get(const Context& ctx, std::string_view url) const {
  return Do(TRY(NewRequest(ctx, "GET", url)));
}

Result<Response> Client::Post(const Context& ctx, std::string_view url, std::string_view contentType,
                              std::string body) const {
  Request request = TRY(NewRequest(ctx, "POST", url, std::move(body)));
  request.Header.Set("Content-Type", contentType);
  return Do(std::move(request));
}

Result<std::optional<url::URL>> Location(const Response& response, const url::URL& requested) {
  const std::string_view location = response.Header.Get("Location");
  if (location.empty()) {
    return std::nullopt;
  }
  const url::URL reference = TRY_OR(url::Parse(location), errors::Format("invalid Location header: %w", error));
  return requested.ResolveReference(reference);
}

}  // namespace lumeris::http
