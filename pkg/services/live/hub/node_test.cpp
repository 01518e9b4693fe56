/*
 * Drives a single server, which has joined no Redis, through test clients and compares the
 * protocol's texts word for word. A test sets the gate's hooks before its clients connect, and
 * these decide about connections, subscriptions and calls. Where the order of events matters,
 * signals hold a hook back until the test has done its part. That nothing was sent is shown by a
 * ping: its answer has to be the next text the client reads.
 */
#include "pkg/services/live/hub/node.h"

#include <list>

#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/live/hub/testkit/live_server.h"

namespace lumeris::hub {
namespace {

using testing::HasSubstr;
using testkit::LiveClient;

const Context ctx;

class Hub : public testing::Test {
 protected:
  std::string Message(std::string_view data) {
    return text::Concat(R"({"event":"message","channel":"1/a","data":)", data, "}");
  }

  // Declared before the server, which refers to it, and so destroyed after it.
  testkit::OpenGate gate;
  testkit::LiveServer server{gate};
};

TEST_F(Hub, CarriesAnythingAsJson) {
  gate.Subscribe = [](const Client&, std::string_view channel, const std::string& data) {
    return live::SubscribeReply{.Data = text::Concat(channel, " ", data)};
  };
  LiveClient client = server.Connect();
  EXPECT_THAT(client.Welcome(),
              testing::MatchesRegex(R"(\{"event":"welcome","version":2,"client":"[-_0-9A-Za-z]+"\})"));
  EXPECT_EQ(client.Ask(R"({"id":3,"do":"ping"})"), R"({"id":3})");
  EXPECT_EQ(client.Ask(R"({"id":4,"do":"call","method":"m","data":{"a": [1]}})"), R"({"id":4,"data":{"a": [1]}})");
  // The gate's "1/a 7" isn't JSON and is sent as a string. The call above got its JSON back with
  // the space in it, so valid JSON isn't rewritten.
  EXPECT_EQ(client.Ask(R"({"id":1,"do":"subscribe","channel":"1/a","data":7})"), R"({"id":1,"data":"1/a 7"})");

  // Two values in a row and the empty text aren't JSON, so they are quoted. A JSON string with an
  // invalid byte stays a string, with the byte replaced. The 2000 open brackets are never closed,
  // so they are quoted as well, however deep they go.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"a":"ü"})", R"({"a":"ü"})"},
      {"1 2", R"("1 2")"},
      {"", R"("")"},
      {"\"\xff\"", "\"\uFFFD\""},
      {"\xff", R"("�")"},
      {text::Repeat("[", 2000), text::Concat("\"", text::Repeat("[", 2000), "\"")},
  };
  for (const auto& [published, received] : cases) {
    ASSERT_OK(server.Node.Publish(1, "a", published));
    EXPECT_EQ(client.Read(), Message(received));
  }
  EXPECT_EQ(client.Ask(R"({"id":5,"do":"unsubscribe","channel":"1/a"})"), R"({"id":5})");
  // Ending a subscription that is already gone counts as success.
  EXPECT_EQ(client.Ask(R"({"id":6,"do":"unsubscribe","channel":"1/a"})"), R"({"id":6})");
  ASSERT_OK(server.Node.Publish(1, "a", "1"));
  // The ping's answer comes next, so the message before it was not sent to this client.
  EXPECT_EQ(client.Ask(R"({"id":7,"do":"ping"})"), R"({"id":7})");
  EXPECT_EQ(server.Node.Count().Channels, 0);
}

TEST_F(Hub, AnswersFirstAndThenSendsWhatCameSinceTheQuestion) {
  tasks::Signal asked;
  tasks::Signal answered;
  gate.Subscribe = [&](const Client& client, std::string_view, const std::string&) -> Result<live::SubscribeReply> {
    asked.Set();
    // Waiting under the client's context lets the hook end when the client leaves.
    TRY(answered.Wait(client.Context));
    return live::SubscribeReply{.Data = "0", .Revision = 2};
  };
  LiveClient client = server.Connect();
  client.Send(R"({"id":1,"do":"subscribe","channel":"1/a"})");
  // Publishing must not begin before the subscription is being decided, or the messages would not
  // fall into the gap that is tested.
  ASSERT_OK(asked.Wait(ctx));
  // The answer stands for revision 2, so 1 and 2 are already part of it and are dropped; 3 and 4
  // follow the answer.
  for (uint64_t revision = 1; revision <= 4; ++revision) {
    ASSERT_OK(server.Node.Publish(1, "a", hub::Message{.Data = std::to_string(revision), .Revision = revision}));
  }
  // Has revision 0, which means none, so it is delivered although 0 is below 2.
  ASSERT_OK(server.Node.Publish(1, "a", "\"plain\""));
  answered.Set();
  EXPECT_EQ(client.Read(), R"({"id":1,"data":0})");
  EXPECT_EQ(client.Read(), Message("3"));
  EXPECT_EQ(client.Read(), Message("4"));
  EXPECT_EQ(client.Read(), Message("\"plain\""));
}

TEST_F(Hub, RefusesWhoWouldMissSomething) {
  // With its quotes this is 1,048,578 bytes, published while the client still waits for its
  // answer. The subscription is refused with a temporary error, so the client can ask again
  // instead of going on with a gap.
  const std::string large = text::Concat("\"", std::string(1 << 20, 'x'), "\"");
  gate.Subscribe = [&](const Client&, std::string_view, const std::string&) -> Result<live::SubscribeReply> {
    TRY(server.Node.Publish(1, "a", large));
    return live::SubscribeReply{.Presence = true};
  };
  LiveClient client = server.Connect();
  EXPECT_THAT(client.Ask(R"({"id":1,"do":"subscribe","channel":"1/a"})"), HasSubstr(R"("temporary":true)"));
  // The gate had granted presence, but a refused subscription must leave none behind.
  EXPECT_EQ(MUST(server.Node.ClientCount(1, "a")), 0);
}

TEST_F(Hub, CountsWhoHasItsAnswer) {
  gate.Subscribe = [&](const Client&, std::string_view, const std::string&) -> Result<live::SubscribeReply> {
    for (int i = 0; i < 5000; ++i) {  // Messages that are still on their way when the client has its answer.
      TRY(server.Node.Publish(1, "a", "1"));
    }
    return live::SubscribeReply{.Presence = true};
  };
  LiveClient client = server.Connect();
  EXPECT_EQ(client.Ask(R"({"id":1,"do":"subscribe","channel":"1/a"})"), R"({"id":1})");
  // Read without polling: presence has to count by the time the client has its answer.
  EXPECT_EQ(MUST(server.Node.ClientCount(1, "a")), 1);
}

TEST_F(Hub, AnEndThatOvertakesItsSubscriptionCountsAfterIt) {
  tasks::Signal answered;
  gate.Subscribe = [&](const Client& client, std::string_view,
                       const std::string& data) -> Result<live::SubscribeReply> {
    // Holds back the first subscription; the one with data 2 is answered at once.
    if (data == "1") {
      TRY(answered.Wait(client.Context));
    }
    return live::SubscribeReply{.Data = data};
  };
  LiveClient client = server.Connect();
  client.Send(R"({"id":1,"do":"subscribe","channel":"1/a","data":1})");
  // Answered while the subscription it is meant for is still being decided.
  EXPECT_EQ(client.Ask(R"({"id":2,"do":"unsubscribe","channel":"1/a"})"), R"({"id":2})");
  answered.Set();
  // The subscription is still answered as granted, but the earlier unsubscribe then takes effect,
  // so no subscriber is left.
  EXPECT_EQ(client.Read(), R"({"id":1,"data":1})");
  EXPECT_EQ(server.Node.NumLocalSubscribers(1, "a"), 0);
  // The old unsubscribe is used up and must not end this new subscription.
  EXPECT_EQ(client.Ask(R"({"id":3,"do":"subscribe","channel":"1/a","data":2})"), R"({"id":3,"data":2})");
  ASSERT_OK(server.Node.Publish(1, "a", "5"));
  EXPECT_EQ(client.Read(), Message("5"));
}

TEST_F(Hub, SaysWhatItRefuses) {
  gate.Subscribe = [](const Client&, std::string_view channel, const std::string&) -> Result<live::SubscribeReply> {
    if (channel == "1/fails") {
      // An ordinary error's text must stay on the server; the client gets the general internal
      // error.
      return errors::New("password is 123");
    }
    if (channel == "1/forbidden") {
      // A `ClientError` is passed on with its own code and message.
      return errors::Of(ClientError{.Code = 403, .Message = "Forbidden"});
    }
    if (channel == "1/breaks") {
      // Leaves the hook without a reply, which must look to the client just like the returned
      // error above.
      errors::Fail("password is 123");
    }
    return live::SubscribeReply();
  };
  LiveClient client = server.Connect();
  // Fragments that the loop puts between `{"id":1,` and `}`. They have a usable id, so the refusal
  // is an answer and the connection stays.
  const std::pair<std::string, std::string_view> cases[] = {
      {R"("do":"dance")", R"({"code":107,"message":"bad request"})"},
      {R"("do":"subscribe")", R"({"code":107,"message":"bad request"})"},
      {R"("do":"publish","channel":")" + std::string(256, 'a') + "\"", R"({"code":107,"message":"bad request"})"},
      {R"("do":"subscribe","channel":"1/fails")", R"({"code":100,"message":"internal server error","temporary":true})"},
      {R"("do":"subscribe","channel":"1/breaks")",
       R"({"code":100,"message":"internal server error","temporary":true})"},
      {R"("do":"subscribe","channel":"1/forbidden")", R"({"code":403,"message":"Forbidden"})"},
  };
  for (const auto& [request, error] : cases) {
    EXPECT_EQ(client.Ask(text::Concat(R"({"id":1,)", request, "}")), text::Concat(R"({"id":1,"error":)", error, "}"));
  }
  // Refused subscriptions must not leave empty channels behind.
  EXPECT_EQ(server.Node.Count().Channels, 0);

