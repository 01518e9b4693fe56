/*
 * Runs two live servers against one Redis and checks what a client of one sees of the other:
 * messages, presence counts, joins and leaves, and the answers to surveys. The fixture's gate
 * grants presence and join events to its subscribers, and the second server's survey handler waits
 * for a signal, so that a test decides how long that server seems slow. Clocks are moved by hand,
 * which sets off the servers' periodic work. What follows from it happens in the background and is
 * polled for with `EXPECT_SOON`.
 */
#include "base/tasks/signal.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/live/hub/testkit/live_cluster.h"

namespace lumeris::hub {
namespace {

using testing::HasSubstr;
using testing::UnorderedElementsAre;
using testkit::LiveClient;

const Context ctx;

class HubsOnOneRedis : public testing::Test {
 protected:
  HubsOnOneRedis() {
    gate.Subscribe = [](const Client&, std::string_view, const std::string&) {
      return live::SubscribeReply{.Presence = true, .JoinLeave = true};
    };
    // Repeats the question, so a survey "who" with "1" gives "first who 1".
    MUST(first.Node.AnswerSurveys([](std::string_view operation, std::string_view data) {
      return SurveyAnswer{.Data = text::Concat("first ", operation, " ", data)};
    }));
    // Waits under a context that doesn't end, so nothing but the signal releases it.
    MUST(second.Node.AnswerSurveys([this](std::string_view, std::string_view) {
      secondMayAnswer.Wait(ctx).Ignore();
      return SurveyAnswer{.Code = 7};
    }));
  }
  // Runs before the members are destroyed, so a handler that still waits can return before the
  // cluster is taken down.
  ~HubsOnOneRedis() override { secondMayAnswer.Set(); }

  // `data` is put in as it stands and must be JSON already.
  static std::string Message(std::string_view data) {
    return text::Concat(R"({"event":"message","channel":"1/a","data":)", data, "}");
  }

  /// The next text with that word. Who subscribes early may still be announced to those who come later.
  static std::string Next(LiveClient& client, std::string_view word) {
    std::string heard;
    while (!heard.contains(word)) {
      heard = client.Read();
    }
    return heard;
  }

  /// As after eight seconds without a sign of the second server, whose clock stands still.
  void LetSecondBeForgotten() {
    // This deletes the first server's key too. The first writes it again when its clock moves on
    // below; the second can't while its clock stands still.
    for (const redis::Reply& node : MUST(cluster.Client.Do(ctx, {"ZRANGE", "zq_live.nodes", "0", "-1"})).Elements) {
      const std::string key = text::Concat("zq_live.node.", node.Text);
      const int64_t seconds = MUST(cluster.Client.Do(ctx, {"TTL", key})).Integer;
      // Redis gives -1 for a key without expiry and -2 for a missing one, so this rules out both.
      EXPECT_GT(seconds, 0);
      EXPECT_LE(seconds, 8);
      MUST(cluster.Client.Do(ctx, {"DEL", key}));
    }
    first.Clock.Advance(2s);
  }

