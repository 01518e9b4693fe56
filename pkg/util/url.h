#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "base/errors/result.h"
#include "base/url/url.h"
#include "base/url/values.h"

namespace lumeris::util {

/// The parameters of a URL's query.
class URLQueryReader {
 public:
  explicit URLQueryReader(url::Values values) : values(std::move(values)) {}

  /// The first value of the parameter, even an empty one; `fallback` only when the parameter is absent.
  std::string Get(std::string_view name, std::string_view fallback) const;

 private:
  url::Values values;
};

/// Fails on a malformed query.
Result<URLQueryReader> NewURLQueryReader(const url::URL& address);

/// Joins two pieces of a URL with one "/" where they meet. Nothing else is cleaned; an empty `right` adds nothing.
std::string JoinURLFragments(std::string_view left, std::string_view right);

}  // namespace lumeris::util
