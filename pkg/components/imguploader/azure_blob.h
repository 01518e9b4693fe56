#pragma once

#include "base/http/round_tripper.h"
#include "pkg/components/imguploader/imguploader.h"

namespace lumeris::imguploader {

struct AzureBlobSettings {
  std::string AccountName;
  std::string AccountKey;
  std::string ContainerName;
};

/// Stores every image as a block blob under a random name that ends in ".png".
std::unique_ptr<ImageUploader> NewAzureBlobUploader(AzureBlobSettings settings, const tasks::Clock& clock,
                                                    http::Sender transport);

/// The payload of the error when the blob service answers with a status outside 200 to 299.
struct Error {
  int Code = 0;
  std::string Status;  ///< "403 Forbidden".
  std::string Body;    ///< At most 1 MiB of it.
  http::Header Header;
  std::string AzureCode;  ///< Empty unless the body is the service's error document.

  std::string Text() const;
};

/// The credentials of Azure Storage's Shared Key scheme.
struct Auth {
  std::string Account;
  /// In base64. It is not checked here: the service refuses a wrong one.
  std::string Key;

  /// Sets "Authorization". The request's header must be complete, with "Content-Length".
  void SignRequest(http::Request& request) const;
};

}  // namespace lumeris::imguploader