  // Fills the client's limit with "1/0" to "1/127".
  for (int i = 0; i < 128; ++i) {
    ASSERT_EQ(client.Ask(text::Format(R"({"id":1,"do":"subscribe","channel":"1/%d"})", i)), R"({"id":1})");
  }
  // "1/7" is one of the 128, and this is reported before the full limit is. "1/128" would be the
  // 129th.
  EXPECT_EQ(client.Ask(R"({"id":2,"do":"subscribe","channel":"1/7"})"),
            R"({"id":2,"error":{"code":409,"message":"already subscribed"}})");
  EXPECT_EQ(client.Ask(R"({"id":3,"do":"subscribe","channel":"1/128"})"),
            R"({"id":3,"error":{"code":429,"message":"too many subscriptions"}})");
}

TEST_F(Hub, EndsWhoDoesNotSpeakTheProtocol) {
  // Not JSON objects, or without a positive number as id. The connection ends with each, so each
  // needs a new client.
  for (const std::string_view text :
       {"", "[1]", "7", R"({"do":"ping"})", R"({"id":0,"do":"ping"})", R"({"id":"1"})", R"({"id":1,"do":"ping"} x)"}) {
    LiveClient client = server.Connect();
    EXPECT_EQ(client.Ask(text), R"({"event":"goodbye","code":3503,"reason":"bad message","reconnect":false})") << text;
    EXPECT_EQ(client.Read(), "closed 3503 bad message");
  }
  LiveClient binary = server.Connect();
  // The same text would be a good request in a text frame; it is the binary frame that is refused.
  ASSERT_OK(binary.Connection().Write(ctx, websocket::Opcode::Binary, R"({"id":1,"do":"ping"})"));
  EXPECT_THAT(binary.Read(), HasSubstr("3503"));
  LiveClient wordy = server.Connect();
  // One byte over 1 MiB. The connection is closed with WebSocket's code for a message too big, and
  // no goodbye comes before it.
  EXPECT_EQ(wordy.Ask(std::string((1 << 20) + 1, ' ')), "closed 1009 ");
}

