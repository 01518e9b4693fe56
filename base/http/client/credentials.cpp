/*
 * Turns a URL's user info into basic credentials, where a missing password counts as an empty one.
 */
#include "base/http/client/credentials.h"

#include "base/http/request.h"

namespace lumeris::http {

void AuthorizeFromURL(Request& request) {
  if (const auto& user = request.URL.User; user && request.Header.Get("Authorization").empty()) {
    request.SetBasicAuth(user->Username, user->Password.value_or(""));
  }
}

}  // namespace lumeris::http
