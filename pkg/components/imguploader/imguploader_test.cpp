/*
 * Checks how a configured provider name becomes an uploader, and what the uploaders have in common
 * when things go wrong. No store is involved: the cases end while the settings are read, at the
 * local file, or in a transport made up by the test. The fixture supplies the clock, a folder, a
 * picture and a helper that builds an uploader from a provider and its keys.
 */
#include "pkg/components/imguploader/imguploader.h"

#include "base/os/error.h"
#include "pkg/components/imguploader/testkit/fixture.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::imguploader {
namespace {

using ImageUploaderTest = testkit::UploaderTest;

TEST_F(ImageUploaderTest, WithoutAKnownProviderNothingIsPublished) {
  const lumeris::testkit::LogCapture capture;
  for (const std::string_view provider : {"", "S3"}) {
    EXPECT_EQ(MUST(MUST(NewUploader(provider, ""))->Upload({}, imagePath)), "");
  }
  // Two providers were tried but one record is expected, since an empty name is not worth an
  // error.
  const auto records = capture.Find("The external image storage configuration is invalid");
  ASSERT_EQ(records.size(), 1);
  EXPECT_EQ(records[0].at("logger"), "imguploader");
  EXPECT_EQ(records[0].at("level"), "error");
  EXPECT_EQ(records[0].at("unsupported provider"), "S3");
}

// The picture's path does not exist, which shows that the local uploader uses the name alone. The
// configured root has no final slash, yet the URL has one before "public".
TEST_F(ImageUploaderTest, TheLocalOneNamesTheServersOwnFolder) {
  const setting::Cfg cfg = lumeris::testkit::LoadCfg(
      "[server]\nroot_url = https://example.org/console\n[external_image_storage]\nprovider = local");
  EXPECT_EQ(MUST(MUST(NewImageUploader(cfg, clock))->Upload({}, "/any/where/abc.png")),
            "https://example.org/console/public/img/attachments/abc.png");
}

// The S3 case has a bucket but no region, so its error comes from the attempt to read both from an
// absent `bucket_url`. The negative duration passes the parser and is quoted in normal form: -90m
// as "-1h30m0s".
TEST_F(ImageUploaderTest, RefusesUnusableSettings) {
  const struct {
    std::string_view Provider, Keys;
    std::string Want;
  } cases[] = {
      {"s3", "bucket = pictures", "could not find bucket setting for image.uploader.s3"},
      {"webdav", "public_url = https://example.org", "could not find URL key for image.uploader.webdav"},
      {"gcs", "signed_url_expiration = 0s", R"(invalid signed URL expiration: "0s")"},
      {"gcs", "signed_url_expiration = -90m", R"(invalid signed URL expiration: "-1h30m0s")"},
  };
  for (const auto& [provider, keys, want] : cases) {
    EXPECT_FAILS(NewUploader(provider, keys), want);
  }
  EXPECT_FAILS(NewUploader("gcs", "signed_url_expiration = 7d"), testing::HasSubstr(R"(unknown unit "d")"));

  // An empty configuration has none of the sections, so the readers must fail instead of going on
  // with blank settings.
  for (const std::string provider : {"s3", "gcs", "webdav", "azure_blob"}) {
    setting::Cfg cfg;
    cfg.ImageUploadProvider = provider;
    EXPECT_FAILS(NewImageUploader(cfg, clock),
                 R"(section "external_image_storage.)" + provider + R"(" does not exist)");
  }
}

TEST_F(ImageUploaderTest, AMissingFileOrTheEndOfTheContextFailsTheUpload) {
  const struct {
    std::string_view Provider, Keys;
  } cases[] = {
      {"s3", "bucket = pictures\nregion = eu-west-1\naccess_key = a\nsecret_key = s"},
      {"webdav", "url = https://dav.test"},
      {"azure_blob", "account_name = console\ncontainer_name = pictures"},
  };
  for (const auto& [provider, keys] : cases) {
    const CancelScope scope = Context::Background().WithCancel();
    // Ends the context in the middle of the request. The check then fails only if the request
    // carries the caller's context; otherwise the second error gives it away.
    transport = http::RoundTripperFunc([&](http::Request request) -> Result<http::Response> {
      scope.Cancel();
      TRY(request.Context.Check());
      return errors::New("sent under another context");
    });
    const auto uploader = MUST(NewUploader(provider, keys));
    // Comes first, while the context is still alive. It also shows that the file is opened before
    // anything is sent, as the transport would have answered with ErrCanceled.
    EXPECT_FAILS(uploader->Upload(scope, folder / "missing.png"), os::ErrNotExist) << provider;
    EXPECT_FAILS(uploader->Upload(scope, imagePath), ErrCanceled) << provider;
  }
}

}  // namespace
}  // namespace lumeris::imguploader