TEST_F(Hub, DecidesTwelveRequestsOfAClientAtOnce) {
  std::atomic<int> running = 0;
  std::atomic<int> most = 0;
  tasks::Signal full;
  tasks::Signal proceed;
  gate.Call = [&](const Client& client, std::string_view, const std::string&) -> Result<MethodAnswer> {
    const int now = ++running;
    most = std::max<int>(most, now);
    // The twelfth call tells the test that the client's share is full. None can return before
    // `proceed`, so the other 18 of the 30 have to wait.
    if (now == 12) {
      full.Set();
    }
    TRY(proceed.Wait(client.Context));
    --running;
    return MethodAnswer{.Data = "1"};
  };
  LiveClient client = server.Connect();
  LiveClient other = server.Connect();
  for (int id = 1; id <= 30; ++id) {
    client.Send(text::Format(R"({"id":%d,"do":"call"})", id));
  }
  ASSERT_OK(full.Wait(ctx));
  // The limit is for one client, so another is served meanwhile.
  EXPECT_EQ(other.Ask(R"({"id":1,"do":"ping"})"), R"({"id":1})");
  proceed.Set();
  for (int id = 1; id <= 30; ++id) {
    // The ids aren't compared, because calls that run at once may be answered in any order.
    EXPECT_THAT(client.Read(), HasSubstr("\"data\":1"));
  }
  EXPECT_EQ(most, 12);
}

