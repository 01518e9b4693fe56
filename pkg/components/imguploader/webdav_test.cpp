#include "base/http/testkit/calls.h"
#include "base/http/testkit/nginx.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/components/imguploader/testkit/fixture.h"

namespace lumeris::imguploader {
namespace {

using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

/// Anybody may read below /pictures, and only "ann" may write. /moved redirects there.
constexpr std::string_view NginxSettings = R"(
types { image/png png; }
server {
  listen %s;
  location /pictures/ {
    root .;
    dav_methods PUT;
    create_full_put_path on;
    limit_except GET { auth_basic "pictures"; auth_basic_user_file users; }
  }
  location /moved/ { rewrite ^/moved/(.*) /pictures/$1 permanent; }
})";

class WebdavTest : public testkit::UploaderTest {
 protected:
  Result<std::string> Upload(std::string_view keys) const {
    return MUST(NewUploader("webdav", keys))->Upload({}, imagePath);
  }

  std::shared_ptr<http::testkit::FakeTransport> AnswerWith(int status) {
    const auto peer = std::make_shared<http::testkit::FakeTransport>();
    peer->Status = status;
    transport = peer;
    return peer;
  }
};

TEST_F(WebdavTest, AnImageReachesNginxAndComesBack) {
  const std::string address = text::Format("127.0.0.1:%d", lumeris::testkit::FreePort());
  folder.Write("users", "ann:{PLAIN}open sesame\n");
  const http::testkit::Nginx nginx(folder, text::Format(NginxSettings, address));

  const std::string login = "\nusername = ann\npassword = open sesame";
  for (const std::string& keys : {"url = http://" + address + "/pictures/a%20b" + login,
                                  "url = http://" + address + "/pictures//x/../a b/" + login,
                                  "url = http://ann:open%20sesame@" + address + "/pictures/a%20b"}) {
    const std::string url = MUST(Upload(keys));
    EXPECT_THAT(url, MatchesRegex("http://" + address + R"(/pictures/a%20b/[0-9A-Za-z]{20}\.png)"));
    ExpectServesImage(url);
  }
  EXPECT_EQ(MUST(os::ReadDirectory(folder / "pictures/a b")).size(), 3);

  EXPECT_FAILS(Upload("url = http://" + address + "/pictures\nusername = ann\npassword = wrong"),
               MatchesRegex("failed to upload image, statuscode: 401, body: .*Authorization Required.*"));
  EXPECT_FAILS(Upload("url = http://" + address + "/moved" + login), HasSubstr("failed to upload image"));
}

TEST_F(WebdavTest, HandsOutThePublicURL) {
  SetEnv("PICTURES_HOST", "cdn.test");
  const auto peer = AnswerWith(201);
  const std::pair<std::string, std::string> cases[] = {
      {"https://${PICTURES_HOST}/${file}/view?name=${file}", "https://cdn.test/FILE/view?name=FILE"},
      {"https://cdn.test", "https://cdn.test/FILE"},
      {"https://cdn.test/a//b/?key=1", "https://cdn.test/a/b/FILE?key=1"},
  };
  for (const auto& [publicURL, want] : cases) {
    const std::string url = MUST(Upload("url = https://dav.test\npublic_url = " + publicURL));
    EXPECT_EQ(url, text::ReplaceAll(want, "FILE", path::Base(peer->Requests.back().URL.Path)));
  }
  EXPECT_FAILS(Upload("url = https://dav.test\npublic_url = https://cdn.test/%zz"), HasSubstr("%zz"));
}

TEST_F(WebdavTest, OnlyCreatedCountsAsStored) {
  for (const int status : {200, 204, 507}) {
    AnswerWith(status)->Body = "so be it";
    EXPECT_FAILS(Upload("url = https://dav.test"),
                 text::Format("failed to upload image, statuscode: %d, body: so be it", status));
  }
}

TEST_F(WebdavTest, ALongRefusalIsCutOff) {
  const std::string mebibyte(size_t{1} << 20, 'x');
  AnswerWith(500)->Body = mebibyte + "more";
  const std::string failure = lumeris::testkit::ErrorText(Upload("url = https://dav.test"));
  EXPECT_TRUE(failure == "failed to upload image, statuscode: 500, body: " + mebibyte) << failure.size();
}

TEST_F(WebdavTest, APasswordGoesOnlyWithAUserAndIntoNoError) {
  const auto peer = AnswerWith(201);
  ASSERT_OK(Upload("url = https://dav.test\npassword = sesame"));
  EXPECT_FALSE(peer->Requests.back().Header.Has("Authorization"));
  ASSERT_OK(Upload("url = https://dav.test\nusername = ann"));
  EXPECT_EQ(peer->Requests.back().BasicAuth(), (http::Credentials{"ann", ""}));

  peer->Failure = errors::New("unreachable");
  for (const std::string url : {"https://ann:sesame@dav.test", "https://ann:sesame@dav.test/%zz"}) {
    EXPECT_FAILS(Upload("url = " + url), Not(HasSubstr("sesame")));
  }
}

}  // namespace
}  // namespace lumeris::imguploader
