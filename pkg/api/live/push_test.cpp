/*
 * Pushes payloads to a running console over HTTP and WebSocket and checks what a subscriber then
 * reads. The fixture starts a console with a folder of channel rules, one admin and one viewer; a
 * test subscribes first and pushes afterwards, since a subscriber hears only what comes later.
 * Line payloads go to a stream named in the path, while the pipeline route lets the rules choose.
 * WithoutPipeline repeats the set-up with the feature switched off.
 */
#include "pkg/api/live/push.h"

#include "base/http/testkit/raw_client.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/live/hub/testkit/live_server.h"
#include "pkg/services/live/pipeline/testkit/data_folder.h"
#include "pkg/web/binding.h"

namespace lumeris::api {
namespace {

using hub::testkit::LiveClient;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testkit::Answered;
using testkit::Caller;

// The first rule converts JSON and feeds a managed stream. The second has no converter, so a push
// to it is answered like one to an unknown channel. The third lets only editors and above publish,
// and sends its result nowhere.
constexpr std::string_view Rules = R"({"rules":[
    {"pattern":"stream/json/:name","settings":{"converter":{"type":"jsonAuto"},"frameOutputs":[{"type":"managedStream"}]}},
    {"pattern":"stream/raw/a","settings":{}},
    {"pattern":"stream/closed/a","settings":{"auth":{"publish":{"role":"Editor"}},"converter":{"type":"jsonAuto"}}}]})";

class LivePushAPITest : public testing::Test {
 protected:
  // With `hasPipeline` false the list of enabled features stays empty.
  explicit LivePushAPITest(bool hasPipeline = true)
      : console(text::Concat("[paths]\ndata = ", folder.Path(),
                             "\n[feature_toggles]\nenable = ", hasPipeline ? "live-pipeline" : "")) {}

  http::Header CookiesOf(const Caller& caller) {
    http::Header header;
    for (const auto& [name, value] : caller.Cookies) {
      header.Add("Cookie", text::Concat(name, "=", value));
    }
    return header;
  }

  std::string At(std::string_view path) { return text::Concat("ws://", console.Address(), path); }

  /// Hears of a channel from its next message on.
  LiveClient Subscribe(std::string_view channel) {
    LiveClient client(At("/api/live/ws"), CookiesOf(viewer));
    EXPECT_EQ(client.Ask(text::Format(R"({"id":1,"do":"subscribe","channel":"1/%s"})", channel)), R"({"id":1})");
    return client;
  }

  /// How the server closes the connection once it has got the message.
  std::string ClosedAfter(std::string_view path, std::string_view message) {
    // Dials as the admin, because the push sockets refuse a viewer.
    const auto connection = MUST(hub::testkit::Dial(At(path), CookiesOf(admin)));
    MUST(connection->Write({}, websocket::Opcode::Text, message));
    // The read is expected to fail, and its error text carries the close code, such as 1008. The
    // time limit turns a connection that stays open into a failure instead of a hang.
    return testkit::ErrorText(connection->Read(Context().WithTimeout(1min)));
  }

  // Has to stay above `console`: members are initialised in this order, and the settings of the
  // console contain the path of this folder.
  const pipeline::testkit::DataFolder folder{Rules};
  testkit::Console console;
  Caller admin = console.As(console.Admin());
  Caller viewer = console.As(console.NewUser("vera"));
};