TEST_F(Hub, TellsOfThoseWhoComeAndGo) {
  // Data 0 makes a subscriber who is neither counted as present nor told who comes and goes.
  gate.Subscribe = [](const Client&, std::string_view, const std::string& data) {
    return live::SubscribeReply{.Presence = data != "0", .JoinLeave = data != "0"};
  };
  const std::string subscribe = R"({"id":1,"do":"subscribe","channel":"1/a","data":)";
  LiveClient unseen = server.Connect();
  unseen.Ask(subscribe + "0}");
  LiveClient first = server.Connect();
  first.Ask(subscribe + "1}");
  std::optional<LiveClient> second = server.Connect();
  // Runs to the end of the welcome, closing brace included; `event` cuts the brace off to add the
  // user.
  const std::string id = second->Welcome().substr(second->Welcome().find(R"("client")"));
  second->Ask(subscribe + "1}");
  const auto event = [&](std::string_view name) {
    return text::Concat(R"({"event":")", name, R"(","channel":"1/a",)", text::TrimSuffix(id, "}"), R"(,"user":"7"})");
  };
  // The first text after its own answer, so a client isn't told of its own join.
  EXPECT_EQ(first.Read(), event("join"));
  EXPECT_EQ(MUST(server.Node.ClientCount(1, "a")), 2);
  // Includes `unseen`, whom `ClientCount` leaves out.
  EXPECT_EQ(server.Node.NumLocalSubscribers(1, "a"), 3);
  second.reset();
  EXPECT_EQ(first.Read(), event("leave"));
  EXPECT_EQ(MUST(server.Node.ClientCount(1, "a")), 1);
  // The same channel name in another organisation is another channel.
  EXPECT_EQ(MUST(server.Node.ClientCount(2, "a")), 0);
  // No join or leave was waiting before this answer.
  EXPECT_EQ(unseen.Ask(R"({"id":9,"do":"ping"})"), R"({"id":9})");
}

