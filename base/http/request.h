#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/errors/result.h"
#include "base/http/header.h"
#include "base/io/io.h"
#include "base/url/url.h"

namespace lumeris::http {

struct Form;

/// The `ContentLength` of a body whose size only its end will tell.
inline constexpr int64_t UnknownLength = -1;

struct Credentials {
  std::string Username;
  std::string Password;

  bool operator==(const Credentials&) const = default;
};

/// A request as a server received it, or as a client is to send it. It belongs to one task at a time.
///
/// Handlers pass one request along by reference and change it in place: a middleware that has something to add
/// to the context assigns `Context`, which costs nothing, and everybody before and after it sees that. A copy has
/// its own header and URL but shares the body, which can be read only once.
struct Request {
  /// On a server it ends when the client leaves; on a client its end breaks off the exchange.
  lumeris::Context Context;
  std::string Method = "GET";
  /// On a server usually just a path and a query; for a client absolute.
  url::URL URL;
  /// "HTTP/1.0", "HTTP/1.1" or "HTTP/2.0". Set by the server.
  std::string Proto = "HTTP/1.1";
  /// Without "Host", "Transfer-Encoding" and the pseudo-fields of HTTP/2.
  http::Header Header;
  /// What "Host" says, with any port. A client sends the URL's host when this is empty.
  std::string Host;

  /// Null when there is none. On a server it may be read only until the handler returns.
  std::shared_ptr<io::Reader> Body;
  /// In bytes, or `UnknownLength`.
  int64_t ContentLength = 0;
  /// Optional, for clients: the body once more from its start, for a redirect or a second attempt.
  std::function<std::shared_ptr<io::Reader>()> GetBody;

  /// The peer as "address:port". Set by the server.
  std::string RemoteAddr;
  /// The target exactly as it stood in the request line. Set by the server.
  std::string RequestURI;
  /// Whether it came over TLS. Set by the server.
  bool TLS = false;

  /// Null until `ParseForm` or `ParseMultipartForm` (base/http/body/form.h) has run.
  std::shared_ptr<const http::Form> Form;

  /// A copy that runs under another context.
  Request WithContext(lumeris::Context other) const;

  /// Sets `Body`, `ContentLength` and `GetBody`.
  void SetBody(std::string bytes);

  /// The credentials of the "Basic" scheme in "Authorization", if they are well-formed.
  std::optional<Credentials> BasicAuth() const;
  void SetBasicAuth(std::string_view username, std::string_view password);
};

/// The value of an "Authorization" field in the "Basic" scheme.
std::string BasicAuthorization(std::string_view username, std::string_view password);

/// A request for a client to send. Fails when the method is no token or the URL does not parse; the error shows
/// nothing of a password in it.
Result<Request> NewRequest(const Context& ctx, std::string_view method, std::string_view url, std::string body = {});

}  // namespace lumeris::http
