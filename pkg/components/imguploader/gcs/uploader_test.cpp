/*
 * Runs the Google Cloud Storage uploader against a local Python process that plays Google's part,
 * for tokens, metadata and storage alike. The fixture writes a service account key, starts that
 * process with it and clears the environment of other credentials. Tests then build an uploader
 * from configuration text, upload a picture and fetch it back through the returned URL. Signed
 * URLs are also compared, character by character, with those from a Node script given the same
 * key, name, time and lifetime.
 */
#include "base/http/client.h"
#include "base/json/json.h"
#include "base/net/testkit/certificates.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/components/imguploader/testkit/fixture.h"
#include "pkg/infra/log/testkit/capture.h"
#include "plugin-sdk/google/googleauth/credentials.h"

namespace lumeris::gcs {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

const std::string TestData = "pkg/components/imguploader/gcs/testdata/";
// The line breaks at both ends let it stand between other keys in the configuration text.
const std::string Signed = "\nenable_signed_urls = true\n";

class GCSTest : public imguploader::testkit::UploaderTest {
 protected:
  // The body runs after the members are set up, so the peer process has been started by now;
  // waiting for its output keeps the tests from sending too early. HOME and the two variables are
  // where default credentials are looked for. The metadata address gets a free port of its own,
  // apart from the peer's, so that the lookup finds nothing until a test changes it.
  GCSTest() {
    SetEnv("HOME", folder.Path());
    SetEnv("GOOGLE_APPLICATION_CREDENTIALS", std::nullopt);
    SetEnv("GCE_METADATA_HOST", text::Format("127.0.0.1:%d", testkit::FreePort()));
    google.AwaitOutput("listening");
    LeadTo(port);
  }

  /// Writes a key file with a new key for the same account.
  std::string WriteKeyFile(std::string_view name) const {
    // The token address points to the local peer, so trading the key for a token stays on this
    // machine.
    const json::Value content =
        json::Value::Object({{"type", "service_account"},
                             {"client_email", "console@project.iam.gserviceaccount.com"},
                             {"private_key", net::testkit::Authority().Issue({.RSA = true}).Key},
                             {"token_uri", text::Format("http://127.0.0.1:%d/token", port)}});
    return folder.Write(name, MUST(json::Marshal(content)));
  }

  /// `keys` may override the bucket and the key file.
  Result<std::string> Upload(std::string_view keys, std::string_view path, const Context& ctx = {}) const {
    // `keys` comes last because the later of two equal keys wins. The result is that of the upload
    // itself, not of building the uploader.
    return MUST(NewUploader("gcs", text::Concat("bucket = pictures\nkey_file = ", keyFile, "\n", keys)))
        ->Upload(ctx, path);
  }