TEST_F(Hub, SendsClientsAwayWithAReason) {
  gate.Connect = [](const Client&, int64_t clients) {
    // The count includes the newcomer, so the second client sees 2 and is sent away.
    return clients > 1 ? std::optional(CloseReason{.Code = 3504, .Reason = "connection limit"}) : std::nullopt;
  };
  LiveClient first = server.Connect();
  LiveClient second = server.Connect();
  EXPECT_EQ(second.Read(), R"({"event":"goodbye","code":3504,"reason":"connection limit","reconnect":false})");
  EXPECT_EQ(second.Read(), "closed 3504 connection limit");
  EXPECT_EQ(server.Node.Count().Clients, 1);

  int pings = 0;
  std::string heard;
  while (!heard.contains("goodbye")) {
    // The timer must be set before the clock moves, or the step would pass it by.
    server.Clock.AwaitTimers(1);
    server.Clock.Advance(25s);
    server.Clock.AwaitTimers(1);  // The server has looked at the time.
    ++pings;
    // The server may have closed the connection already, so a failed write is no failure of the
    // test; the goodbye can still be read.
    first.Connection().Write(ctx, websocket::Opcode::Text, R"({"id":1,"do":"ping"})").Ignore();
    heard = first.Read();
  }
  EXPECT_EQ(heard, R"({"event":"goodbye","code":3003,"reason":"sign in again","reconnect":true})");
  // Between 132 and 158 rounds of 25 seconds, so the client is sent away after about an hour, with
  // some room on both sides.
  EXPECT_GE(pings, 55min / 25s);
  EXPECT_LE(pings, 65min / 25s + 2);

  LiveClient last = server.Connect();
  server.Node.Shutdown();
  EXPECT_EQ(last.Read(), R"({"event":"goodbye","code":3001,"reason":"shutdown","reconnect":true})");
  LiveClient late = server.Connect();
  // After the shutdown a newcomer is still told why it must go.
  EXPECT_THAT(late.Read(), HasSubstr("3001"));
}

TEST_F(Hub, DropsWhoReadsTooSlowly) {
  LiveClient slow = server.Connect();
  LiveClient quick = server.Connect();
  EXPECT_EQ(slow.Ask(R"({"id":1,"do":"subscribe","channel":"1/a"})"), R"({"id":1})");
  EXPECT_EQ(quick.Ask(R"({"id":1,"do":"subscribe","channel":"1/a"})"), R"({"id":1})");
  const std::string large = text::Concat("\"", std::string(16 << 20, 'x'), "\"");
  for (const std::string& data : {large, std::string("1"), std::string("2")}) {
    ASSERT_OK(server.Node.Publish(1, "a", data));
    // `quick` reads before the next message is published, so nothing piles up for it. Comparing
    // inside `EXPECT_TRUE` keeps 16 MiB out of the output of a failure.
    EXPECT_TRUE(quick.Read() == Message(data));
  }
  EXPECT_TRUE(slow.Read() == Message(large));
  // The large message still arrives whole, but "1" and "2" are given up for the goodbye.
  EXPECT_EQ(slow.Read(), R"({"event":"goodbye","code":3002,"reason":"slow client","reconnect":true})");
  EXPECT_EQ(slow.Read(), "closed 3002 slow client");
}

TEST_F(Hub, KeepsTheOrderForEverybodyOnALargeChannel) {
  constexpr int Clients = 600;
  constexpr int Publishers = 4;
  constexpr int Messages = 10;
  std::list<LiveClient> clients;
  while (clients.size() < Clients) {
    EXPECT_EQ(clients.emplace_back(server.Connect()).Ask(R"({"id":1,"do":"subscribe","channel":"1/a"})"),
              R"({"id":1})");
  }
  tasks::Group publishers;
  for (int publisher = 0; publisher < Publishers; ++publisher) {
    publishers.Start([&, publisher](const Context&) -> Result<> {
      for (int i = 0; i < Messages; ++i) {
        // Gives each message a number of its own: the fourth of publisher 2 is 203.
        TRY(server.Node.Publish(1, "a", std::to_string(100 * publisher + i)));
      }
      return {};
    });
  }
  ASSERT_OK(publishers.Wait());
  std::string expected;
  for (LiveClient& client : clients) {
    std::string received;
    for (int i = 0; i < Publishers * Messages; ++i) {
      received += client.Read();
    }
    // How the publishers' messages mix is left to chance, so the first client's order becomes the
    // measure for the others. Each reads 4 times 10 messages.
    expected = expected.empty() ? received : expected;
    ASSERT_EQ(received, expected);
  }
}

}  // namespace
}  // namespace lumeris::hub
