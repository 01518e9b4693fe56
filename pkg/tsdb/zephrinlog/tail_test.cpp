/*
 * Runs the tail end to end: a test server plays the log database, and a plugin client calls the
 * service as the rest of the back end would. The fixture's Start runs the tail in a task and
 * returns the server's side of the websocket. A test then writes messages there and reads what
 * subscribers would get from a queue. Queues also hand over the request targets and connections,
 * so a test waits for events instead of sleeping. The clock is manual, and the captured log shows
 * how a tail ended.
 */
#include "base/http/testkit/test_server.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "base/websocket/testkit/accept.h"
#include "pkg/infra/httpclient/provider.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/plugins/config/config.h"
#include "pkg/plugins/manager/client/client.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/tsdb/zephrinlog/zephrinlog.h"

namespace lumeris::zephrinlog {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using websocket::Opcode;

// The expression holds quotes, braces and a space, so that the tests see it encoded in the
// address.
constexpr std::string_view Query = R"({"expr": "{a=\"b c\"}"})";

/// The next of what another task hands over.
template <class T>
T Next(tasks::Queue<T>& queue) {
  // Gives up after a minute, so that a missing event fails the test instead of hanging it.
  return MUST(queue.Receive(Context().WithTimeout(1min)));
}

/// What subscribers would get.
class Subscribers final : public backend::StreamPacketSender {
 public:
  // Closing the queue makes Offer refuse, which is how a test brings about a failed send.
  Result<> Send(const backend::StreamPacket& packet) override {
    return Packets.Offer(packet.Data) ? Result<>() : errors::New("nobody listens");
  }

  tasks::Queue<std::string> Packets{100};
};

/// The test plays the log database, and reaches the back end as everybody does.
class ZephrinLogTail : public testing::Test {
 protected:
  // Registers the service as a data source plugin, so that calls pass through the client. The
  // toggles are a parameter because a derived fixture turns one on.
  explicit ZephrinLogTail(testkit::Toggles toggles = {}) : toggles(std::move(toggles)) {
    coreplugin::Registry backEnds;
    backEnds.Add("zephrinlog", service);
    auto plugin = plugins::testkit::NewPlugin("zephrinlog", plugins::TypeDataSource);
    plugin->RegisterClient(MUST(backEnds.Get("zephrinlog")("zephrinlog", log::New("plugin"), {})));
    MUST(registry.Add(std::move(plugin)));
    source.PluginID = "zephrinlog";
    // The path "/base/" is there to show that the tail doesn't use it.
    source.DataSourceInstanceSettings.emplace().URL = server.URL() + "/base/";
  }

  // Lets a test choose path and data, so that refusals can be provoked as well.
  Result<backend::SubscribeStreamResponse> Subscribe(std::string path, std::string_view data = Query) {
    return client.SubscribeStream({}, {.PluginContext = source, .Path = std::move(path), .Data = std::string(data)});
  }

  /// What a new subscriber of the running tail gets.
  std::string InitialData() {
    const auto initial = MUST(Subscribe("tail/1")).InitialData;
    return initial ? initial->Data() : "";
  }

  // Uses the same path as InitialData, which is how that one finds the frames of this tail.
  // Returns only when the tail has ended.
  Result<> Run(const Context& ctx, std::string_view data = Query) {
    backend::StreamSender sender(subscribers);
    return client.RunStream(ctx, {.PluginContext = source, .Path = "tail/1", .Data = std::string(data)}, sender);
  }

  /// Runs the tail in a task, and returns the log database's side.
  std::unique_ptr<websocket::Connection> Start() {
    tail.Start([this](const Context& ctx) { return Run(ctx); });
    return Next(connections);
  }

  static void Say(websocket::Connection& connection, std::string_view message) {
    MUST(connection.Write({}, Opcode::Text, message));
  }

  // The order of the members matters. The queues stand before the server whose handler fills them,
  // and the service comes after all that it refers to. The tail's group is last, so it is
  // destroyed first, while everything its task uses still exists.
  lumeris::testkit::LogCapture log;
  tasks::Queue<std::string> targets{10};
  tasks::Queue<std::unique_ptr<websocket::Connection>> connections{10};
  const http::testkit::TestServer server{[this](http::ResponseWriter& writer, http::Request& request) {
    // The Authorization header is appended to the target, so a credential sent by mistake would
    // break the comparison with the bare address.
    targets.Offer(request.RequestURI + std::string(request.Header.Get("Authorization")));
    connections.Offer(websocket::testkit::Accept(writer, request, 1000));
  }};

  const testkit::Toggles toggles;
  lumeris::testkit::ManualClock clock;
  tracing::testkit::RecordingTracer tracer;
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  Service service{*clients, toggles, tracer, clock};

  prom::Registry metrics;
  const plugins::config::Cfg cfg;
  plugins::registry::InMemory registry;
  plugins::client::Service client{registry, cfg, metrics, clock};

