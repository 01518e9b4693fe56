#pragma once

#include <string>
#include <string_view>

#include "base/http/request.h"
#include "base/time/time.h"

namespace lumeris::sigv4 {

struct Credentials {
  std::string AccessKey;
  std::string SecretKey;
  std::string SessionToken;  ///< Only temporary credentials have it.
  Time Expires;              ///< Zero when they don't.
};

/// For whom, and when, a signature is made.
struct Scope {
  std::string Service;
  std::string Region;
  Time At;
};

/// The two texts from which a signature comes. A service that refuses a signature shows its own texts for comparison.
struct SignedTexts {
  std::string CanonicalRequest;
  std::string StringToSign;
};

/// Signs with AWS Signature Version 4: the host, every header field that the request has, and `body`, which must be
/// what it will send. Sets "Authorization" and the "X-Amz-" fields that belong to it, and writes the host and the query
/// in the form that was signed. Fails for a query with a bad escape.
Result<SignedTexts> Sign(http::Request& request, std::string_view body, const Credentials& credentials,
                         const Scope& scope);

}  // namespace lumeris::sigv4
