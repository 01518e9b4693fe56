#include "base/http/testkit/recorder.h"
#include "base/jose/testkit/issuer.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/contexthandler/context_handler.h"
#include "pkg/services/loginattempt/loginattempt.h"
#include "pkg/services/rendering/rendering.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::contexthandler {
namespace {

/// The client of the request that this thread serves. It leaves when the server waits for the given time; at 0, before
/// it begins.
class Client final : public tasks::WaitObserver {
 public:
  explicit Client(int leavesAtWait) : waits(leavesAtWait), before(tasks::ObserveWaits(this)) {
    if (waits == 0) {
      connection.Cancel();
    }
  }
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;
  ~Client() { tasks::ObserveWaits(before); }

  void AboutToWait() override {
    if (--waits == 0) {
      connection.Cancel();
    }
  }

  const CancelScope connection = Context().WithCancel();

 private:
  int waits;
  tasks::WaitObserver* const before;
};

class LeavingClientTest : public testing::TestWithParam<std::string_view> {
 protected:
  LeavingClientTest() {
    testkit::Caller admin = console.As(console.Admin());
    const auto makeKey = [&](std::string_view path, std::string_view name) {
      const testkit::Answer made = admin.Post(path, text::Format(R"({"name":"%s","role":"Viewer"})", name));
      return std::string(made.Json()["key"].AsString().value_or(""));
    };
    const json::Value robot = admin.Post("/api/serviceaccounts", R"({"name":"robot","role":"Viewer"})").Json();
    const std::string tokens = text::Format("/api/serviceaccounts/%d/tokens", robot["id"].AsInt64().value_or(0));
    MUST(console.Services().RemoteCache->Set(ctx, "render-page", rendering::RenderUser{1, ann.ID, "Viewer"}, 24h));
    ways = {
        {"render key", {{"Cookie", "renderKey=page"}}},
        {"JWT", {{"X-JWT", issuer.Sign(R"({"sub":"1","login":"lee","email":"lee@x"})")}}},
        {"API key", {{"Authorization", "Bearer " + makeKey("/api/auth/keys", "plain")}}},
        {"service account", {{"Authorization", "Bearer " + makeKey(tokens, "of the robot")}}},
        {"password", console.Stranger().WithBasicAuth(ann.Login, ann.Password).Header},
        {"proxy", {{"X-User", "bob@x"}}},
        {"session", {{"Cookie", "zephrin_session=" + console.As(ann).Cookies["zephrin_session"]}}},
        {"anonymous", {}},
    };
  }

  /// 200 when the request has reached its handler with a known or anonymous caller, 204 with an unknown one.
  int Ask(const http::Header& header, const Context& connection) const {
    web::testkit::App app;
    app.Use(console.Services().ContextHandler->Middleware());
    app.NotFound({[](models::ReqContext& c) { c.Resp().WriteHeader(c.IsSignedIn || c.AllowAnonymous ? 200 : 204); }});
    http::Request request = http::testkit::IncomingRequest("GET", "/", header);
    request.Context = connection;
    const web::testkit::Recorder answer = app.Serve(std::move(request));
    EXPECT_FALSE(answer.Status == 499 && answer.Sent.Has("Set-Cookie"));
    return answer.Status;
  }

  const Context ctx;
  const jose::testkit::Issuer issuer;
  const testkit::TempFolder folder;
  testkit::Console console{{.Driver = GetParam(),
                            .Settings = "[feature_toggles]\nenable = sessionRemoteCache userRemoteCache\n"
                                        "[auth.anonymous]\nenabled = true\n"
                                        "[quota]\nenabled = true\nglobal_user = 100\n"
                                        "[auth.proxy]\nenabled = true\nheader_name = X-User\nheader_property = email\n"
                                        "[auth.jwt]\nenabled = true\nheader_name = X-JWT\nauto_sign_up = true\n"
                                        "username_claim = login\nemail_claim = email\njwk_set_file = " +
                                        folder.Write("keys", issuer.JWKSet())}};
  const testkit::Account ann = console.NewUser("ann");
  std::vector<std::pair<const char*, http::Header>> ways;
};
ON_ALL_DATABASES(LeavingClientTest);

TEST_P(LeavingClientTest, IsNoFailedSignInWheneverItLeaves) {
  for (const auto& [way, header] : ways) {
    int unanswered = 0;
    for (int wait = 0;; ++wait) {
      SCOPED_TRACE(text::Format("%s, leaves at wait %d", way, wait));
      console.Clock.Advance(6min);  // No cache knows the caller, and the visit is noted.
      const testkit::LogCapture log;
      const Client client(wait);
      const int status = Ask(header, client.connection);
      ASSERT_THAT(log.Lines(),
                  testing::Not(testing::Contains(testing::ContainsRegex("level=(warn|error).* canceled"))));
      if (!client.connection.IsDone()) {
        EXPECT_EQ(status, 200);
        break;
      }
      ASSERT_THAT(status, testing::AnyOf(499, 200));
      unanswered += status == 499 ? 1 : 0;
    }
    EXPECT_GT(unanswered, 0) << way;
  }
  EXPECT_EQ(MUST(console.Services().LoginAttempts->GetUserLoginAttemptCount(ctx, {"ann", Time()})), 0);
}

/// A client that leaves when the server logs that it has the id of the proxy's user, and looks up the account.
struct LeavesBeforeLookUp final : log::Output {
  Result<> Log(log::Record record) override {
    for (size_t i = 0; i + 1 < record.size(); i += 2) {
      if (text::ToString(record[i]) != "msg") {
        continue;
      }
      const std::string message = text::ToString(record[i + 1]);
      if (Connection.IsDone()) {
        MessagesSince.push_back(message);
      } else if (message == "Got user ID, getting full user info") {
        Connection.Cancel();
      }
    }
    return {};
  }

  const CancelScope Connection = Context().WithCancel();
  std::vector<std::string> MessagesSince;
};

TEST_P(LeavingClientTest, EndsTheLookUpOfAProxysUser) {
  const http::Header header{{"X-User", "bob@x"}};
  ASSERT_EQ(Ask(header, ctx), 200);
  const auto client = std::make_shared<LeavesBeforeLookUp>();
  std::vector<log::FilteredOutput> replaced = log::SetOutputs({{.Target = client, .Threshold = logging::Level::Debug}});
  EXPECT_EQ(Ask(header, client->Connection), 499);
  log::SetOutputs(std::move(replaced));
  EXPECT_THAT(client->MessagesSince, testing::ElementsAre("Request cancelled by client"));
}

TEST_P(LeavingClientTest, IsNotTakenForADeadline) {
  const CancelScope late = ctx.WithTimeout(0s);
  std::map<std::string_view, int> statuses;
  for (const auto& [way, header] : ways) {
    statuses[way] = Ask(header, late);
  }
  EXPECT_THAT(statuses, testing::IsSupersetOf({std::pair<std::string_view, int>("render key", 401),
                                               {"JWT", 204},
                                               {"API key", 500},
                                               {"service account", 500},
                                               {"password", 500},
                                               {"session", 204}}));
}

}  // namespace
}  // namespace lumeris::contexthandler