  const std::string subscribe = R"({"id":1,"do":"subscribe","channel":"1/a"})";
  // The signal and the gate are declared before the cluster, which uses them and so must be
  // destroyed first.
  tasks::Signal secondMayAnswer;
  testkit::OpenGate gate;
  testkit::LiveCluster cluster{gate};
  testkit::LiveServer& first = cluster.First;
  testkit::LiveServer& second = cluster.Second;
};

TEST_F(HubsOnOneRedis, ShareMessagesAndPresence) {
  LiveClient here = first.Connect();
  EXPECT_EQ(here.Ask(subscribe), R"({"id":1})");
  std::optional<LiveClient> there = second.Connect();
  EXPECT_EQ(there->Ask(subscribe), R"({"id":1})");
  // The 20 characters begin with `client":"`, which takes 9, so 11 characters of the ID are
  // compared.
  EXPECT_THAT(Next(here, "join"), HasSubstr(there->Welcome().substr(there->Welcome().find("client"), 20)));
  for (testkit::LiveServer* server : {&first, &second}) {
    EXPECT_EQ(MUST(server->Node.ClientCount(1, "a")), 2);
    EXPECT_EQ(server->Node.NumLocalSubscribers(1, "a"), 1);
    EXPECT_EQ(server->Node.Count().Nodes, 2);
    // JSON arrives as it was. The second payload isn't JSON: it becomes a string, its line break
    // escaped and its invalid byte replaced. Empty data becomes an empty string.
    for (const auto& [published, received] :
         {std::pair(R"({"a":1})", R"({"a":1})"), std::pair("\n{ \xff", R"("\n{ �")"), std::pair("", R"("")")}) {
      ASSERT_OK(server->Node.Publish(1, "a", published));
      EXPECT_EQ(Next(here, "message"), Message(received));
      EXPECT_EQ(Next(*there, "message"), Message(received));
    }
  }
  ASSERT_OK(first.Node.PublishLocal(1, "a", "1"));
  EXPECT_EQ(Next(here, "message"), Message("1"));
  there->Send(R"({"id":2,"do":"ping"})");
  EXPECT_EQ(Next(*there, "\"id\""), R"({"id":2})");
  EXPECT_FAILS(first.Node.Publish(1, "a", std::string(17 << 20, 'x')), HasSubstr("too large"));

  there.reset();
  // Once the leave has come through, the count below can be read without polling.
  Next(here, "leave");
  EXPECT_EQ(MUST(second.Node.ClientCount(1, "a")), 1);
  cluster.AwaitFollowers("1/a", 1);
}

TEST_F(HubsOnOneRedis, ForgetOneThatIsKilled) {
  LiveClient here = first.Connect();
  LiveClient there = second.Connect();
  here.Ask(subscribe);
  there.Ask(subscribe);
  EXPECT_FAILS(first.Node.Survey(ctx.WithTimeout(10ms), "who", "1"), ErrDeadlineExceeded);
  LetSecondBeForgotten();
  // `Or(0)` turns a failure into a wrong count, so that polling goes on.
  EXPECT_SOON(first.Node.ClientCount(1, "a").Or(0), 1);
  EXPECT_EQ(first.Node.Count().Nodes, 1);
  // Succeeds although the second server's handler is still blocked, since a forgotten server is no
  // longer waited for.
  const std::vector<SurveyAnswer> answers = MUST(first.Node.Survey(ctx, "who", "1"));
  ASSERT_EQ(answers.size(), 1U);
  EXPECT_EQ(answers[0].Data, "first who 1");

  // The second server was only slow.
  secondMayAnswer.Set();
  second.Clock.Advance(2s);
  EXPECT_SOON(first.Node.Count().Nodes, 2);
  EXPECT_EQ(MUST(first.Node.ClientCount(1, "a")), 2);
  std::vector<std::string> said;
  for (const SurveyAnswer& answer : MUST(first.Node.Survey(ctx, "who", "1"))) {
    said.push_back(text::Format("%d %s", answer.Code, answer.Data));
  }
  EXPECT_THAT(said, UnorderedElementsAre("0 first who 1", "7 "));

  // A server that shuts down is taken off the count at once, without its key having to expire.
  second.Node.Shutdown();
  EXPECT_EQ(MUST(first.Node.ClientCount(1, "a")), 1);
  EXPECT_EQ(first.Node.Count().Nodes, 1);
}

TEST_F(HubsOnOneRedis, GoOnByThemselvesAfterRedis) {
  LiveClient here = first.Connect();
  LiveClient there = second.Connect();
  here.Ask(subscribe);
  there.Ask(subscribe);
  cluster.Redis.Stop();
  // The node's own announcement may have found out first.
  EXPECT_FAILS(first.Node.Publish(1, "a", "1"),
               testing::AnyOf(HasSubstr("connection refused"), HasSubstr("can't be reached")));
  // By now the failure is known, so the text is fixed.
  EXPECT_FAILS(first.Node.Publish(1, "a", "1"), "the Redis of live messaging can't be reached");
  LiveClient late = second.Connect();
  EXPECT_EQ(late.Ask(subscribe), R"({"id":1})");
  EXPECT_EQ(second.Node.Count().Nodes, 0);
  testkit::LiveServer third(gate);
  // A server that is running gets along without Redis, but joining needs it.
  EXPECT_FAILS(third.Node.Join(cluster.Redis.Address()), HasSubstr("error connecting to Live Redis: "));
  ASSERT_OK(second.Node.PublishLocal(1, "a", "2"));
  EXPECT_EQ(Next(late, "message"), Message("2"));
  EXPECT_EQ(Next(there, "message"), Message("2"));

  cluster.Redis.Start();
  first.Clock.Advance(2s);
  second.Clock.Advance(2s);
  // Counts `late` too, whose presence could not be shared when it subscribed.
  EXPECT_SOON(first.Node.ClientCount(1, "a").Or(0), 3);
  // Redis doesn't keep published messages, so both servers must be following the channel again
  // before the next one.
  cluster.AwaitFollowers("1/a", 2);
  ASSERT_OK(first.Node.Publish(1, "a", "3"));
  for (LiveClient* client : {&here, &there, &late}) {
    EXPECT_EQ(Next(*client, "message"), Message("3"));
  }
}

TEST(HubOnRedis, SaysWhenItMayNotSubscribe) {
  const redis::testkit::Server redis;
  redis::Client client({.Address = redis.Address()});
  lumeris::testkit::ManualClock clock;
  const lumeris::testkit::CapturedLog log;
  prom::Registry metrics[2];
  Node early({.Clock = clock, .Log = log, .Metrics = metrics[0]});
  Node late({.Clock = clock, .Log = log, .Metrics = metrics[1]});
  const SurveyHandler silent = [](auto&&...) { return SurveyAnswer(); };
  ASSERT_OK(early.Join(redis.Address()));
  ASSERT_OK(early.AnswerSurveys(silent));

  // This also ends the connections that have subscribed.
  MUST(client.Do(ctx, {"ACL", "SETUSER", "default", "resetchannels"}));
  const std::string_view refused =
      "error The Redis of live messaging refuses a subscription channel=zq_live.survey error=NOPERM";
  // `early` subscribed while it was allowed. Its refusal comes in the background, when it
  // subscribes again, and so is looked for in the log; `late` gets its own as a result.
  EXPECT_SOON(log.Lines(), testing::Contains(HasSubstr(refused)));
  ASSERT_OK(late.Join(redis.Address()));
  EXPECT_FAILS(late.AnswerSurveys(silent), HasSubstr("error creating Live Redis broker: NOPERM"));
}

TEST_F(HubsOnOneRedis, IgnoreJunk) {
  LiveClient client = first.Connect();
  client.Ask(subscribe);
  // Among these are one text made of two adjacent literals, with a line break between them, and a
  // number too large for 64 bits.
  for (const std::string_view junk : {"", "{", "\n", "x{}\n", "{}",
                                      R"({"schema":9})"
                                      "\nshort",
                                      "99999999999999999999{}\n", "\n{"}) {
    for (const std::string_view channel : {"zq_live.channel.1/a", "zq_live.survey"}) {
      MUST(cluster.Client.Do(ctx, {"PUBLISH", channel, junk}));
    }
  }
  ASSERT_OK(second.Node.Publish(1, "a", "1"));
  // Read without `Next`, so a text that came of the junk would be found here.
  EXPECT_EQ(client.Read(), Message("1"));
}

}  // namespace
}  // namespace lumeris::hub
