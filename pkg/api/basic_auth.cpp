#include "pkg/api/basic_auth.h"

#include "base/crypto/hash.h"

namespace lumeris::api {

bool BasicAuthenticatedRequest(const http::Request& request, std::string_view user, std::string_view password) {
  const std::optional<http::Credentials> given = request.BasicAuth();
  if (!given) {
    return false;
  }
  // Both are always compared, lest the time tell that the name was right.
  const bool rightName = crypto::ConstantTimeEqual(given->Username, user);
  const bool rightPassword = crypto::ConstantTimeEqual(given->Password, password);
  return rightName && rightPassword;
}

}  // namespace lumeris::api