TEST_F(LivePushAPITest, LinesReachSubscribers) {
  LiveClient cpu = Subscribe("stream/s1/cpu");
  LiveClient mem = Subscribe("stream/s1/mem");
  // The lines are grouped by name: both cpu lines become one frame with a row for each host, with
  // times 0 and 0 and values 1 and 3, while mem gets its own frame with an empty label.
  EXPECT_THAT(viewer.Post("/api/live/push/s1", "cpu,host=a v=1 0\nmem v=2 0\ncpu,host=b v=3 0"),
              testing::Field("Body", &testkit::Answer::Body, ""));
  EXPECT_THAT(cpu.Read(), HasSubstr(R"("data":{"values":[["host=a","host=b"],[0,0],[1,3]]})"));
  EXPECT_THAT(mem.Read(), HasSubstr(R"({"values":[[""],[0],[2]]})"));
  // In the wide format the labels move from a column into the description of the field, which
  // leaves just the time and the value as data.
  EXPECT_THAT(viewer.Post("/api/live/push/s1?zq_live_frame_format=WIDE", "cpu,host=a v=1 0"), Answered(200));
  EXPECT_THAT(cpu.Read(), AllOf(HasSubstr(R"("labels":{"host":"a"})"), HasSubstr(R"({"values":[[0],[1]]})")));

  // A form content type must not make the server parse the body as a form, or the payload would be
  // lost.
  viewer.Header.Set("Content-Type", "application/x-www-form-urlencoded");
  EXPECT_THAT(viewer.Post("/api/live/push/s1", "cpu v=7 0"), Answered(200));
  EXPECT_THAT(cpu.Read(), HasSubstr("[7]"));

  // An empty body and an empty format both pass, the latter as if it were not given. An unknown
  // format is the caller's mistake (400), a payload that cannot be parsed gives 500, and one byte
  // above the limit gives 413.
  const std::tuple<std::string_view, std::string, int> cases[] = {
      {"/api/live/push/s1", "", 200},
      {"/api/live/push/s1?zq_live_frame_format=", "cpu v=1", 200},
      {"/api/live/push/s1?zq_live_frame_format=table", "cpu v=1", 400},
      {"/api/live/push/s1", "junk", 500},
      {"/api/live/push/s1", std::string(web::MaxBodySize + 1, ' '), 413},
  };
  for (const auto& [target, body, status] : cases) {
    EXPECT_THAT(viewer.Post(target, body), Answered(status)) << target << " " << body.substr(0, 10);
  }
}

TEST_F(LivePushAPITest, AConnectionPushesManyTimes) {
  LiveClient cpu = Subscribe("stream/s1/cpu");
  const auto connection = MUST(hub::testkit::Dial(At("/api/live/push/s1"), CookiesOf(admin)));
  // Nine bytes of payload are filled up with newlines to exactly 1 MiB, the largest message that
  // is still taken. The same text with one more newline is closed with 1009 below.
  std::string largest = "cpu v=1 0";
  largest.resize(1 << 20, '\n');
  // The junk goes first to show that a bad line payload does not end the connection: the large
  // message after it still arrives.
  for (const std::string_view message : {std::string_view("junk"), std::string_view(largest)}) {
    MUST(connection->Write({}, websocket::Opcode::Text, message));
  }
  EXPECT_THAT(cpu.Read(), HasSubstr(R"({"values":[[""],[0],[1]]})"));
  MUST(connection->Write({}, websocket::Opcode::Binary, "cpu v=2 0"));
  EXPECT_THAT(cpu.Read(), HasSubstr(R"({"values":[[""],[0],[2]]})"));
  EXPECT_THAT(ClosedAfter("/api/live/push/s1", largest + "\n"), HasSubstr("1009"));

  // Both refusals come during the handshake, as a plain 403: one for a page of another origin, one
  // for a viewer, who may push with single requests but not over a socket.
  http::Header foreign = CookiesOf(admin);
  foreign.Set("Origin", "http://elsewhere.example");
  EXPECT_FAILS(hub::testkit::Dial(At("/api/live/push/s1"), foreign), HasSubstr("403"));
  EXPECT_FAILS(hub::testkit::Dial(At("/api/live/push/s1"), CookiesOf(viewer)), HasSubstr("403"));
}

