/*
 * Uploads an image to Amazon S3, or to a store that speaks its protocol, and returns the object's
 * plain URL. An upload makes a random key, reads the file, works out the address, finds
 * credentials, then signs and sends one PUT. The address is both where the object is written and
 * what the caller receives, so readers depend on the access list sent along with it. Also splits a
 * bucket URL into region and bucket for configurations that give only that.
 */
#include "pkg/components/imguploader/s3.h"

#include "base/http/client.h"
#include "base/os/environment.h"
#include "base/regex/regex.h"
#include "base/tasks/clock.h"
#include "base/url/strict_escape.h"
#include "base/xml/xml.h"
#include "pkg/components/imguploader/transfer.h"
#include "pkg/infra/log/log.h"
#include "pkg/util/encoding.h"
#include "plugin-sdk/aws/sigv4/credentials.h"

namespace lumeris::imguploader {
namespace {

constexpr size_t NameLength = 20;
constexpr std::string_view DefaultRegion = "us-east-1";

// The order is the precedence: keys from the settings, then the environment, a web identity, and
// last the role of the container or the machine. ECS sets the variable tested here for its
// containers. The chain is built anew for an upload, so changes in the environment are noticed.
sigv4::CredentialSource CredentialChain(const S3Settings& settings) {
  const bool inContainer = !os::GetEnv("AWS_CONTAINER_CREDENTIALS_RELATIVE_URI").empty();
  return sigv4::ChainCredentials({
      sigv4::StaticCredentials({.AccessKey = settings.AccessKey, .SecretKey = settings.SecretKey}),
      sigv4::EnvironmentCredentials(),
      // The token service of the place where we run: the bucket's region need not be one of Amazon's.
      sigv4::WebIdentityCredentials(os::GetEnv("AWS_REGION")),
      inContainer ? sigv4::ContainerRoleCredentials() : sigv4::InstanceRoleCredentials(),
  });
}

std::string EndpointURL(const S3Settings& settings) {
  if (!settings.Endpoint.empty()) {
    return settings.Endpoint.contains("://") ? settings.Endpoint : "https://" + settings.Endpoint;
  }
  if (settings.Region == DefaultRegion) {
    return "https://s3.amazonaws.com";
  }
  return text::Format("https://s3.%s.amazonaws.com%s", settings.Region,
                      settings.Region.starts_with("cn-") ? ".cn" : "");
}

/// Old buckets have names that no host can have, and the service's wildcard certificate covers only one label.
bool FitsIntoHost(std::string_view bucket, const url::URL& endpoint) {
  // Allows 3 to 63 characters: one at either end and 1 to 61 between. "My_Bucket" fails for its
  // capitals and underscore; "my.bucket" passes, but over https its dot would add a second label.
  static const auto hostName = regex::Regex::MustCompile("[a-z0-9][a-z0-9.-]{1,61}[a-z0-9]");
  return hostName.MatchesWhole(bucket) && !(endpoint.Scheme == "https" && bucket.contains('.'));
}

Result<url::URL> ObjectURL(const S3Settings& settings, std::string_view key) {
  // Otherwise the first element of the key would be taken for the bucket.
  if (settings.Bucket.empty()) {
    return errors::New("the name of the S3 bucket is empty");
  }
  url::URL endpoint = TRY(url::Parse(EndpointURL(settings)));
  if (settings.PathStyleAccess || !FitsIntoHost(settings.Bucket, endpoint)) {
    return endpoint.JoinPath(url::StrictEscapePath(text::Concat(settings.Bucket, "/", key)));
  }
  endpoint.Host = text::Concat(settings.Bucket, ".", endpoint.Host);
  return endpoint.JoinPath(url::StrictEscapePath(key));
}

/// Takes only the code and the message, for the rest of the document can repeat the session's token.
Result<> CheckStored(const http::Response& response) {
  if (IsAccepted(response)) {
    return {};
  }
  // A body that is not XML becomes an empty element, whose name is not "Error", so the status
  // alone is reported.
  const xml::Element refusal = xml::Parse(TRY(ReadRefusal(response))).Or({});
  if (refusal.Name != "Error") {
    return errors::Format("S3 answered %s", response.Status);
  }
  return errors::Format("S3 answered %s: %s: %s", response.Status, refusal.ChildText("Code"),
                        refusal.ChildText("Message"));
}

class S3Uploader final : public ImageUploader {
 public:
  S3Uploader(S3Settings settings, const tasks::Clock& clock, http::Sender transport)
      : settings(std::move(settings)),
        clock(clock),
        client{.Transport = std::move(transport), .FollowRedirects = false} {}

  Result<std::string> Upload(const Context& ctx, std::string_view imagePath) const override {
    // The path already ends with a slash unless it is empty, which ReadS3 sees to. The fixed
    // ".png" agrees with the content type that Put declares.
    const std::string key = text::Concat(settings.Path, util::GetRandomString(NameLength), ".png");
    log.Debug("Uploading image to s3.", "bucket", settings.Bucket, "path", key);
    // Reading comes before the search for credentials and the request, so a missing file fails
    // without any traffic.
    std::string image = TRY(ReadAndClose(TRY(os::File::Open(imagePath)), log));
    const std::string location = TRY(ObjectURL(settings, key)).String();
    TRY(Put(ctx, location, std::move(image)));
    return location;
  }

 private:
  Result<> Put(const Context& ctx, std::string_view location, std::string image) const {
    const sigv4::Credentials credentials = TRY(CredentialChain(settings)(ctx));
    http::Request request = TRY(http::NewRequest(ctx, "PUT", location));
    request.Header.Set("Content-Type", "image/png");
    request.Header.Set("X-Amz-Acl", settings.ACL);
    // The signature covers the headers and the content. It must therefore follow the headers set
    // above, which may not change afterwards, and precede the move of the image into the body.
    TRY(sigv4::Sign(request, image, credentials, {.Service = "s3", .Region = settings.Region, .At = clock.Now()}));
    request.SetBody(std::move(image));
    return CheckStored(TRY(client.Do(std::move(request))));
  }

  const S3Settings settings;
  const tasks::Clock& clock;
  const http::Client client;
  const log::Logger log = log::New("s3uploader");
};

}  // namespace

std::unique_ptr<ImageUploader> NewS3Uploader(S3Settings settings, const tasks::Clock& clock, http::Sender transport) {
  return std::make_unique<S3Uploader>(std::move(settings), clock, std::move(transport));
}

Result<S3Info> GetRegionAndBucketFromUrl(std::string_view bucketURL) {
  static const regex::Regex styles[] = {
      regex::Regex::MustCompile(R"(https?://(?P<bucket>.*)\.s3(?:-(?P<region>[^.]+))?\.amazonaws\.com/?)"),
      regex::Regex::MustCompile(R"(https?://s3(?:-(?P<region>[^.]+))?\.amazonaws\.com/(?P<bucket>.*))"),
  };
  for (const regex::Regex& style : styles) {
    if (const std::optional<regex::Match> match = style.Find(bucketURL)) {
      const std::string_view region = match->Named("region");
      // A URL without a region means us-east-1, so the second example above yields "us-east-1" and
      // "pictures".
      return S3Info{.Region = std::string(region.empty() ? DefaultRegion : region),
                    .Bucket = std::string(match->Named("bucket"))};
    }
  }
  return errors::New("could not find bucket setting for image.uploader.s3");
}

}  // namespace lumeris::imguploader
