/*
 * Runs the client against a Redis server from the testkit and, where the answers must be malformed
 * or missing, against a raw server whose bytes the test sends itself. Together the tests settle
 * when a connection is kept and when it is dropped: a refusal keeps it, while nonsense, a timeout
 * or a cancelled call gives it up. A pool of one makes this visible, because the next command must
 * then use the same connection or open a new one.
 */
#include "base/redis/client.h"

#include "base/http/testkit/raw_server.h"
#include "base/net/errors.h"
#include "base/redis/testkit/server.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::redis {
namespace {

using testing::HasSubstr;

const Context ctx;

// Replaces the default limit of three seconds, so that a slow machine doesn't fail the tests that
// aren't about time.
Options Patient(Options options) {
  options.Timeout = 1min;
  return options;
}

TEST(RedisClient, CarriesAnyBytesAndEveryKindOfReply) {
  const testkit::Server server;
  Client client(Patient({.Address = server.Address()}));
  // The explicit length keeps the final zero byte, at which a plain literal would end.
  const std::string key("a key\r\n\0", 8);
  // Seven bytes 50,000 times make 350,000, far more than the 16 KiB that are read at once, so the
  // reply has to be put together from many reads. Its content imitates line ends and a nil reply,
  // which must not end the value early.
  const std::string value = text::Repeat(std::string("\r\n$-1\0\xff", 7), 50'000);

  EXPECT_EQ(MUST(client.Get(ctx, key)), std::nullopt);
  ASSERT_OK(client.Set(ctx, key, value, 1h));
  // Compared inside EXPECT_TRUE so that a failure doesn't print both long values.
  EXPECT_TRUE(MUST(client.Get(ctx, key)) == value);
  EXPECT_NEAR(static_cast<double>(MUST(client.Do(ctx, {"TTL", key})).Integer), 3600, 600);
  // An empty value must come back as present, not as a missing key.
  ASSERT_OK(client.Set(ctx, key, {}, 1h));
  EXPECT_EQ(MUST(client.Get(ctx, key)), "");
  EXPECT_OK(client.Del(ctx, key));
  EXPECT_OK(client.Del(ctx, key));
  EXPECT_EQ(MUST(client.Get(ctx, key)), std::nullopt);

  // Redis turns Lua's false into nil, here inside a nested list.
  const Reply nested = MUST(client.Do(ctx, {"EVAL", "return {-7, {'a', false}, 'b'}", "0"}));
  EXPECT_EQ(nested.Elements.at(0).Integer, -7);
  EXPECT_EQ(nested.Elements.at(1).Elements.at(0).Text, "a");
  EXPECT_EQ(nested.Elements.at(1).Elements.at(1).Type, Reply::Kind::Nil);
  EXPECT_EQ(nested.Elements.at(2).Text, "b");
}

TEST(RedisClient, KeepsItsConnectionThroughARefusalAndFindsARestartedServer) {
  testkit::Server server;
  Client client(Patient({.Address = server.Address(), .PoolSize = 1}));
  // Redis numbers its connections, so the same number after the refusal proves that the connection
  // was kept.
  const int64_t connection = MUST(client.Do(ctx, {"CLIENT", "ID"})).Integer;
  ASSERT_OK(client.Do(ctx, {"LPUSH", "list", "x"}));
  EXPECT_THAT(client.Get(ctx, "list").Err().As<ServerError>()->Message, testing::StartsWith("WRONGTYPE"));
  EXPECT_EQ(MUST(client.Do(ctx, {"CLIENT", "ID"})).Integer, connection);

  server.Stop();
  server.Start();
  // The pooled connection ended with the old server process, yet the first command afterwards must
  // succeed, although the client never sends a command twice.
  EXPECT_OK(client.Get(ctx, "list"));
  server.Stop();
  EXPECT_FAILS(client.Get(ctx, "list"), HasSubstr("connection refused"));
  server.Start();
  EXPECT_OK(client.Get(ctx, "list"));
}

TEST(RedisClient, ManyTasksShareAFewConnections) {
  const testkit::Server server;
  Client client(Patient({.Address = server.Address(), .PoolSize = 2}));
  tasks::Group group;
  for (int task = 0; task < 8; task++) {
    group.Start([&, own = std::to_string(task)](const Context& running) -> Result<> {
      for (int round = 0; round < 50; round++) {
        // A reply that reached the wrong task would carry another task's number.
        EXPECT_EQ(TRY(client.Do(running, {"ECHO", own})).Text, own);
      }
      return {};
    });
  }
  ASSERT_OK(group.Wait());
  // CLIENT LIST has one line for each connection, so counting line ends counts connections.
  EXPECT_LE(text::Count(MUST(client.Do(ctx, {"CLIENT", "LIST"})).Text, "\n"), 2U);
}

TEST(RedisClient, DoesTransactionsAsOne) {
  const testkit::Server server;
  Client client(Patient({.Address = server.Address(), .PoolSize = 1}));
  const std::vector<Reply> replies =
      MUST(client.Transact(ctx, {{"HSET", "h", "a", "1"}, {"HGETALL", "h"}, {"EXPIRE", "gone", "1"}}));
  ASSERT_EQ(replies.size(), 3U);
  // HGETALL lists fields and values in turn, so element 1 is the value of "a".
  EXPECT_EQ(replies[1].Elements.at(1).Text, "1");
  EXPECT_EQ(replies[2].Integer, 0);
  EXPECT_TRUE(MUST(client.Transact(ctx, {})).empty());

  // An unknown command is refused while queueing, and EXEC then does nothing: "s" stays missing.
  // WRONGTYPE below arises only while EXEC runs, so the SET after it still takes effect.
  EXPECT_FAILS(client.Transact(ctx, {{"SET", "s", "1"}, {"DANCE"}}), HasSubstr("unknown command"));
  EXPECT_EQ(MUST(client.Get(ctx, "s")), std::nullopt);
  EXPECT_FAILS(client.Transact(ctx, {{"GET", "h"}, {"SET", "s", "2"}}), HasSubstr("WRONGTYPE"));
  EXPECT_EQ(MUST(client.Get(ctx, "s")), "2");
}

TEST(RedisClient, SignsInAndChoosesItsDatabaseOverTLS) {
  const net::testkit::Authority authority;
  const testkit::Server server({.Password = "sesame", .TLS = authority.Issue()});
  net::CertPool roots;
  roots.AppendCertsFromPEM(authority.Root());
  // Makes a new client each time, so that each call signs in and chooses its database anew.
  const auto get = [&](std::string password, int database, const net::CertPool& trusted) {
    Client client(Patient({.Address = server.Address(),
                           .Password = std::move(password),
                           .Database = database,
                           .TLS = MUST(net::TLSContext::ForClient({.RootCAs = trusted}))}));
    return client.Do(ctx, {"INCR", "visits"});
  };

  EXPECT_EQ(MUST(get("sesame", 3, roots)).Integer, 1);
  EXPECT_EQ(MUST(get("sesame", 3, roots)).Integer, 2);
  // Database 0 has its own "visits", so counting starts at 1 again.
  EXPECT_EQ(MUST(get("sesame", 0, roots)).Integer, 1);
  EXPECT_FAILS(get("wrong", 0, roots), HasSubstr("WRONGPASS"));
  EXPECT_FAILS(get("", 0, roots), HasSubstr("NOAUTH"));
  EXPECT_FAILS(get("sesame", 99, roots), HasSubstr("out of range"));
  EXPECT_FAILS(get("sesame", 0, {}), HasSubstr("certificate"));
}

TEST(RedisClient, DropsAConnectionThatAnswersNonsense) {
  http::testkit::RawServer server;
  Client client(Patient({.Address = server.Address(), .PoolSize = 1}));
  // In turn: no Redis reply at all, a reply of the wrong kind, a second reply nobody asked for, a
  // text that is cut short, and a list that announces far more elements than arrive.
  for (const auto& [answer, failure] : std::initializer_list<std::pair<std::string_view, std::string>>{
           {"HTTP/1.1 400 Bad Request\r\n", "Protocol error"},
           {":1\r\n", "unexpected reply to GET"},
           {"$1\r\na\r\n$1\r\nb\r\n", "more than one reply"},
           {"$5\r\nab", "unexpected EOF"},
           {"*2147483647\r\n:1\r\n", "unexpected EOF"},
       }) {
    tasks::Group caller;
    caller.Start([&](const Context& running) { return client.Get(running, "k").Status(); });
    const auto peer = server.Accept();
    // The request ends with the key, so all of it has been read before the answer goes out.
    peer->ReadThrough("k\r\n");
    peer->Send(answer);
    if (failure == "unexpected EOF") {
      // Without the end of the stream the client would wait for the rest until its time limit.
      peer->Conn().CloseWrite();
    }
    EXPECT_FAILS(caller.Wait(), HasSubstr(failure));
    // Reading to the end finishes only when the client has closed the connection. The next round's
    // Accept relies on that too, as the pool has room for just one.
    EXPECT_EQ(MUST(peer->ReadToEnd()), "") << answer;
  }
}

TEST(RedisClient, ASilentServerCostsTheTimeLimitOrLastsUntilTheContextEnds) {
  http::testkit::RawServer server;
  Client patient(Patient({.Address = server.Address(), .PoolSize = 1}));
  tasks::Group caller;
  caller.Start([&](const Context& running) { return patient.Get(running, "k").Status(); });
  const auto peer = server.Accept();
  peer->ReadThrough("k\r\n");
  // The first call holds the only connection, so this one spends its 10ms waiting for the pool.
  EXPECT_FAILS(patient.Get(ctx.WithTimeout(10ms), "waits for the only connection"), ErrDeadlineExceeded);
  caller.Cancel();
  EXPECT_FAILS(caller.Wait(), ErrCanceled);
  // The cancelled call's connection is closed, since a late reply on it would pass for the answer
  // to the next command.
  EXPECT_EQ(MUST(peer->ReadToEnd()), "");

  // The limit covers signing in as well: with a password, the client is already waiting for the
  // answer to AUTH.
  for (const char* password : {"", "never checked"}) {
    Client hasty({.Address = server.Address(), .Password = password, .Timeout = 20ms});
    EXPECT_TRUE(net::IsTimeout(hasty.Get(ctx, "k").Err()));
  }
}

TEST(RedisReplies, AreBounded) {
  ReplyParser longText;
  ASSERT_OK(longText.Feed("$999999999\r\n"));
  // An announced length alone is not refused; the failure comes once the bytes that have really
  // arrived exceed the limit.
  EXPECT_FAILS(longText.Feed(std::string(ReplyParser::MaxBytes, 'x')), "redis: reply is too large");

  ReplyParser longList;
  // Elements of three bytes reach the limit on elements before the one on bytes, so Feed still
  // succeeds and Next fails.
  ASSERT_OK(longList.Feed("*999999999\r\n" + text::Repeat("+\r\n", ReplyParser::MaxElements)));
  EXPECT_FAILS(longList.Next(), "redis: reply is too large");
}

}  // namespace
}  // namespace lumeris::redis
