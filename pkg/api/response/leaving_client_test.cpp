/*
 * Runs a whole console against back ends that hold each call until its caller has gone, and checks
 * what the console logs and which statuses it records. The test sends a request, waits until a
 * back end reports through a shared queue that it was asked, and only then drops the connection. A
 * second test lets the back end cancel while the caller is still waiting, which has to count as a
 * failure of the server.
 */
#include "base/http/testkit/raw_client.h"
#include "base/http/testkit/test_server.h"
#include "base/tasks/queue.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/pipeline/testkit/data_folder.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::response {
namespace {

using lumeris::testkit::Answered;

/// Answers only when the caller has left, unless it cancels its calls itself.
class SlowSource final : public backend::QueryDataHandler,
                         public backend::CallResourceHandler,
                         public backend::StreamHandler {
 public:
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest&) override {
    return Wait(ctx);
  }
  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest&,
                        backend::CallResourceResponseSender& sender) override {
    // The error of the wait is dropped, so this call ends with a 200 for a caller who has gone,
    // while the other calls end with an error.
    std::ignore = Wait(ctx);
    return sender.Send({.Status = 200});
  }
  Result<backend::PublishStreamResponse> PublishStream(const Context& ctx,
                                                       const backend::PublishStreamRequest&) override {
    return Wait(ctx);
  }
  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                           const backend::SubscribeStreamRequest&) override {
    return Wait(ctx);
  }
  Result<> RunStream(const Context&, const backend::RunStreamRequest&, backend::StreamSender&) override { return {}; }

  // Reports the call before it blocks, so whoever receives from `Asked` knows that the request has
  // reached the back end and is still open. With `Cancels` set it returns at once, while `ctx` is
  // still live.
  Error Wait(const Context& ctx) {
    Asked.Offer(true);
    return Cancels ? Error(ErrCanceled) : tasks::WaitForEnd(ctx);
  }

  tasks::Queue<bool> Asked{10};
  // Set by a test when the console is already running, and read in the calls that the console
  // makes, hence atomic.
  std::atomic<bool> Cancels = false;
};

class LeavingClients : public testing::Test {
 protected:
  LeavingClients() {
    backEnds.Add("slow", source);
    auto plugin = plugins::testkit::NewPlugin("slow", plugins::TypeDataSource);
    // The registry gives a factory for "slow". The client it makes leads to `source`, so calls to
    // this plugin end up in `Wait`.
    plugin->RegisterClient(MUST(backEnds.Get("slow")("slow", log::New("test"), {})));
    MUST(console->Services().PluginRegistry->Add(plugin));
    // Both data sources get the URL of the test server, but "slow" is answered by the plugin
    // registered above, and "prometheus" by way of HTTP.
    for (const std::string_view type : {"slow", "prometheus"}) {
      EXPECT_THAT(admin.Post("/api/datasources",
                             text::Format(R"({"name":"%s","uid":"%s","type":"%s","access":"proxy","url":"%s"})", type,
                                          type, type, prometheus.URL())),
                  Answered(200));
    }
    // The one target of the panel asks "slow", so querying the public panel reaches `source` too.
    EXPECT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"shared","title":"Shared","panels":[
                               {"id":1,"datasource":{"uid":"slow"},"targets":[{"refId":"A"}]}]}})"),
                Answered(200));
    // Making the dashboard public yields a token, which is part of the path under which its panel
    // is queried.
    const std::string token(*admin.Post("/api/dashboards/uid/shared/public-config", R"({"isEnabled":true})")
                                 .Json()["accessToken"]
                                 .AsString());
    panel = text::Format("/api/public/dashboards/%s/panels/1/query", token);
  }

  const Context ctx;
  // Members are destroyed in reverse order, so what the console uses has to be declared before it:
  // the source, the server, the folder and the registry. The server's handler uses `source` as
  // well, which therefore comes first.
  SlowSource source;
  http::testkit::TestServer prometheus{[this](http::ResponseWriter& writer, http::Request& request) {
    // A range query gets 16 << 20 bytes, which is 16 MiB of spaces, before the wait, so its caller
    // leaves in the middle of a body. Other paths, such as that of the labels, wait before
    // anything is written. The write may fail when the console hangs up, which is expected here.
    if (request.URL.Path.ends_with("/query_range")) {
      // More than the connection holds by itself, so the console is reading.
      writer.Write(std::string(16 << 20, ' ')).Ignore();
    }
    std::ignore = source.Wait(request.Context);
  }};
  // The rule covers "ds/slow/ruled", the channel to which the tests push through the pipeline.
  const pipeline::testkit::DataFolder folder{
      R"({"rules":[{"pattern":"ds/slow/ruled","settings":{"dataOutputs":[{"type":"builtin"}]}}]})"};
  coreplugin::Registry backEnds;
  // Optional, so that a test can end the console before it looks at the log. The toggles turn on
  // the public dashboard and the pipeline that the requests below need.
  std::optional<lumeris::testkit::Console> console{
      text::Format("[paths]\ndata = %s\n[feature_toggles]\nenable = publicDashboards,live-pipeline", folder.Path())};
  lumeris::testkit::Caller admin = console->As(console->Admin());
  std::string panel;  ///< Of a public dashboard.
};