  backend::PluginContext source;
  Subscribers subscribers;
  tasks::Group tail;
};

TEST_F(ZephrinLogTail, SendsLinesAsTheyCome) {
  const auto database = Start();
  // The data source's "/base/" is gone, and nothing follows the query, so no Authorization header
  // came.
  EXPECT_EQ(Next(targets), "/zephrinLog/api/v1/tail?query=%7Ba%3D%22b+c%22%7D");
  // The tail is connected but has passed on nothing yet.
  EXPECT_EQ(InitialData(), "");

  // Covers three edge cases: a time that is no number, whose line "y" is dropped, a stream without
  // labels, and an unknown key. The labels come out sorted, and the times are cut to milliseconds,
  // so ...000001 nanoseconds reads 1600000000000.
  Say(*database, R"({"streams": [
      {"stream": {"b": "2", "a": "1"}, "values": [["1600000000000000001", "x"], ["soon", "y"], ["1600000001000000000", "z"]]},
      {"values": [["1600000002000000000", ""]]}], "dropped_entries": null})");
  const std::string first = Next(subscribers.Packets);
  EXPECT_THAT(first, HasSubstr(R"({"schema":{"fields":[{"name":"__labels","type":"string")"));
  EXPECT_THAT(first, HasSubstr(R"("data":{"values":[["a=1, b=2","a=1, b=2",""],)"
                               R"([1600000000000,1600000001000,1600000002000],["x","z",""]])"));
  // The columns are the same as before, so only the data part goes out. One nanosecond becomes 0
  // milliseconds.
  Say(*database, R"({"streams": [{"stream": {"c": "3"}, "values": [["1", "l"]]}]})");
  EXPECT_THAT(Next(subscribers.Packets), testing::StartsWith(R"({"data":{"values":[["c=3"],[0],["l"]])"));

  // Once the next one is out, a new subscriber gets at least this one, and as a whole.
  Say(*database, R"({"streams": []})");
  // The tail handles messages one by one, so when this packet is out, the frame before it has been
  // stored.
  EXPECT_EQ(Next(subscribers.Packets), R"({"data":{"values":[[],[],[]]}})");
  EXPECT_THAT(InitialData(), HasSubstr(R"({"schema":{"fields":[{"name":"__labels")"));

  // A normal close by the log database is no error for the caller, and the stored frame is gone
  // afterwards.
  MUST(database->SendClose({}, websocket::CloseNormal));
  EXPECT_OK(tail.Wait());
  EXPECT_EQ(InitialData(), "");
  EXPECT_EQ(log.Find("socket done").size(), 1);
}

TEST_F(ZephrinLogTail, ACancelledTailLeavesNothingBehind) {
  const auto database = Start();
  Say(*database, "{}");
  // Waits until a frame has gone through, so that the tail is cancelled while it is running.
  Next(subscribers.Packets);
  tail.Cancel();
  EXPECT_OK(tail.Wait());
  EXPECT_EQ(InitialData(), "");
  EXPECT_EQ(log.Find("stop streaming (context canceled)").size(), 1);
  // The server's side learns of the end through a close message with a code, not just a broken
  // connection.
  const Result<websocket::Message> farewell = database->Read({});
  ASSERT_FALSE(farewell.Ok());
  EXPECT_EQ(farewell.Err().As<websocket::CloseError>()->Code, websocket::CloseGoingAway);
}

// Each case ends the tail with success for the caller and one new record in the log. The first two
// messages arrive but can't be parsed, while the third is one byte over the limit of 64 MiB and
// fails already in the read.
TEST_F(ZephrinLogTail, EndsWithWhatItCannotPassOn) {
  const std::string tooLong((64 << 20) + 1, ' ');
  const std::pair<std::string_view, std::string> cases[] = {
      {R"({"streams": [{"stream": 1}]})", "websocket write:"}, {"{", "websocket write:"}, {tooLong, "websocket read:"}};
  for (const auto& [message, record] : cases) {
    // The log is kept from case to case, so the records are counted before and after.
    const size_t before = log.Find(record).size();
    const auto database = Start();
    // The tail may hang up while the long message is still being written, so the outcome of the
    // write doesn't matter.
    database->Write({}, Opcode::Text, message).Ignore();
    EXPECT_OK(tail.Wait());
    EXPECT_EQ(log.Find(record).size(), before + 1);
  }
  // From here on each send fails, though the message itself is fine.
  subscribers.Packets.Close();
  const auto database = Start();
  Say(*database, "{}");
  EXPECT_OK(tail.Wait());
  EXPECT_EQ(log.Find("websocket write:").back().at("err"), "nobody listens");
  // The frame was stored despite the failed send, and went away with the tail.
  EXPECT_EQ(InitialData(), "");
}

