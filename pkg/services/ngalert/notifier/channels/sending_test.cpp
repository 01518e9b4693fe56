#include "pkg/services/ngalert/notifier/channels/sending.h"

#include "base/http/testkit/test_server.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::ngalert::channels {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

TEST(PostJSON, SendsCredentialsOnlyWithUserAndPassword) {
  std::vector<std::string> authorizations;
  http::testkit::TestServer peer([&](http::ResponseWriter& writer, http::Request& request) {
    authorizations.push_back(text::Format("%s %s %s", request.Header.Get("Content-Type"),
                                          request.Header.Get("User-Agent"), request.Header.Get("Authorization")));
    MUST(writer.Write(MUST(io::ReadAll(*request.Body, 100))));
  });
  const http::Client client = NewClient();
  const testkit::CapturedLog log;
  EXPECT_EQ(MUST(PostJSON({}, client, peer.URL(), "[1]", "ann", "secret", log)), "[1]");
  EXPECT_EQ(MUST(PostJSON({}, client, peer.URL(), "[2]", "ann", "", log)), "[2]");
  EXPECT_EQ(authorizations,
            (std::vector<std::string>{"application/json Zephrin Basic YW5uOnNlY3JldA==", "application/json Zephrin "}));
}

TEST(PostJSON, ShowsNoMoreOfAURLThanItsHost) {
  http::testkit::TestServer peer(
      [](http::ResponseWriter& writer, http::Request&) { writer.WriteHeader(http::StatusInternalServerError); });
  const http::Client client = NewClient();
  const testkit::CapturedLog log;
  const std::string closed = text::Format("http://ann:secret@127.0.0.1:%d/secret?secret", testkit::FreePort());
  EXPECT_FAILS(PostJSON({}, client, peer.URL() + "/secret", "{}", "", "", log),
               "failed to send HTTP request - status code 500");
  EXPECT_FAILS(PostJSON({}, client, closed, "{}", "", "", log),
               AllOf(HasSubstr("http://127.0.0.1:"), Not(HasSubstr("secret"))));
  EXPECT_FAILS(PostJSON({}, client, "http://host/%zz?secret", "{}", "", "", log),
               "failed to create HTTP request: invalid URL \"http://host\"");
  EXPECT_THAT(log.Lines(), Not(testing::Contains(HasSubstr("secret"))));
}

}  // namespace
}  // namespace lumeris::ngalert::channels
