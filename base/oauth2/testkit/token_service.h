#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "base/http/testkit/test_server.h"
#include "base/url/values.h"

namespace lumeris::oauth2::testkit {

struct TokenRequest {
  std::string Method;
  std::string Path;
  url::Values Query;
  http::Header Header;
  /// The body, which is read only where its content type says that it is a form.
  url::Values Form;
};

/// A token endpoint on the loopback host, at every path. It keeps the requests for the test to check, and grants each a
/// token for an hour: "token-1", "token-2" and so on.
class TokenService {
 public:
  /// Replaces the answer that would be given: `token` is its body.
  using Script = std::function<void(http::ResponseWriter& writer, const TokenRequest& request, std::string_view token)>;

  explicit TokenService(Script script = nullptr);

  std::string Address() const { return server.Address(); }
  std::string URL() const { return server.URL(); }

  std::vector<TokenRequest> Requests() const;

 private:
  void Serve(http::ResponseWriter& writer, http::Request& request);
  /// Returns its number, from 1.
  size_t Keep(const TokenRequest& request);

  const Script script;
  mutable std::mutex mutex;
  std::vector<TokenRequest> requests;
  http::testkit::TestServer server;
};

}  // namespace lumeris::oauth2::testkit
