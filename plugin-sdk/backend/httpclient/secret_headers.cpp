/*
 * Keeps a list of header names, five fixed ones plus those of a client's custom headers, and
 * deletes or masks these in a given header.
 */
#include "plugin-sdk/backend/httpclient/secret_headers.h"

#include "plugin-sdk/backend/httpclient/options.h"

namespace lumeris::backend::httpclient {

SecretHeaders::SecretHeaders()
    : names{"Authorization", "Cookie", "Proxy-Authorization", "X-Amz-Security-Token", "X-ID-Token"} {}

// A custom name may repeat a fixed one. That does no harm, since deleting or masking twice gives
// the same result.
SecretHeaders::SecretHeaders(const Options& options) : SecretHeaders() {
  for (const auto& [name, value] : options.Headers) {
    names.push_back(name);
  }
}

void SecretHeaders::RemoveFrom(http::Header& header) const {
  for (const std::string& name : names) {
    header.Del(name);
  }
}

void SecretHeaders::MaskIn(http::Header& header, std::string_view mask) const {
  for (const std::string& name : names) {
    // Without this check, the mask would add headers that the request never had.
    if (header.Has(name)) {
      header.Set(name, mask);
    }
  }
}

}  // namespace lumeris::backend::httpclient
