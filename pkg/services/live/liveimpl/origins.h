#pragma once

#include <string>
#include <vector>

#include "base/text/glob.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"

namespace lumeris::http {
struct Request;
}

namespace lumeris::live {

/// From which pages browsers may open a WebSocket: the server's own and those that the settings name.
class Origins {
 public:
  /// Fails when the URL or a pattern is malformed.
  static Result<Origins> New(std::string_view appURL, const std::vector<std::string>& allowed);

  /// Whoever is no browser sends no origin, and may.
  bool Allows(const http::Request& request) const;

 private:
  Origins(url::URL appURL, std::vector<std::string> allowed, std::vector<text::Glob> patterns)
      : appURL(std::move(appURL)), allowed(std::move(allowed)), patterns(std::move(patterns)) {}

  bool IsOwn(const url::URL& origin, std::string_view host) const;

  url::URL appURL;
  std::vector<std::string> allowed;
  std::vector<text::Glob> patterns;
  log::Logger logger = log::New("live");
};

}  // namespace lumeris::live
