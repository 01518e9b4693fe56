/*
 * Uploads an image file to a bucket and returns either its public URL or a signed one. An upload
 * picks a random object name, finds the credentials, reads the file, writes the object and only
 * then makes the URL. The setting for signed URLs decides two things that must agree: whether the
 * object is stored as publicly readable, and which kind of URL is returned. The uploader keeps no
 * credentials or client between uploads, so a replaced key file takes effect with the next one.
 */
#include "pkg/components/imguploader/gcs/uploader.h"

#include "base/tasks/clock.h"
#include "base/text/path.h"
#include "pkg/components/imguploader/gcs/storage_client.h"
#include "pkg/components/imguploader/transfer.h"
#include "pkg/infra/log/log.h"
#include "pkg/util/encoding.h"

namespace lumeris::gcs {
namespace {

constexpr size_t NameLength = 20;

// The extension is that of the last path element: "panel.tar.gz" gives ".gz", while "v1.2/panel"
// has none and gives ".png".
std::string RandomFileName(std::string_view imagePath) {
  const std::string_view extension = path::Ext(imagePath);
  return util::GetRandomString(NameLength).append(extension.empty() ? ".png" : extension);
}

class Uploader final : public imguploader::ImageUploader {
 public:
  // The parameter is called `chosen` so that `settings` in the body means the member; the
  // parameter has been moved from by then.
  Uploader(Settings chosen, const tasks::Clock& clock, http::Sender transport)
      : settings(std::move(chosen)), clock(clock), transport(std::move(transport)) {
    log.Debug("Created uploader", "key", settings.KeyFile, "bucket", settings.Bucket, "path", settings.Path,
              "enableSignedUrls", settings.EnableSignedURLs, "signedUrlExpiration",
              FormatDuration(settings.SignedURLExpiration));
  }

  Result<std::string> Upload(const Context& ctx, std::string_view imagePath) const override {
    // Joining also tidies the folder: "a//b/" leads to "a/b/<name>", and an empty path to the bare
    // name without a leading slash.
    const StorageObject object{.Bucket = settings.Bucket, .Name = path::Join(settings.Path, RandomFileName(imagePath))};
    const googleauth::Credentials credentials = TRY(FindCredentials(ctx));
    TRY(UploadFile(ctx, StorageClient(credentials, clock, transport), imagePath, object));
    if (!settings.EnableSignedURLs) {
      return object.PublicURL();
    }

    log.Debug("Signing GCS URL");
    // Credentials from a key file are used again for signing. The default ones are looked up a
    // second time, with an error text of their own. By now the object is stored, so a failure from
    // here on leaves it in the bucket.
    if (!settings.KeyFile.empty()) {
      return Sign(object, credentials);
    }
    return Sign(object, TRY_OR(googleauth::FindDefaultCredentials(ctx),
                               errors::Format("failed to find default Google credentials: %w", error)));
  }

 private:
  Result<googleauth::Credentials> FindCredentials(const Context& ctx) const {
    if (settings.KeyFile.empty()) {
      log.Debug("Creating GCS client with default application credentials");
      return googleauth::FindDefaultCredentials(ctx);
    }
    // This log record has the path alone, without a key before it.
    const text::Arg keyFile[] = {settings.KeyFile};
    log.Write(log::Level::Debug, "Opening key file ", keyFile);
    const std::string content = TRY(os::ReadFile(settings.KeyFile));
    log.Debug("Creating Google credentials from JSON");
    googleauth::Credentials credentials = TRY(googleauth::ParseKeyFile(content));
    log.Debug("Creating GCS client");
    return credentials;
  }

  Result<> UploadFile(const Context& ctx, const StorageClient& client, std::string_view imagePath,
                      const StorageObject& object) const {
    log.Debug("Opening image file", "path", imagePath);
    os::File file = TRY(os::File::Open(imagePath));
    // Decides the access list below: "publicRead" for a plain URL, or none, so that the bucket's
    // default applies and the signature grants the access.
    const bool isPublic = !settings.EnableSignedURLs;
    log.Debug("Uploading to GCS bucket using SDK", "bucket", object.Bucket, "key", object.Name, "public", isPublic);

    // Wraps errors from reading the image, getting the token and writing. Opening the file comes
    // earlier, so its error is returned without the name of the object.
    const auto failure = [&](const Error& cause) {
      return errors::Format("failed to upload to gs://%s/%s: %w", object.Bucket, object.Name, cause);
    };
    std::string image = TRY_OR(imguploader::ReadAndClose(std::move(file), log), failure(error));
    TRY_OR(client.Write(ctx, object, std::move(image), isPublic ? "publicRead" : ""), failure(error));
    return {};
  }

  Result<std::string> Sign(const StorageObject& object, const googleauth::Credentials& credentials) const {
    // Signing needs the private key itself, which other kinds of credentials do not hold, even
    // where they suffice for the upload.
    const auto* signer = std::get_if<googleauth::ServiceAccount>(&credentials);
    if (signer == nullptr) {
      return errors::New("signing a URL takes the key file of a service account");
    }
    return object.SignedURL(*signer, clock.Now(), settings.SignedURLExpiration);
  }

  const Settings settings;
  const tasks::Clock& clock;
  const http::Sender transport;
  const log::Logger log = log::New("gcsuploader");
};

}  // namespace

Result<std::unique_ptr<imguploader::ImageUploader>> NewUploader(Settings settings, const tasks::Clock& clock,
                                                                http::Sender transport) {
  // A default-constructed Settings has an expiration of zero and is refused here, so callers must
  // fill it in. The upper limit is left to the signing.
  if (settings.SignedURLExpiration <= Duration::zero()) {
    return errors::Format("invalid signed URL expiration: %q", FormatDuration(settings.SignedURLExpiration));
  }
  return std::make_unique<Uploader>(std::move(settings), clock, std::move(transport));
}

}  // namespace lumeris::gcs
