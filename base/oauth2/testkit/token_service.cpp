/*
 * Answers requests in a test server through Serve, which records what arrived and then either
 * writes a numbered token or leaves the answer to the script. The mutex guards the recorded list,
 * which the server's handler and the test both use.
 */
#include "base/oauth2/testkit/token_service.h"

namespace lumeris::oauth2::testkit {

// The server is the last member, so the script, the mutex and the list exist before it can call
// Serve, and outlive it.
TokenService::TokenService(Script script)
    : script(std::move(script)), server(std::bind_front(&TokenService::Serve, this)) {}

std::vector<TokenRequest> TokenService::Requests() const {
  const std::lock_guard lock(mutex);
  return requests;
}

void TokenService::Serve(http::ResponseWriter& writer, http::Request& request) {
  TokenRequest seen{
      .Method = request.Method, .Path = request.URL.Path, .Query = request.URL.Query(), .Header = request.Header};
  if (request.Body && request.Header.Get("Content-Type") == "application/x-www-form-urlencoded") {
    seen.Form = MUST(url::ParseQuery(MUST(io::ReadAll(*request.Body))));
  }
  const std::string token = text::Format(R"({"access_token":"token-%d","expires_in":3600})", Keep(seen));
  writer.Header().Set("Content-Type", "application/json");
  if (script) {
    script(writer, seen, token);
  } else {
    writer.Write(token).Ignore();
  }
}

size_t TokenService::Keep(const TokenRequest& request) {
  const std::lock_guard lock(mutex);
  requests.push_back(request);
  return requests.size();
}

}  // namespace lumeris::oauth2::testkit