  // The order of these members matters: the key file contains the port, and the process is started
  // with both.
  const int port = testkit::FreePort();
  const std::string keyFile = WriteKeyFile("key.json");
  testkit::Process google{{{"/usr/bin/python3", "-B", TestData + "google_peer.py", std::to_string(port), keyFile}}};
};

// The cases cover a path that needs tidying, a folder with characters that need escaping ("a b?"
// becomes "a%20b%3F"), and extensions taken from the last element alone.
TEST_F(GCSTest, APublicImageComesBack) {
  const struct {
    std::string Path, File, WantFolder, WantExtension;
  } cases[] = {
      {"", "panel.jpeg", "", "jpeg"},
      {"a//b/", "v1.2/panel", "a/b/", "png"},
      {"a b?", "panel.tar.gz", "a%20b%3F/", "gz"},
  };
  for (const auto& [path, file, wantFolder, wantExtension] : cases) {
    const std::string url = MUST(Upload("path = " + path, folder.Write(file, image)));
    EXPECT_THAT(url, MatchesRegex(R"(https://storage\.googleapis\.com/pictures/)" + wantFolder +
                                  R"([0-9A-Za-z]{20}\.)" + wantExtension));
    ExpectServesImage(url);
  }
}

// Without a configured expiration the default of seven days shows as 604800 seconds; 1h30m shows
// as 5400. The second path is full of characters on which escaping rules tend to differ.
TEST_F(GCSTest, APrivateImageComesBackUnderTheURLThatGooglesClientSigns) {
  const struct {
    std::string Keys, Seconds;
  } cases[] = {{"", "604800"}, {"signed_url_expiration = 1h30m\npath = a b/ü+(1)*@~", "5400"}};
  for (const auto& [keys, seconds] : cases) {
    const std::string url = MUST(Upload(Signed + keys, imagePath));
    ExpectServesImage(url);
    // Without its query the same URL is refused, which shows that the object was not stored as
    // public.
    EXPECT_EQ(MUST(http::Client{.Transport = transport}.Get({}, text::Cut(url, "?").Before)).StatusCode, 403);

    const std::string name(text::TrimPrefix(MUST(url::Parse(url)).Path, "/pictures/"));
    // Read after the upload, so the comparison relies on the test's clock still showing the same
    // second.
    const std::string start = std::to_string(clock.Now().Unix());
    EXPECT_EQ(url, testkit::Run(
                       {{"node", "--no-warnings", TestData + "sign_url.js", keyFile, "pictures", name, start, seconds}})
                       .Output);
  }
  // One second over the limit is still a positive duration, so the uploader is built and the error
  // comes from signing.
  EXPECT_FAILS(Upload(Signed + "signed_url_expiration = 168h1s", imagePath), HasSubstr("seven days"));
}

// Goes through the sources in turn: none at all, then the metadata server, whose credentials can
// upload but not sign, then a key file named by the environment, which can do both. Changing the
// environment between uploads works because credentials are looked up anew.
TEST_F(GCSTest, WithoutAKeyFileTheDefaultCredentialsServe) {
  const std::string noKeyFile = "key_file =";
  EXPECT_FAILS(Upload(noKeyFile, imagePath), googleauth::ErrNoDefaultCredentials);

  SetEnv("GCE_METADATA_HOST", text::Format("127.0.0.1:%d", port));
  ExpectServesImage(MUST(Upload(noKeyFile, imagePath)));
  EXPECT_FAILS(Upload(Signed + noKeyFile, imagePath), "signing a URL takes the key file of a service account");

  SetEnv("GOOGLE_APPLICATION_CREDENTIALS", keyFile);
  ExpectServesImage(MUST(Upload(Signed + noKeyFile, imagePath)));
}

// Errors from the key file or from opening the image come back as they are, and later ones begin
// with the object's address. A directory belongs to the second kind, since it can be opened but
// not read.
TEST_F(GCSTest, FailuresSayWhatWentWrong) {
  const std::string failed = "failed to upload to gs://pictures/";
  const struct {
    std::string Keys, Path;
    testing::Matcher<std::string> Want;
  } cases[] = {
      {"bucket = missing\npath = a", imagePath,
       MatchesRegex(
           R"(failed to upload to gs://missing/a/\w{20}\.jpeg: 404 Not Found: The specified bucket does not exist\.)")},
      {"key_file = " + WriteKeyFile("revoked.json"), imagePath, AllOf(StartsWith(failed), HasSubstr("invalid_grant"))},
      {"key_file = " + folder / "missing.json", imagePath, StartsWith("open " + folder / "missing.json")},
      {"key_file = " + imagePath, imagePath, HasSubstr("not a JSON object")},
      {"", folder / "missing.png", StartsWith("open " + folder / "missing.png")},
      {"", folder.Path(), AllOf(StartsWith(failed), HasSubstr("is a directory"))},
  };
  for (const auto& [keys, path, want] : cases) {
    EXPECT_FAILS(Upload(keys, path), want);
  }

  const CancelScope ended = Context::Background().WithCancel();
  ended.Cancel();
  EXPECT_FAILS(Upload("", imagePath, ended), ErrCanceled);
}

// Uses signed URLs so that the signing step is logged too. Matching the key file's record first
// also proves that lines were captured, as the check on each line would pass on an empty log.
TEST_F(GCSTest, TheLogNamesTheKeyFileButShowsNoSecret) {
  const testkit::LogCapture capture;
  ASSERT_OK(Upload(Signed, imagePath));
  EXPECT_THAT(capture.Lines(), testing::Contains(AllOf(HasSubstr(R"(msg="Opening key file ")"), HasSubstr(keyFile))));
  EXPECT_THAT(capture.Lines(), testing::Each(testing::Not(testing::ContainsRegex("PRIVATE KEY|granted|Signature"))));
}

}  // namespace
}  // namespace lumeris::gcs
