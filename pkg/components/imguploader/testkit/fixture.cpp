#include "pkg/components/imguploader/testkit/fixture.h"

#include "base/crypto/random.h"
#include "base/http/client.h"
#include "base/http/transport.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::imguploader::testkit {

UploaderTest::UploaderTest()
    : image("\x89PNG\r\n\x1A\n" + crypto::RandomBytes(300'000)), clock(tasks::Clock::System().Now()) {}

UploaderTest::~UploaderTest() {
  while (!environment.empty()) {
    environment.pop_back();
  }
}

Result<std::unique_ptr<ImageUploader>> UploaderTest::NewUploader(std::string_view provider,
                                                                 std::string_view keys) const {
  const std::string settings = text::Format("[external_image_storage]\nprovider = %s\n[external_image_storage.%s]\n%s",
                                            provider, provider, keys);
  return NewImageUploader(lumeris::testkit::LoadCfg(settings), clock, transport);
}

void UploaderTest::LeadTo(int port) {
  transport = http::RoundTripperFunc(
      [port, direct = http::NewTransport({.Proxy = nullptr, .DisableKeepAlives = true})](http::Request request) {
        request.Host = request.URL.Host;
        request.URL.Scheme = "http";
        request.URL.Host = text::Format("127.0.0.1:%d", port);
        return direct->RoundTrip(std::move(request));
      });
}

void UploaderTest::ExpectServesImage(std::string_view url, std::string_view contentType) const {
  const http::Response response = MUST(http::Client{.Transport = transport}.Get(Context::Background(), url));
  EXPECT_EQ(response.StatusCode, http::StatusOK) << url;
  EXPECT_EQ(response.Header.Get("Content-Type"), contentType) << url;
  EXPECT_TRUE(MUST(io::ReadAll(*response.Body)) == image) << url;
}

void UploaderTest::SetEnv(std::string name, std::optional<std::string> value) {
  environment.emplace_back(std::move(name), value);
}

}  // namespace lumeris::imguploader::testkit
