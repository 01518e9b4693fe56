/*
 * Runs a subscriber against a real redis-server, and against a raw server whose replies the test
 * writes byte by byte. Both handlers put what they are told into one queue as text, so the tests
 * see messages and refusals in the order in which they came. The subscriber gets a manual clock,
 * and its pings fall due when a test advances that.
 */
#include "base/redis/subscriber.h"

#include "base/http/testkit/raw_server.h"
#include "base/redis/testkit/server.h"
#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"

namespace lumeris::redis {
namespace {

const Context ctx;

class RedisSubscriber : public testing::Test {
 protected:
  Subscriber::Handler Heard() {
    return [this](std::string_view channel, std::string_view data) {
      MUST(heard.Send(ctx, text::Concat(channel, " ", data)));
    };
  }

  Subscriber::RefusalHandler Refused() {
    return [this](std::string_view channel, const Error& reason) {
      MUST(heard.Send(ctx, text::Concat("no ", channel, ": ", reason.Text())));
    };
  }

  // The timeout ends the wait when an expected message never comes.
  std::string Next() { return MUST(heard.Receive(ctx.WithTimeout(1min))); }

  lumeris::testkit::ManualClock clock;
  tasks::Queue<std::string> heard{100};
};

TEST_F(RedisSubscriber, HearsAllFromTheConfirmationOnAndSurvivesARestart) {
  testkit::Server server({.Password = "sesame"});
  const Options options{.Address = server.Address(), .Password = "sesame", .Timeout = 1min};
  Client client(options);
  Subscriber subscriber(options, clock, Heard(), Refused());
  // Without a connection the signal is set at once. The channel is kept all the same, and the
  // messages on "a" below show that `Connect` subscribes to it.
  const auto early = subscriber.Subscribe("a");
  EXPECT_TRUE(early->IsSet());
  ASSERT_OK(subscriber.Connect(ctx));
  ASSERT_OK(subscriber.Subscribe("b")->Wait(ctx));
  // 500,000 bytes full of line ends and of what looks like nil replies. A parser that searched for
  // line ends instead of counting bytes would cut it apart.
  const std::string large = text::Repeat("\r\n$-1", 100'000);
  for (const std::string_view data : {std::string_view("1"), std::string_view(), std::string_view(large)}) {
    // Nobody subscribes to "c". If its message were delivered, it would turn up between those of
    // "a" and "b".
    for (const std::string_view channel : {"a", "c", "b"}) {
      ASSERT_OK(client.Do(ctx, {"PUBLISH", channel, data}));
    }
    EXPECT_TRUE(Next() == text::Concat("a ", data));
    EXPECT_TRUE(Next() == text::Concat("b ", data));
  }
  subscriber.Unsubscribe("a");

  server.Stop();
  server.Start();
  clock.Advance(2s);
  // PUBLISH answers with the number of receivers. It is 0 until the subscriber is back, and those
  // attempts are lost, so "back" is heard once.
  EXPECT_SOON(MUST(client.Do(ctx, {"PUBLISH", "b", "back"})).Integer, testing::Gt(0));
  EXPECT_EQ(Next(), "b back");
  // A channel given up before the restart must not be subscribed to anew.
  EXPECT_EQ(MUST(client.Do(ctx, {"PUBLISH", "a", "x"})).Integer, 0);
}

TEST_F(RedisSubscriber, TellsWhatTheServerRefuses) {
  const testkit::Server server;
  const Options options{.Address = server.Address(), .Timeout = 1min};
  Client client(options);
  Subscriber subscriber(options, clock, Heard(), Refused());
  ASSERT_OK(subscriber.Connect(ctx));
  ASSERT_OK(subscriber.Subscribe("a")->Wait(ctx));
  ASSERT_OK(subscriber.Subscribe("b")->Wait(ctx));
  EXPECT_FALSE(heard.Poll());

  // The server also ends the connection, and then refuses one of the two channels.
  ASSERT_OK(client.Do(ctx, {"ACL", "SETUSER", "default", "resetchannels", "&a"}));
  EXPECT_THAT(Next(), testing::StartsWith("no b: NOPERM "));
  EXPECT_EQ(MUST(client.Do(ctx, {"PUBLISH", "a", "1"})).Integer, 1);
  EXPECT_EQ(Next(), "a 1");

  ASSERT_OK(subscriber.Subscribe("c")->Wait(ctx));
  // `Poll` is enough here, since the refusal handler is told before the signal is set.
  EXPECT_THAT(heard.Poll().value_or(""), testing::StartsWith("no c: NOPERM "));
}

TEST_F(RedisSubscriber, LeavesAServerThatFallsSilent) {
  http::testkit::RawServer server;
  Subscriber subscriber({.Address = server.Address()}, clock, Heard(), Refused());
  ASSERT_OK(subscriber.Connect(ctx));
  const auto first = server.Accept();
  const auto waiting = subscriber.Subscribe("a");
  first->ReadThrough("a\r\n");
  // Pings go out after 2 and 4 seconds without an answer, and the connection is still kept. At 6
  // seconds the subscriber gives it up and connects again.
  for (int i = 0; i < 2; ++i) {
    clock.Advance(2s);
    first->ReadThrough("PING\r\n");
  }
  EXPECT_FALSE(waiting->IsSet());
  clock.Advance(2s);
  const auto second = server.Accept();
  second->ReadThrough("SUBSCRIBE\r\n$1\r\na\r\n");
  second->Send("*3\r\n$9\r\nsubscribe\r\n$1\r\na\r\n:1\r\n*3\r\n$7\r\nmessage\r\n$1\r\na\r\n$2\r\nhi\r\n");
  EXPECT_EQ(Next(), "a hi");
  // The signal handed out on the first connection must not stay unset, or whoever waits for it
  // would hang.
  EXPECT_TRUE(waiting->IsSet());
}

}  // namespace
}  // namespace lumeris::redis
