#include "pkg/services/notifications/notificationsimpl/webhook.h"

#include "base/http/testkit/raw_server.h"
#include "base/http/testkit/test_server.h"
#include "base/tasks/group.h"
#include "base/tasks/queue.h"
#include "base/tasks/wait.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/numbers.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/log/testkit/capture.h"

namespace lumeris::notifications {
namespace {

using testing::HasSubstr;
using testing::Not;

class Webhooks : public testing::Test {
 protected:
  Result<> Send(const Webhook& webhook, const Context& ctx = {}) const {
    return SendWebRequestSync(ctx, client, log::New("notifications"), webhook);
  }

  std::string Answering(int status) const { return text::Format("%s/secret?status=%d", peer.URL(), status); }

  void Serve(http::ResponseWriter& writer, http::Request& request) {
    const std::string body = request.Body ? MUST(io::ReadAll(*request.Body)) : "";
    const http::Header& header = request.Header;
    seen.Offer(text::Format("%s|%s|%s|%s|%s", request.Method, header.Get("Content-Type"), header.Get("User-Agent"),
                            header.Get("Authorization"), body));
    writer.WriteHeader(static_cast<int>(text::ParseIntClamped(request.URL.Query().Get("status"))));
    writer.Write("answer").Ignore();
  }

  const testkit::LogCapture capture;
  const http::Client client = NewWebhookClient();
  tasks::Queue<std::string> seen{100};
  const http::testkit::TestServer peer{std::bind_front(&Webhooks::Serve, this)};
};

TEST_F(Webhooks, SendWhatTheCommandSays) {
  const std::string url = Answering(204);
  const std::pair<Webhook, std::string> cases[] = {
      {{.Url = url, .Body = "{}"}, "POST|application/json|Zephrin||{}"},
      {{.Url = url, .User = "a", .Password = "b", .HttpMethod = "PUT", .ContentType = "text/xml"},
       "PUT|text/xml|Zephrin|Basic YTpi|"},
      {{.Url = url, .User = "a"}, "POST|application/json|Zephrin||"},
      {{.Url = url, .User = "a", .Password = "b", .HttpHeader = {{"content-type", "x/y"}, {"AUTHORIZATION", "Key k"}}},
       "POST|x/y|Zephrin|Key k|"},
  };
  for (const auto& [webhook, request] : cases) {
    EXPECT_OK(Send(webhook));
    EXPECT_EQ(seen.Poll(), request);
  }
  for (const char* method : {"GET", "post"}) {
    EXPECT_FAILS(Send({.Url = url, .HttpMethod = method}), "webhook only supports HTTP methods PUT or POST");
  }
  EXPECT_EQ(seen.Poll(), std::nullopt);
}

TEST_F(Webhooks, AreJudgedByTheCallbackAndThenByTheStatus) {
  const auto accept = [](std::string_view, int) { return Result<>(); };
  const auto refuse = [](std::string_view body, int status) -> Result<> {
    return errors::Format("%d %s", status, body);
  };
  const std::pair<Webhook, std::string> cases[] = {
      {{.Url = Answering(299), .Validation = accept}, "(no error)"},
      {{.Url = Answering(300)}, "webhook response status 300 Multiple Choices"},
      {{.Url = Answering(500), .Validation = accept}, "webhook response status 500 Internal Server Error"},
      {{.Url = Answering(200), .Validation = refuse}, "webhook failed validation: 200 answer"},
      {{.Url = Answering(404), .Validation = refuse}, "webhook failed validation: 404 answer"},
  };
  for (const auto& [webhook, outcome] : cases) {
    EXPECT_EQ(testkit::ErrorText(Send(webhook)), outcome);
  }
  EXPECT_THAT(capture.Lines(),
              testing::Contains(R"(logger=notifications level=debug msg="Webhook failed" url=)" + peer.URL() +
                                R"(/********* statuscode="300 Multiple Choices" body=answer)"));
  EXPECT_THAT(capture.Lines(), testing::Each(Not(HasSubstr("secret"))));
}

TEST_F(Webhooks, ArriveThoughAnIdleConnectionHasDied) {
  http::testkit::RawServer server;
  tasks::Group group;
  const auto answer = [&](http::testkit::RawClient& connection) {
    EXPECT_THAT(connection.ReadThrough("alert"), Not(HasSubstr("Idempotency-Key")));
    connection.Send("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
  };
  const auto send = [&](const Context& ctx) { return Send({.Url = server.URL(), .Body = "alert"}, ctx); };
  group.Start(send);
  auto idle = server.Accept();
  answer(*idle);
  EXPECT_OK(group.Wait());

  group.Start(send);
  idle->ReadThrough("alert");
  idle.reset();
  answer(*server.Accept());
  EXPECT_OK(group.Wait());
}

TEST_F(Webhooks, FailuresShowOnlySchemeAndHost) {
  const std::string closed = "127.0.0.1:" + std::to_string(testkit::FreePort());
  const std::pair<std::string, std::string> cases[] = {
      {"http://secret:secret@" + closed + "/secret?secret#secret", "POST \"http://" + closed + "/*********\": dial"},
      {"https://chat.example.org/secret%zz", R"(parse "https://chat.example.org/*********")"},
      {"https://secret/%zz@chat.example.org", R"(parse "*********")"},
      {"chat.example.org/secret", R"("*********": unsupported protocol scheme)"},
  };
  for (const auto& [url, shown] : cases) {
    EXPECT_FAILS(Send({.Url = url}), testing::AllOf(HasSubstr(shown), Not(HasSubstr("secret"))));
  }
  EXPECT_THAT(capture.Lines(), testing::Each(Not(HasSubstr("secret"))));
}

TEST_F(Webhooks, TrustNoUnknownCertificateAndEndWithTheirContext) {
  const auto stranger = http::testkit::TestServer::WithTLS([](http::ResponseWriter&, http::Request&) {});
  EXPECT_FAILS(Send({.Url = stranger.URL()}), HasSubstr("certificate"));

  const CancelScope scope = Context().WithCancel();
  const http::testkit::TestServer silent([&](http::ResponseWriter&, http::Request& request) {
    scope.Cancel();
    static_cast<void>(tasks::WaitForEnd(request.Context));
  });
  EXPECT_FAILS(Send({.Url = silent.URL()}, scope), ErrCanceled);
}

}  // namespace
}  // namespace lumeris::notifications
