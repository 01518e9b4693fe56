#include "plugin-sdk/experimental/storage/storage.h"

#include <algorithm>

#include "base/http/proxy/inspect.h"

namespace lumeris::experimental::storage {

bool Entry::Match(http::Request& incoming) {
  const auto agrees = [&](const http::Header::Field& field) {
    return Request.Header.Get(field.Name) == incoming.Header.Get(field.Name);
  };
  // Passwords in URLs are not recorded.
  if (Request.Method != incoming.Method || Request.URL.Redacted() != incoming.URL.Redacted() ||
      !std::ranges::all_of(Request.Header, agrees)) {
    return false;
  }
  const Result<std::string> recorded = http::PeekBody(Request);
  const Result<std::string> sent = http::PeekBody(incoming);
  return recorded && sent && *recorded == *sent;
}

}  // namespace lumeris::experimental::storage
