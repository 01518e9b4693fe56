/*
 * Chooses the image uploader that the configuration names and hands it the settings from its own
 * section. Each reader takes the parsed configuration, fails if its section is missing and fills
 * in defaults or refuses what it can judge by itself. Further checks are left to the uploader's
 * own constructor function, as with the expiration of signed URLs. Two uploaders live here because
 * they send nothing: one that builds a URL to the server's own folder, and one that stands in when
 * there is no usable provider.
 */
#include "pkg/components/imguploader/imguploader.h"

#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/components/imguploader/azure_blob.h"
#include "pkg/components/imguploader/gcs/uploader.h"
#include "pkg/components/imguploader/s3.h"
#include "pkg/components/imguploader/webdav.h"
#include "pkg/infra/log/log.h"
#include "pkg/setting/cfg.h"

namespace lumeris::imguploader {
namespace {

constexpr Duration DefaultSignedURLExpiration = 7 * 24h;

// Lets callers upload without asking whether a provider is set: success with an empty URL means
// that there is no link to show.
class NopImageUploader final : public ImageUploader {
 public:
  Result<std::string> Upload(const Context&, std::string_view) const override { return std::string(); }
};

/// Copies nothing: the renderer writes into the images directory, which the server itself serves under this URL.
class LocalUploader final : public ImageUploader {
 public:
  // `appURL` must end with a slash, because the path is appended to it directly.
  explicit LocalUploader(std::string appURL) : appURL(std::move(appURL)) {}

  Result<std::string> Upload(const Context&, std::string_view imagePath) const override {
    // Only the last element counts, so "/any/where/abc.png" ends in "attachments/abc.png". The
    // file is not looked at, and a missing one raises no error.
    return text::Concat(appURL, "public/img/attachments/", path::Base(imagePath));
  }

 private:
  const std::string appURL;
};

Result<S3Settings> ReadS3(const ini::Document& raw) {
  const ini::Section section = TRY(raw.GetSection("external_image_storage.s3"));
  S3Settings settings{.Endpoint = section.Key("endpoint").String(),
                      .Region = section.Key("region").String(),
                      .Bucket = section.Key("bucket").String(),
                      .Path = section.Key("path").String(),
                      .PathStyleAccess = section.Key("path_style_access").MustBool(false),
                      .ACL = "public-read",
                      .AccessKey = section.Key("access_key").String(),
                      .SecretKey = section.Key("secret_key").String()};
  // The uploader puts the random name straight after the path, so "a" has to become "a/". An empty
  // path stays empty, or the key would begin with a slash.
  if (!settings.Path.empty() && !settings.Path.ends_with('/')) {
    settings.Path += '/';
  }
  // Either one missing sends both to `bucket_url`, and what is found there replaces even the one
  // that was set. With a bucket but neither region nor `bucket_url`, the error therefore speaks of
  // a missing bucket setting.
  if (settings.Bucket.empty() || settings.Region.empty()) {
    const S3Info info = TRY(GetRegionAndBucketFromUrl(section.Key("bucket_url").String()));
    settings.Region = info.Region;
    settings.Bucket = info.Bucket;
  }
  return settings;
}

Result<gcs::Settings> ReadGCS(const ini::Document& raw) {
  const ini::Section section = TRY(raw.GetSection("external_image_storage.gcs"));
  const std::string written = section.Key("signed_url_expiration").MustWord();
  // An absent or empty value means seven days. Units stop short of days, so a week is written
  // "168h" and "7d" is an error. Zero or a negative value such as "-90m" parses here and is
  // refused by gcs::NewUploader.
  const Duration expiration = written.empty() ? DefaultSignedURLExpiration : TRY(ParsePlainDuration(written));
  return gcs::Settings{.KeyFile = section.Key("key_file").String(),
                       .Bucket = section.Key("bucket").String(),
                       .Path = section.Key("path").String(),
                       .EnableSignedURLs = section.Key("enable_signed_urls").MustBool(false),
                       .SignedURLExpiration = expiration};
}

Result<AzureBlobSettings> ReadAzureBlob(const ini::Document& raw) {
  const ini::Section section = TRY(raw.GetSection("external_image_storage.azure_blob"));
  return AzureBlobSettings{.AccountName = section.Key("account_name").String(),
                           .AccountKey = section.Key("account_key").String(),
                           .ContainerName = section.Key("container_name").String()};
}

Result<WebdavSettings> ReadWebdav(const ini::Document& raw) {
  const ini::Section section = TRY(raw.GetSection("external_image_storage.webdav"));
  WebdavSettings settings{.URL = section.Key("url").String(),
                          .Username = section.Key("username").String(),
                          .Password = section.Key("password").String(),
                          .PublicURL = section.Key("public_url").String()};
  // Checked at the start, so that a missing address shows when the uploader is built and not at
  // the first upload.
  if (settings.URL.empty()) {
    return errors::New("could not find URL key for image.uploader.webdav");
  }
  return settings;
}

}  // namespace

Result<std::unique_ptr<ImageUploader>> NewImageUploader(const setting::Cfg& cfg, const tasks::Clock& clock,
                                                        http::Sender transport) {
  // Names are compared exactly: "S3" is not "s3" and ends up among the unsupported ones.
  const std::string& provider = cfg.ImageUploadProvider;
  if (provider == "s3") {
    S3Settings settings = TRY(ReadS3(cfg.Raw));
    return NewS3Uploader(std::move(settings), clock, std::move(transport));
  }
  if (provider == "gcs") {
    gcs::Settings settings = TRY(ReadGCS(cfg.Raw));
    return gcs::NewUploader(std::move(settings), clock, std::move(transport));
  }
  if (provider == "azure_blob") {
    AzureBlobSettings settings = TRY(ReadAzureBlob(cfg.Raw));
    return NewAzureBlobUploader(std::move(settings), clock, std::move(transport));
  }
  if (provider == "webdav") {
    WebdavSettings settings = TRY(ReadWebdav(cfg.Raw));
    return NewWebdavUploader(std::move(settings), std::move(transport));
  }
  if (provider == "local") {
    return std::make_unique<LocalUploader>(cfg.AppURL);
  }
  // An empty name is a valid choice and stays silent. An unknown one is logged but is no error to
  // the caller, who gets the same uploader that publishes nothing.
  if (!provider.empty()) {
    log::New("imguploader")
        .Error("The external image storage configuration is invalid", "unsupported provider", provider);
  }
  return std::make_unique<NopImageUploader>();
}

}  // namespace lumeris::imguploader
