#pragma once

#include <string>
#include <vector>

#include "base/http/header.h"

namespace lumeris::backend::httpclient {

struct Options;

/// The names of the request headers that no log or archive may show.
class SecretHeaders {
 public:
  /// The headers that carry credentials in any client.
  SecretHeaders();
  /// Also the options' custom headers, whose values are secure settings.
  explicit SecretHeaders(const Options& options);

  void RemoveFrom(http::Header& header) const;
  /// Replaces the values of the secret headers in `header` by `mask`.
  void MaskIn(http::Header& header, std::string_view mask) const;

 private:
  std::vector<std::string> names;
};

}  // namespace lumeris::backend::httpclient
