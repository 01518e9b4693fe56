#include "launch-service/ujrw/ujrw_executor.h"

#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "launch-service/testkit/ardentix_server.h"
#include "launch-service/ujrw/coded_error.h"

namespace lumeris::ujrw {
namespace {

using testing::HasSubstr;

class UjrwExecutorTest : public testing::Test {
 protected:
  /// The error with its code, and with "URL" for the address.
  std::string FailureAt(const std::string& server) {
    const Result<UjrwList> list = UjrwExecutor(client, log, {.Url = server, .Token = "token"}).GetStorageList({});
    return list ? "" : text::Format("%d %s", CodeOf(list.Err()), text::ReplaceAll(list.Err().Text(), server, "URL"));
  }

  launch_service::testkit::ArdentixServer server;
  const http::Client client{.FollowRedirects = false};
  io::StringWriter output;
  const linelog::LineWriter log{output};
};

TEST_F(UjrwExecutorTest, TakesOnly200ForASuccess) {
  const std::string unavailable = "500 internal server error occurred while accessing URL/Skerrow/v1/objects/Morvelt";
  const struct {
    int Status;
    std::string Body;
    std::string Want;
  } cases[] = {
      {200, R"({"items":[{"instanceName":"i"}],"x":1})", ""},
      {200, "null", ""},
      {200, "<html>", "500 ujrw returns invalid data."},
      {200, "", "500 ujrw returns invalid data."},
      {500, "{}", unavailable},
      {503, "{}", unavailable},
      {201, "100%s", "500 unexpected error occurred. status code: 201. response body: 100%s"},
      {401, "no", "500 unexpected error occurred. status code: 401. response body: no"},
      {302, "", "500 failed to access URL/Skerrow/v1/objects/Morvelt."},
  };
  for (const auto& [status, body, want] : cases) {
    server.Override(status, body);
    EXPECT_EQ(FailureAt(server.URL()), want) << status << " " << body;
  }
  EXPECT_EQ(FailureAt(text::Format("http://127.0.0.1:%d", testkit::FreePort())), unavailable);
  EXPECT_EQ(FailureAt("http://[bad"), unavailable);
  EXPECT_EQ(FailureAt("relative"), unavailable);
}

TEST_F(UjrwExecutorTest, LogsItsCalls) {
  const std::string url = server.URL() + "/v1/DbQuery/actions/dbapi?action=query&dataset=defaultDs&processSync=true";
  EXPECT_FALSE(UjrwExecutor(client, log, {.Url = server.URL(), .Token = "other"}).ExecuteOstrelQuery({}, "{}"));
  EXPECT_THAT(output.Text, HasSubstr(text::Format("[INFO]  started to access %s with request body {}\n", url)));
  EXPECT_THAT(output.Text, HasSubstr(text::Format(
                               "[ERROR] failed to access %s with request body {} and error message was unexpected "
                               "error occurred. status code: 401. response body: {}\n",
                               url)));
}

TEST_F(UjrwExecutorTest, LogsWhyAServerIsUnavailable) {
  const std::string down = text::Format("127.0.0.1:%d", testkit::FreePort());
  const std::string path = "/Skerrow/v1/objects/Morvelt";
  server.Override(503, "");
  const std::pair<std::string, std::string> cases[] = {
      {server.URL(), "503 Service Unavailable"},
      {"http://" + down,
       text::Format(R"(GET "http://%s%s": dial tcp %s: connect: connection refused)", down, path, down)},
  };
  for (const auto& [url, reason] : cases) {
    FailureAt(url);
    EXPECT_THAT(output.Text,
                HasSubstr(text::Format("[ERROR] failed to access %s%s. raw error message: %s\n", url, path, reason)));
  }

  output.Text.clear();
  const CancelScope callerLeft = Context().WithCancel();
  callerLeft.Cancel();
  EXPECT_FALSE(UjrwExecutor(client, log, {.Url = server.URL(), .Token = "token"}).GetStorageList(callerLeft));
  EXPECT_THAT(output.Text, testing::Not(HasSubstr("[ERROR]")));
}

TEST(ShownURL, HidesPasswordsAndNothingElse) {
  const std::pair<std::string, std::string> cases[] = {
      {"https://ann:s3cret@host:8443/a%2Fb?c=d@e", "https://ann:xxxxx@host:8443/a%2Fb?c=d@e"},
      {"https://ann:100%@host/a", "host/a"},
      {"HTTPS://ann@host/a b", "HTTPS://ann@host/a b"},
      {"https://[host/a", "https://[host/a"},
  };
  for (const auto& [url, shown] : cases) {
    EXPECT_EQ(ShownURL(url), shown);
  }
}

TEST_F(UjrwExecutorTest, SignsInByNameWithoutAToken) {
  server.Override([](http::ResponseWriter& writer, http::Request& request, std::string_view) {
    writer.WriteHeader(request.BasicAuth() == http::Credentials{"ann", "s3cret"} ? 200 : 401);
    writer.Write("{}").Ignore();
  });
  const UjrwInfo byName{.Url = server.URL(), .Username = "ann", .Password = "s3cret"};
  EXPECT_OK(UjrwExecutor(client, log, byName).GetStorageList({}));
}

}  // namespace
}  // namespace lumeris::ujrw