TEST_F(LivePushAPITest, WhoPushesButAnswersNoPingIsCutOff) {
  const auto& [cookie, session] = *admin.Cookies.begin();
  http::testkit::RawClient client(console.Address());
  // The handshake is written by hand, since this client must leave the server's pings unanswered.
  client.Send(text::Concat("GET /api/live/push/s1 HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n",
                           "Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\nCookie: ",
                           cookie, "=", session, "\r\n\r\n"));
  EXPECT_THAT(client.ReadThrough("\r\n\r\n"), HasSubstr(" 101 "));
  std::string pushAndPing;
  websocket::AppendFrame(pushAndPing, websocket::Side::Client, websocket::Opcode::Text, "cpu v=1 0");
  websocket::AppendFrame(pushAndPing, websocket::Side::Client, websocket::Opcode::Ping, "");
  // A ping or pong without content is two bytes long, hence the reads of 2 and 4 bytes.
  const std::string ping("\x89\x00", 2);
  const std::string pong("\x8a\x00", 2);
  client.Send(pushAndPing);
  // The pong proves that the server has handled the push before the clock moves.
  EXPECT_EQ(client.Read(2), pong);
  console.Clock.Advance(25s);
  client.Send(pushAndPing);
  EXPECT_EQ(client.Read(4), ping + pong);
  // Together with the 25 s before, this is exactly 25 s * 10 / 9 in whole nanoseconds, the longest
  // silence allowed. The pushes and pings sent meanwhile do not count, as they are no pongs.
  console.Clock.Advance(2'777'777'777ns);
  client.Send(pushAndPing);
  // Reads up to a close frame with status 1001 (0x03E9), whatever frames come before it.
  client.ReadThrough("\x88\x02\x03\xe9");
}

TEST_F(LivePushAPITest, RulesDecideWhatBecomesOfAPayload) {
  LiveClient client = Subscribe("stream/json/x");
  // The converter flattens nested objects, so b inside a becomes the field "a.b".
  EXPECT_THAT(viewer.Post("/api/live/pipeline/push/stream/json/x", R"({"a":{"b":1}})"), Answered(200));
  EXPECT_THAT(client.Read(), AllOf(HasSubstr(R"("name":"a.b")"), HasSubstr(",[1]]")));
  const auto connection = MUST(hub::testkit::Dial(At("/api/live/pipeline/push/stream/json/x"), CookiesOf(admin)));
  MUST(connection->Write({}, websocket::Opcode::Text, R"({"a":{"b":2}})"));
  // The second payload has the same fields as the first, so subscribers get the values without the
  // schema.
  EXPECT_THAT(client.Read(), AllOf(Not(HasSubstr("schema")), HasSubstr(",[2]]")));

  // In order: a payload that does not convert, a channel without a rule, a rule without a
  // converter, a viewer where an editor is required, and a channel name with a space once %20 is
  // decoded.
  const std::tuple<std::string_view, std::string_view, int> cases[] = {
      {"stream/json/x", "junk", 500},         {"stream/none/a", "{}", 404},     {"stream/raw/a", "{}", 404},
      {"stream/closed/a", R"({"a":1})", 403}, {"stream/json/a%20b", "{}", 400},
  };
  for (const auto& [channel, body, status] : cases) {
    EXPECT_THAT(viewer.Post(text::Concat("/api/live/pipeline/push/", channel), std::string(body)), Answered(status))
        << channel;
  }
  EXPECT_THAT(admin.Post("/api/live/pipeline/push/stream/closed/a", R"({"a":1})"), Answered(200));
  // Here a refused payload does end the connection, be it for a missing rule or for content that
  // cannot be converted.
  for (const std::string_view channel : {"stream/none/a", "stream/json/x"}) {
    EXPECT_THAT(ClosedAfter(text::Concat("/api/live/pipeline/push/", channel), "junk"), HasSubstr("1008"));
  }
}

class WithoutPipeline : public LivePushAPITest {
 protected:
  WithoutPipeline() : LivePushAPITest(false) {}
};

TEST_F(WithoutPipeline, NothingTakesPayloads) {
  EXPECT_THAT(admin.Post("/api/live/pipeline/push/stream/json/x", "{}"), Answered(404));
  // The refusal comes before the upgrade, so the client sees an HTTP status and no close code.
  EXPECT_FAILS(hub::testkit::Dial(At("/api/live/pipeline/push/stream/json/x"), CookiesOf(admin)), HasSubstr("404"));
}

}  // namespace
}  // namespace lumeris::api