TEST_F(LeavingClients, AreNoFailuresOfTheServer) {
  const lumeris::testkit::LogCapture log;
  // The raw client sends just the text it is given, so the session of the admin has to be put into
  // the header by hand.
  const std::string cookie = "zephrin_session=" + admin.Cookies["zephrin_session"];
  // The Prometheus query comes in three forms: with an expression over it, as the query of an
  // evaluation, and by itself. The last one is recorded with another status than the rest.
  const std::pair<std::string, std::string> requests[] = {
      {"GET /api/datasources/uid/prometheus/resources/api/v1/labels", ""},
      {"GET /api/datasources/uid/slow/resources/x", ""},
      {"POST " + panel, "{}"},
      {"POST /api/live/publish", R"({"channel":"ds/slow/x","data":1})"},
      {"POST /api/live/pipeline/push/ds/slow/ruled", "1"},
      {"POST /api/ds/query", R"({"queries":[{"refId":"A","datasource":{"uid":"prometheus"},"expr":"up"},
                                {"refId":"B","datasource":{"uid":"__expr__"},"type":"math","expression":"$A"}]})"},
      {"POST /api/v1/eval", R"({"data":[{"refId":"A","datasourceUid":"prometheus","model":{"expr":"up"},
                                         "relativeTimeRange":{"from":600,"to":0}}]})"},
      {"POST /api/ds/query", R"({"queries":[{"refId":"A","datasource":{"uid":"prometheus"},"expr":"up"}]})"},
  };
  for (const auto& [line, body] : requests) {
    // The client lives for one round of the loop, and its end is what breaks off the request.
    http::testkit::RawClient client(console->Address());
    client.Send(
        text::Format("%s HTTP/1.1\r\nHost: x\r\nCookie: %s\r\nContent-Type: application/json\r\n"
                     "Content-Length: %d\r\n\r\n%s",
                     line, cookie, body.size(), body));
    // Without this wait the client could be gone before the back end is asked, and the test would
    // prove nothing. The minute turns a call that never arrives into a failure instead of a hang.
    EXPECT_OK(source.Asked.Receive(ctx.WithTimeout(1min)).Status()) << line;
  }
  {
    // One socket carries three calls, which are all still waiting in the back end when the block
    // ends and the client leaves.
    hub::testkit::LiveClient client(text::Concat("ws://", console->Address(), "/api/live/ws"), {{"Cookie", cookie}});
    for (const std::string_view wish :
         {R"("do":"call","method":"zephrin.query","data":{"queries":[
                                               {"refId":"A","datasource":{"uid":"slow"}}]})",
          R"("do":"subscribe","channel":"1/ds/slow/x")", R"("do":"publish","channel":"1/ds/slow/x","data":1)"}) {
      client.Send(text::Format(R"({"id":1,%s})", wish));
      EXPECT_OK(source.Asked.Receive(ctx.WithTimeout(1min)).Status()) << wish;
    }
  }
  // This has to come before the log is read, since the last requests may still be writing their
  // records.
  console.reset();  // Once all requests have ended.

  EXPECT_THAT(log.Lines(), testing::Not(testing::Contains(testing::HasSubstr("level=error"))));
  // A request may still be ending when the next one is sent, so the order of the records isn't
  // fixed and is not compared. The socket is left out, which leaves one status for each of the
  // eight entries in `requests`.
  std::vector<std::string> statuses;
  for (const auto& record : log.Find("Request Completed")) {
    if (record.at("path") != "/api/live/ws") {
      statuses.push_back(record.at("status"));
    }
  }
  // Without an expression, the cancellation is a result of the query, which makes a 400.
  EXPECT_THAT(statuses, testing::UnorderedElementsAre("499", "499", "499", "499", "499", "499", "499", "400"));
}

TEST_F(LeavingClients, AreNotMeantWhenABackEndCancels) {
  // The back end now returns ErrCanceled although the admin waits for the answer. That error alone
  // must not pass for a caller who has left, so each request gets a 500.
  source.Cancels = true;
  const lumeris::testkit::LogCapture log;
  EXPECT_THAT(admin.Post(panel, "{}"), Answered(500));
  EXPECT_THAT(admin.Post("/api/live/publish", R"({"channel":"ds/slow/x","data":1})"), Answered(500));
  EXPECT_THAT(admin.Post("/api/live/pipeline/push/ds/slow/ruled", "1"), Answered(500));
  // Each of these messages must have been logged at least once; a 500 without its record would
  // hide the cause.
  for (const std::string_view message :
       {"Error querying datasources for public dashboard", "error running public dashboard panel queries",
        "Plugin OnPublish call error", "Error calling OnPublish", "Pipeline input processing error"}) {
    EXPECT_THAT(log.Find(message), testing::Not(testing::IsEmpty())) << message;
  }
}

}  // namespace
}  // namespace lumeris::response
