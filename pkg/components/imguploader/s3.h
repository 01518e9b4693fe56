#pragma once

#include "base/http/round_tripper.h"
#include "pkg/components/imguploader/imguploader.h"

namespace lumeris::imguploader {

struct S3Settings {
  /// A URL, or a host that speaks HTTPS. Amazon's for the region when empty.
  std::string Endpoint;
  std::string Region;
  std::string Bucket;
  /// What the keys begin with: empty, or ending in "/".
  std::string Path;
  /// Names the bucket in the path even where it could stand in the host.
  bool PathStyleAccess = false;
  /// The name of a canned access list.
  std::string ACL;
  std::string AccessKey;
  std::string SecretKey;
};

/// Stores every image as a PNG under a random key, in one PUT. Each upload looks for credentials anew and takes the
/// first that it gets: the settings', the environment's, a web identity's, and those of the container's or else the
/// instance's role. It never reads the shared credentials file.
std::unique_ptr<ImageUploader> NewS3Uploader(S3Settings settings, const tasks::Clock& clock, http::Sender transport);

struct S3Info {
  std::string Region;
  std::string Bucket;
};

/// Reads https://BUCKET.s3-REGION.amazonaws.com and https://s3-REGION.amazonaws.com/BUCKET. Without "-REGION" it is
/// us-east-1.
Result<S3Info> GetRegionAndBucketFromUrl(std::string_view bucketURL);

}  // namespace lumeris::imguploader
