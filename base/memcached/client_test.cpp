/*
 * Checks the client against a real memcached, and against a scripted server for answers that
 * memcached would not give. The clients mostly have a single connection and a long timeout, so
 * that bytes left over from one command would disturb the next, and a slow machine does not fail a
 * test.
 */
#include "base/memcached/client.h"

#include "base/http/testkit/raw_server.h"
#include "base/memcached/testkit/server.h"
#include "base/net/errors.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::memcached {
namespace {

using testing::HasSubstr;

const Context ctx;

Client PatientClient(std::string address) {
  return {{.Address = std::move(address), .PoolSize = 1, .Timeout = 1min}, tasks::Clock::System()};
}

TEST(MemcachedClient, CarriesAnyBytes) {
  const testkit::Server server;
  Client client = PatientClient(server.Address());
  // The letter takes two bytes in UTF-8, so the key has 250, the longest that is allowed.
  const std::string key = text::Repeat("ä", 125);

  // The explicit length 8 keeps the NUL at the end. Repeated, it makes 400,000 bytes full of what
  // looks like the end of a reply. The empty value must not be mistaken for a miss.
  for (const std::string& value : {text::Repeat(std::string("\r\nEND\r\n\0", 8), 50'000), std::string()}) {
    EXPECT_FAILS(client.Get(ctx, key), ErrCacheMiss);
    ASSERT_OK(client.Set(ctx, key, value, 1h));
    EXPECT_TRUE(MUST(client.Get(ctx, key)) == value);
    EXPECT_OK(client.Delete(ctx, key));
    EXPECT_FAILS(client.Delete(ctx, key), ErrCacheMiss);
  }
  // Two MiB are more than memcached stores in one entry by default. The client must remain usable
  // after the refusal.
  EXPECT_FAILS(client.Set(ctx, key, std::string(2 << 20, 'x'), 1h), HasSubstr("too large"));
  EXPECT_FAILS(client.Get(ctx, key), ErrCacheMiss);
}

TEST(MemcachedClient, ALifetimeOfMoreThanThirtyDaysIsNoDateIn1970) {
  const testkit::Server server;
  Client client = PatientClient(server.Address());
  for (const std::chrono::seconds lifetime : {1h, 30 * 24h, 31 * 24h}) {
    ASSERT_OK(client.Set(ctx, "k", "v", lifetime));
    // Sent as they are, the 2,678,400 seconds of 31 days would be read as a date long past. The
    // margin of 600 allows for delays, yet still catches the -1 of an entry that never expires.
    EXPECT_LT(std::abs(server.SecondsLeft("k") - lifetime.count()), 600);
  }
}

// Nothing listens on this port, so a client that tried to connect first would return another
// error.
TEST(MemcachedClient, RefusesAKeyThatCouldBeACommandBeforeItConnects) {
  Client client = PatientClient("127.0.0.1:" + std::to_string(lumeris::testkit::FreePort()));
  // The length 3 keeps the NUL inside the key, and 251 is one byte over the limit.
  for (const std::string& key : std::vector<std::string>{"", "a b", "a\r\nflush_all", "a\tb", "a\x7f",
                                                         std::string("a\0b", 3), std::string(251, 'k')}) {
    EXPECT_FAILS(client.Get(ctx, key), ErrMalformedKey);
    EXPECT_FAILS(client.Set(ctx, key, "v", 1h), ErrMalformedKey);
    EXPECT_FAILS(client.Delete(ctx, key), ErrMalformedKey);
  }
}

TEST(MemcachedClient, DropsAConnectionThatAnswersNonsenseOrNothing) {
  http::testkit::RawServer server;
  Client client = PatientClient(server.Address());
  for (const auto& [answer, failure] : std::initializer_list<std::pair<std::string, std::string>>{
           {"STORED\r\n", R"(unexpected response "STORED")"},
           {"VALUE other 0 1\r\nx\r\nEND\r\n", "malformed"},
           {"VALUE k 0 1\r\nxyz\r\nEND\r\n", "malformed"},
           {"VALUE k 0 -1\r\n", "malformed"},
           {"VALUE k 0 99999999999\r\n", "too large"},
           {"END\r\nEND\r\n", "malformed"},
           {std::string(1024, 'x'), "malformed"},
           {"VALUE k 0 1\r\nx\r\n", "unexpected EOF"},
       }) {
    tasks::Group caller;
    // Runs beside the test, which has to play the server while `Get` waits for its answer.
    caller.Start([&](const Context& running) { return client.Get(running, "k").Status(); });
    const auto peer = server.Accept();
    EXPECT_EQ(peer->ReadThrough("\r\n"), "get k\r\n");
    peer->Send(answer);
    // Only this answer is a proper beginning. Without the end of the stream the client would wait
    // for "END" until its timeout.
    if (failure == "unexpected EOF") {
      peer->Conn().CloseWrite();
    }
    EXPECT_FAILS(caller.Wait(), HasSubstr(failure));
    // Reading nothing means that the client has closed the connection. The next row relies on
    // that, since it accepts a new one.
    EXPECT_EQ(peer->Read(1), "") << answer;
  }

  // Nobody answers this client, so its own short timeout has to end the call.
  Client hasty({.Address = server.Address(), .Timeout = 20ms}, tasks::Clock::System());
  EXPECT_TRUE(net::IsTimeout(hasty.Get(ctx, "k").Err()));
}

}  // namespace
}  // namespace lumeris::memcached