TEST_F(ZephrinLogTail, NotesEachMinute) {
  const auto database = Start();
  for (int minute = 1; minute <= 3; ++minute) {
    // The clock may only move once the ticker waits on it, or the minute would pass unnoticed.
    clock.AwaitTimers(1);
    clock.Advance(1min);
  }
  // The ticker waits again only after its third note, so that note is in the log before the tail
  // is cancelled.
  clock.AwaitTimers(1);
  // The connection is still open.
  Say(*database, "{}");
  Next(subscribers.Packets);
  tail.Cancel();
  EXPECT_OK(tail.Wait());
  std::vector<std::string> counts;
  for (const auto& record : log.Find("zephrinLog websocket ping?")) {
    counts.push_back(record.at("count"));
  }
  EXPECT_THAT(counts, testing::ElementsAre("1", "2", "3"));
}

// The path is checked before the data, so "logs/1" fails although its query is valid. Empty data
// fails as JSON, while "{}" parses and fails for want of an expression.
TEST_F(ZephrinLogTail, RefusesWhatIsNoTail) {
  const std::tuple<std::string, std::string_view, std::string> cases[] = {
      {"logs/1", Query, "expected tail in channel path"},
      {"tail/1", "{}", "missing expr in channel (subscribe)"},
      {"tail/1", "", "unexpected end of JSON input"},
  };
  for (const auto& [path, data, error] : cases) {
    EXPECT_FAILS(Subscribe(path, data), error);
  }
  // RunStream checks the expression itself and doesn't rely on an earlier subscription.
  EXPECT_FAILS(Run({}, "{}"), std::string("missing expr in cuannel"));
  EXPECT_EQ(MUST(client.PublishStream({}, {.PluginContext = source, .Path = "tail/1", .Data = "{}"})).Status,
            backend::PublishStreamStatus::PermissionDenied);
}

TEST_F(ZephrinLogTail, ConnectsWithoutTheDataSourcesSecrets) {
  // Puts credentials both into the address and into the settings; the target seen by the server
  // must show neither.
  source.DataSourceInstanceSettings->URL = text::ReplaceAll(server.URL(), "//", "//edna:secret@");
  source.DataSourceInstanceSettings->BasicAuthEnabled = true;
  source.DataSourceInstanceSettings->BasicAuthUser = "edna";
  const auto database = Start();
  EXPECT_EQ(Next(targets), "/zephrinLog/api/v1/tail?query=%7Ba%3D%22b+c%22%7D");
  tail.Cancel();
  EXPECT_OK(tail.Wait());

  const auto secured = http::testkit::TestServer::WithTLS([](http::ResponseWriter&, http::Request&) {});
  source.DataSourceInstanceSettings->Updated = Time::FromUnix(1);
  source.DataSourceInstanceSettings->URL = secured.URL();
  // The setting applies to the data source's own client. The tail dials over a separate transport,
  // so the certificate of the test server is still refused.
  source.DataSourceInstanceSettings->JSONData = R"({"tlsSkipVerify": true})";
  EXPECT_FAILS(Run({}), std::string("error connecting to websocket"));
  EXPECT_THAT(log.Find("error connecting to websocket").at(0).at("err"), HasSubstr("certificate"));
  // Looks through the whole log, including the line that notes the address on connecting.
  EXPECT_THAT(text::Join(log.Lines(), "\n"), testing::Not(HasSubstr("secret")));
}

// Runs the same fixture with the flag on, so that messages are parsed as whole frames and another
// path is asked.
class ZephrinLogFrameTail : public ZephrinLogTail {
 protected:
  ZephrinLogFrameTail() : ZephrinLogTail({featuremgmt::FlagZephrinLogDataframeApi}) {}
};

TEST_F(ZephrinLogFrameTail, SendsASchemaWheneverItChanges) {
  const auto database = Start();
  EXPECT_THAT(Next(targets), testing::StartsWith("/zephrinLog/api/v2alpha/tail?"));
  const auto frame = [](std::string_view name, int value) {
    return text::Format(
        R"({"schema":{"fields":[{"name":%q,"type":"number","typeInfo":{"frame":"int64"}}]},"data":{"values":[[%d]]}})",
        name, value);
  };
  // Four messages make three packets. The "null" is skipped, the second "a" goes out without its
  // schema, and "b" brings a new schema because the field's name changed.
  for (const std::string& message : {frame("a", 1), std::string("null"), frame("a", 2), frame("b", 3)}) {
    Say(*database, message);
  }
  EXPECT_EQ(Next(subscribers.Packets), frame("a", 1));
  EXPECT_EQ(Next(subscribers.Packets), R"({"data":{"values":[[2]]}})");
  EXPECT_EQ(Next(subscribers.Packets), frame("b", 3));
}

}  // namespace
}  // namespace lumeris::zephrinlog
