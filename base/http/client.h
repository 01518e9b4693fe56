#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/http/round_tripper.h"
#include "base/http/status.h"

namespace lumeris::http {

inline constexpr errors::Named ErrTooManyRedirects{"stopped after 10 redirects"};

/// The payload of every failure of a client to get a response. Its cause tells what happened: `ErrCanceled`,
/// `ErrDeadlineExceeded` (also for the client's own limit), anything for which `net::IsTimeout` holds, or other.
struct RequestError {
  std::string Method;
  std::string URL;  ///< Of the exchange that failed, without its password.
  Error Err;

  /// Reads like `GET "http://db:9090/ping": connection refused`.
  std::string Text() const;
  Error Cause() const { return Err; }
};

/// Sends requests and follows their redirects; it keeps no cookies. A small value, usable from many tasks at once.
///
///   const http::Client client{.Transport = http::NewTransport({.TLSHandshakeTimeout = 5s}), .Timeout = 30s};
///   http::Response response = TRY(client.Get(ctx, url));
///   std::string body = TRY(io::ReadAll(*response.Body, limit));
struct Client {
  /// `DefaultTransport` when null.
  Sender Transport{};
  /// For a whole call: connecting, redirects and reading the body. None when zero.
  Duration Timeout{};

  /// At most ten are followed. 301, 302 and 303 repeat the request as a GET without body (HEAD stays HEAD); 307 and
  /// 308 repeat it unchanged, or are the answer when its body has no `GetBody`. The request's own credentials and
  /// cookies don't go along to another host or port, nor from "https" to "http".
  bool FollowRedirects = true;

  /// No status is a failure. User info in the URL is sent as basic credentials, unless there is an "Authorization".
  Result<Response> Do(Request request) const;

  Result<Response> Get(const Context& ctx, std::string_view url) const;
  Result<Response> Post(const Context& ctx, std::string_view url, std::string_view contentType, std::string body) const;
};

/// Where the "Location" of the response to a request for `requested` leads; nothing when it has none.
Result<std::optional<url::URL>> Location(const Response& response, const url::URL& requested);

}  // namespace lumeris::http
