#include "pkg/util/url.h"

#include "base/text/strings.h"

namespace lumeris::util {

std::string URLQueryReader::Get(std::string_view name, std::string_view fallback) const {
  return std::string(values.Has(name) ? values.Get(name) : fallback);
}

Result<URLQueryReader> NewURLQueryReader(const url::URL& address) {
  return URLQueryReader(TRY(url::ParseQuery(address.RawQuery)));
}

std::string JoinURLFragments(std::string_view left, std::string_view right) {
  if (right.empty()) {
    return std::string(left);
  }
  return text::Concat(text::TrimSuffix(left, "/"), "/", text::TrimPrefix(right, "/"));
}

}  // namespace lumeris::util
