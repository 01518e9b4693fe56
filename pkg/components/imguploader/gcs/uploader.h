#pragma once

#include "base/http/round_tripper.h"
#include "pkg/components/imguploader/imguploader.h"

/// The image uploader for Google Cloud Storage.
namespace lumeris::gcs {

struct Settings {
  /// The path of a JSON key, which each upload reads anew. When empty, the application default credentials serve.
  std::string KeyFile;
  std::string Bucket;
  /// The folder within the bucket.
  std::string Path;
  /// Keeps the objects private, where otherwise anybody may read them. It takes the key of a service account.
  bool EnableSignedURLs = false;
  /// Must be positive even when nothing is signed. Beyond seven days every signing fails.
  Duration SignedURLExpiration{};
};

/// Stores every image under a random name with the file's own extension, or else ".png".
Result<std::unique_ptr<imguploader::ImageUploader>> NewUploader(Settings settings, const tasks::Clock& clock,
                                                                http::Sender transport);

}  // namespace lumeris::gcs
