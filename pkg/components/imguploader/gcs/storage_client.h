#pragma once

// What the uploader needs of Google Cloud Storage.

#include <string>
#include <string_view>

#include "base/http/client.h"
#include "plugin-sdk/google/googleauth/credentials.h"

namespace lumeris::gcs {

struct StorageObject {
  std::string Bucket;
  std::string Name;

  /// Where anybody can fetch it, once its access list allows that.
  std::string PublicURL() const;

  /// A URL by the signing scheme V4 that lets anybody GET it as `signer`, from `now` on for `lifetime`. The service
  /// honours at most seven days, so more is an error. Contacts nobody.
  Result<std::string> SignedURL(const googleauth::ServiceAccount& signer, const Time& now, Duration lifetime) const;
};

/// Writes objects in the name of its credentials.
class StorageClient {
 public:
  StorageClient(googleauth::Credentials credentials, const tasks::Clock& clock, http::Sender transport);

  /// Gets a token and stores the object in one request, with the type that its content shows. `acl` names a predefined
  /// access list; without one the bucket's default holds.
  Result<> Write(const Context& ctx, const StorageObject& object, std::string content, std::string_view acl) const;

 private:
  const googleauth::Credentials credentials;
  const tasks::Clock& clock;
  const http::Client client;
};

}  // namespace lumeris::gcs
