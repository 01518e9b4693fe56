/*
 * Checks the life of a session through the token service: creation, lookup, rotation, expiry,
 * revocation and cleanup. A typical case acts as a browser: `Open` yields a cookie, `Visit` looks
 * it up and then tries to rotate it, and `Stored` shows what the row holds afterwards. Limits are
 * crossed by advancing `console.Clock` to just before and just past them. Two more fixtures switch
 * on the session cache, the last with a Redis server that is stopped and started under a running
 * console.
 */
#include <latch>

#include "base/crypto/hash.h"
#include "base/redis/client.h"
#include "base/redis/testkit/server.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/models/errors.h"
#include "pkg/models/user_token_service.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/user/model.h"
#include "pkg/setting/cfg.h"

namespace lumeris::auth {
namespace {

using models::ErrUserTokenNotFound;
using models::UserToken;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

constexpr int64_t Ann = 7;
// Opens no session here; his id serves to show that a session is not found under a user who does
// not own it.
constexpr int64_t Bob = 8;

class UserTokensTest : public testkit::ConsoleTest {
 protected:
  // The settings follow the `secret_key` line, so text passed here must open its own section, or
  // its keys would fall under `[security]`. Tests that recompute a hash rely on the key being
  // "pepper".
  explicit UserTokensTest(std::string_view settings = "")
      : ConsoleTest(text::Concat("[security]\nsecret_key = pepper\n", settings)) {}

  UserToken Open(int64_t userID = Ann, std::string_view userAgent = "first") {
    return MUST(tokens.CreateToken(ctx, {.ID = userID}, net::ParseIP("192.0.2.1"), userAgent));
  }

  // Reads the row by its ids, so no cookie is presented by looking.
  UserToken Stored(const UserToken& token) { return MUST(tokens.GetUserToken(ctx, token.UserId, token.Id)); }

  /// What a request does with its cookie. Returns the new one, or "".
  std::string Visit(const std::string& cookie, std::string_view userAgent = "later") {
    UserToken token = MUST(tokens.LookupToken(ctx, cookie));
    // `TryRotateToken` changes `token` in place, so after true its `UnhashedToken` is the new
    // cookie. A visit that rotates nothing gives "", so a caller may assign the result to its
    // cookie only where a rotation is due.
    return MUST(tokens.TryRotateToken(ctx, token, net::ParseIP("2001:db8::1"), userAgent)) ? token.UnhashedToken : "";
  }

  static std::vector<int64_t> IDs(Result<std::vector<UserToken>> listed) {
    std::vector<int64_t> ids;
    for (const UserToken& token : *listed) {
      ids.push_back(token.Id);
    }
    return ids;
  }

  int64_t Now() const { return console.Clock.Now().Unix(); }

  // The base class is constructed before this member, so the console's services are there to refer
  // to.
  models::UserTokenService& tokens = *console.Services().AuthTokens;
};
ON_ALL_DATABASES(UserTokensTest);

TEST_P(UserTokensTest, StoresOnlyAKeyedHashAndNotesTheFirstSight) {
  const UserToken made = Open();
  EXPECT_THAT(made.UnhashedToken, testing::MatchesRegex("[0-9a-f]{32}"));
  const std::string hash = crypto::Sha256Hex(made.UnhashedToken + "pepper");
  // A new session has no earlier token, so the current and the previous hash are the same. The
  // empty last field is `UnhashedToken`, which the table does not hold.
  EXPECT_THAT(Stored(made),
              testing::FieldsAre(made.Id, Ann, hash, hash, "first", "192.0.2.1", false, 0, Now(), Now(), Now(), 0, ""));
  // What the table stores must not work as a cookie.
  EXPECT_FAILS(tokens.LookupToken(ctx, hash), ErrUserTokenNotFound);
  EXPECT_FAILS(tokens.GetUserToken(ctx, Bob, made.Id), ErrUserTokenNotFound);

  console.Clock.Advance(3s);
  const UserToken found = MUST(tokens.LookupToken(ctx, made.UnhashedToken));
  EXPECT_EQ(found.UnhashedToken, made.UnhashedToken);
  EXPECT_TRUE(found.AuthTokenSeen);
  // The first lookup came 3s after creation and set `SeenAt`. This one, 2s later, must leave it
  // alone, hence `Now() - 2`.
  console.Clock.Advance(2s);
  EXPECT_EQ(MUST(tokens.LookupToken(ctx, made.UnhashedToken)).SeenAt, Now() - 2);
}

TEST_P(UserTokensTest, RotatesWhenDueAndForgetsTheTokenBeforeTheLast) {
  const UserToken made = Open();
  const std::string first = made.UnhashedToken;
  // Ten minutes exactly is not yet due; one second more is.
  console.Clock.Advance(10min);
  EXPECT_EQ(Visit(first), "");
  console.Clock.Advance(1s);
  const std::string second = Visit(first);
  // The replaced hash moves to the previous place, the user agent and address become those of this
  // visit, and the token counts as unseen again. `UpdatedAt` keeps its value from creation, so the
  // renewal shows in the time before `CreatedAt`.
  EXPECT_THAT(Stored(made),
              testing::FieldsAre(made.Id, Ann, crypto::Sha256Hex(second + "pepper"), made.AuthToken, "later",
                                 "2001:db8::1", false, 0, Now(), made.CreatedAt, made.UpdatedAt, 0, ""));
  // Right after the rotation both tokens are accepted, and neither brings on another.
  EXPECT_EQ(Visit(first), "");
  EXPECT_EQ(Visit(second), "");

  // The next rotation puts `second` in the previous place. A row holds two hashes, so `first` is
  // then unknown.
  console.Clock.Advance(10min + 1s);
  EXPECT_NE(Visit(second), "");
  EXPECT_FAILS(tokens.LookupToken(ctx, first), ErrUserTokenNotFound);
}

TEST_P(UserTokensTest, ASessionInUseOutlastsAShortLimit) {
  setting::Cfg& cfg = *console.Services().Cfg;
  // A token is due once it is older than ten minutes or a quarter of the limit, whichever is less.
  // `renewedAfter` is the first multiple of `step` beyond that: a quarter of 90s is 22.5s, so 30s;
  // a quarter of 15min is 225s, which a visit hits exactly without effect, so 300s; for 40min and
  // for seven days it is 10min, so 20min.
  const struct {
    Duration limit;
    Duration step;
    Duration renewedAfter;
  } cases[] = {
      {90s, 10s, 30s},
      {15min, 75s, 225s + 75s},
      {40min, 10min, 20min},
      {7 * 24h, 10min, 20min},
  };
  for (const auto& [limit, step, renewedAfter] : cases) {
    SCOPED_TRACE(FormatDuration(limit));
    // The service keeps a reference to the configuration, so the change reaches it while it runs.
    cfg.LoginMaxInactiveLifetime = limit;
    std::string cookie = Open().UnhashedToken;
    // Twice the limit shows that use prolongs the session. The bound of a day keeps the seven-day
    // case to 72 renewals.
    for (Duration used{}; used < 2 * limit && used < 24h; used += renewedAfter) {
      for (Duration age = step; age < renewedAfter; age += step) {
        console.Clock.Advance(step);
        ASSERT_EQ(Visit(cookie), "") << FormatDuration(used + age);
      }
      console.Clock.Advance(step);
      cookie = Visit(cookie);
      ASSERT_NE(cookie, "");
    }
    // However late in a token's time it was, the last use leaves three quarters of the limit.
    console.Clock.Advance(limit * 3 / 4);
    EXPECT_OK(tokens.LookupToken(ctx, cookie));
    // The lookup at three quarters did not rotate, so the time still counts from the last
    // rotation. At exactly the full limit the session is over.
    console.Clock.Advance(limit / 4);
    EXPECT_FAILS(tokens.LookupToken(ctx, cookie), models::ErrInvalidSessionToken);
  }
}

TEST_P(UserTokensTest, SlowRequestsThatSetOutWithOneTokenRenewItOnce) {
  std::string cookie = Open().UnhashedToken;
  console.Clock.Advance(11min);
  std::vector<UserToken> slow;
  // All three read the session before any of them renews it, so they hold the same state.
  for (int panel = 0; panel < 3; ++panel) {
    slow.push_back(MUST(tokens.LookupToken(ctx, cookie)));
  }
  std::vector<std::string> answers;
  for (UserToken& token : slow) {
    // The first attempt succeeds, which `answers.back()` below depends on. The others still carry
    // the hash that it replaced, and must fail even though the new token has been seen by then.
    if (MUST(tokens.TryRotateToken(ctx, token, std::nullopt, ""))) {
      answers.push_back(token.UnhashedToken);
    }
    // The browser goes on with the newest token before the next panel has its answer.
    EXPECT_OK(tokens.LookupToken(ctx, answers.back()));
  }
  EXPECT_THAT(answers, testing::SizeIs(1));
  EXPECT_OK(tokens.LookupToken(ctx, answers.front())) << "a request that was long on its way";
}

TEST_P(UserTokensTest, ASlowRequestOfThePreviousTokenRenewsNothing) {
  const std::string previous = Open().UnhashedToken;
  console.Clock.Advance(11min);
  const std::string current = Visit(previous);
  // The slow request set out before the current token arrived, which is then not used for a while.
  const UserToken slow = MUST(tokens.LookupToken(ctx, previous));
  // The waits add up to 2 and 12 minutes after the rotation: past the minute after which the
  // previous token can call for another, then past the ten-minute interval too. Each round starts
  // from a fresh copy, as `TryRotateToken` may change its argument.
  for (const Duration takes : {2min, 10min}) {
    console.Clock.Advance(takes);
    UserToken token = slow;
    EXPECT_FALSE(MUST(tokens.TryRotateToken(ctx, token, std::nullopt, "")));
  }
  // Had the slow request renewed the session, `current` would have been replaced and unknown. It
  // is still valid, and at twelve minutes due.
  EXPECT_NE(Visit(current), "");
}

TEST_P(UserTokensTest, ASessionInUseOutlastsAShortLimitAlsoWhenItsNewTokenIsLost) {
  // A quarter of 60s is 15s, so the visit at 20s renews the session. The cookie is never replaced,
  // so the next renewal must come from the previous token before 80s, when the session would end.
  // A fixed wait of more than a minute would be too late, so that wait has to shrink with the
  // limit.
  console.Services().Cfg->LoginMaxInactiveLifetime = 60s;
  const std::string cookie = Open().UnhashedToken;
  for (Duration used{}; used < 5min; used += 5s) {
    console.Clock.Advance(5s);
    // The check is the `MUST` around the lookup in `Visit`: the old cookie has to be accepted all
    // 60 times.
    Visit(cookie);
  }
}

TEST_P(UserTokensTest, ABrowserThatMissesItsNewTokenKeepsTheOldAndGetsAnother) {
  const std::string old = Open().UnhashedToken;
  console.Clock.Advance(11min);
  const std::string missed = Visit(old);
  // One minute after the rotation the old token may still belong to a late request. One second
  // more, with the new token never presented, means that it was lost.
  console.Clock.Advance(1min);
  EXPECT_EQ(Visit(old), "");
  console.Clock.Advance(1s);
  const std::string lost = Visit(old);
  ASSERT_NE(lost, "");
  // This renewal replaced the token that did not arrive and left `old` as the previous one, so the
  // browser can go on with it.
  EXPECT_FAILS(tokens.LookupToken(ctx, missed), ErrUserTokenNotFound);

  // The newest token is presented once, and then the browser is back with the old one.
  const UserToken seen = MUST(tokens.LookupToken(ctx, lost));
  EXPECT_EQ(Visit(old), "");
  EXPECT_TRUE(Stored(seen).AuthTokenSeen) << "a request that set out before the rotation";
  // Once the current token has been seen, it takes two visits with the old one: the first only
  // clears the seen mark, and the second then finds an unseen token and renews it.
  console.Clock.Advance(1min + 1s);
  EXPECT_EQ(Visit(old), "");
  EXPECT_FALSE(Stored(seen).AuthTokenSeen);
  EXPECT_NE(Visit(old), "");
  EXPECT_OK(tokens.LookupToken(ctx, old));
}

TEST_P(UserTokensTest, OfParallelRotationsOneWins) {
  constexpr int Requests = 8;
  std::string cookie = Open().UnhashedToken;
  for (int round = 0; round < 10; ++round) {
    console.Clock.Advance(11min);
    std::vector<std::string> answers(Requests);
    // Holds every request until all have looked up the same cookie, so that their rotations
    // compete. All eight tasks must run at once for it to open.
    std::latch lookedUp(Requests);
    tasks::Group requests(ctx, tasks::Group::OnFailure::KeepGoing);
    for (std::string& answer : answers) {
      requests.Start([&](const Context&) -> Result<> {
        // The result is unwrapped only after the latch. Returning early on a failed lookup would
        // leave the other seven waiting forever.
        Result<UserToken> found = tokens.LookupToken(ctx, cookie);
        lookedUp.arrive_and_wait();
        UserToken token = TRY(found);
        if (TRY(tokens.TryRotateToken(ctx, token, std::nullopt, ""))) {
          // Each task writes its own element, and the vector is read only after `Wait`, so no lock
          // is needed.
          answer = token.UnhashedToken;
        }
        return {};
      });
    }
    ASSERT_OK(requests.Wait());
    std::erase(answers, "");
    ASSERT_THAT(answers, testing::SizeIs(1));
    // The seven losers got no new cookie, so the one they sent must still be accepted.
    EXPECT_OK(tokens.LookupToken(ctx, cookie));
    cookie = answers[0];
  }
}

TEST_P(UserTokensTest, TakesAnyUserAgent) {
  const UserToken made = Open(Ann, "\xFF" + text::Repeat("ä", 300));
  // The invalid byte becomes one U+FFFD and the text is cut to 255 characters, 1 + 254. The cut
  // counts characters, not bytes, as "ä" takes two bytes in UTF-8.
  EXPECT_EQ(Stored(made).UserAgent, "\uFFFD" + text::Repeat("ä", 254));
  console.Clock.Advance(11min);
  // Each byte here starts a two-byte character that never ends; rotation has to cope with such
  // text as creation does.
  EXPECT_NE(Visit(made.UnhashedToken, text::Repeat("\xC3", 300)), "");
}

TEST_P(UserTokensTest, ExpiresWithoutUseAndWithAge) {
  const UserToken idle = Open();
  const UserToken busy = Open();
  std::string cookie = busy.UnhashedToken;
  // The list of a user and the count of active sessions must agree on what is live. The count
  // takes no user, so it relies on Ann's sessions being the only ones.
  const auto expectOnly = [&](const std::vector<int64_t>& live) {
    EXPECT_THAT(IDs(tokens.GetUserTokens(ctx, Ann)), testing::UnorderedElementsAreArray(live));
    EXPECT_EQ(MUST(console.Services().ActiveTokens->ActiveTokenCount(ctx)), std::ssize(live));
  };

  console.Clock.Advance(7 * 24h - 1s);
  expectOnly({idle.Id, busy.Id});
  // Renewed one second before the seven days are over, so `busy` passes the limit that ends
  // `idle`.
  cookie = Visit(cookie);
  console.Clock.Advance(1s);
  expectOnly({busy.Id});
  const Result<UserToken> expired = tokens.LookupToken(ctx, idle.UnhashedToken);
  ASSERT_FAILS(expired, models::ErrInvalidSessionToken);
  EXPECT_THAT(expired.Err().As<models::TokenExpiredError>(), testing::Pointee(testing::FieldsAre(Ann, idle.Id)));

  // No step reaches seven days without use, and together they make 23 days less a second. With the
  // 7 days before, the session is one second short of 30 days, where its age ends it although it
  // was renewed just then.
  for (const Duration step : {Duration(6 * 24h), Duration(6 * 24h), Duration(6 * 24h), Duration(5 * 24h - 1s)}) {
    console.Clock.Advance(step);
    cookie = Visit(cookie);
  }
  expectOnly({busy.Id});
  console.Clock.Advance(1s);
  expectOnly({});
  EXPECT_FAILS(tokens.LookupToken(ctx, cookie), "invalid session token: user token expired");
}

TEST_P(UserTokensTest, RevokesASessionThatHasChangedSinceItWasRead) {
  // Both copies are from before the rotation, so their hashes are out of date. Revoking has to go
  // by session and user id.
  const UserToken hard = Open();
  const UserToken soft = Open();
  console.Clock.Advance(11min);
  const std::string hardCookie = Visit(hard.UnhashedToken);
  const std::string softCookie = Visit(soft.UnhashedToken);
  for (const bool softly : {false, true}) {
    EXPECT_FAILS(tokens.RevokeToken(ctx, {.Id = hard.Id, .UserId = Bob}, softly), ErrUserTokenNotFound);
  }

  EXPECT_OK(tokens.RevokeToken(ctx, hard, /*soft=*/false));
  EXPECT_FAILS(tokens.LookupToken(ctx, hardCookie), ErrUserTokenNotFound);
  // A hard revocation deletes the row, so there is nothing to revoke a second time. A soft one
  // keeps it, and the lookup can say why it refuses.
  EXPECT_FAILS(tokens.RevokeToken(ctx, hard, /*soft=*/false), ErrUserTokenNotFound);

  EXPECT_OK(tokens.RevokeToken(ctx, soft, /*soft=*/true));
  EXPECT_FAILS(tokens.LookupToken(ctx, softCookie), "invalid session token: user token revoked");
  EXPECT_THAT(IDs(tokens.GetUserTokens(ctx, Ann)), IsEmpty());
  // A live session beside the revoked one shows that the list below leaves it out.
  Open();
  EXPECT_THAT(IDs(tokens.GetUserRevokedTokens(ctx, Ann)), UnorderedElementsAre(soft.Id));
}

TEST_P(UserTokensTest, RevokesAllOfSomeUsers) {
  for (const int64_t userID : {1, 1, 2, 3, 4}) {
    Open(userID);
  }
  EXPECT_OK(tokens.RevokeAllUserTokens(ctx, 1));
  // An empty list must succeed and revoke nothing; user 3 would lose a session if it meant
  // everyone.
  EXPECT_OK(tokens.BatchRevokeAllUserTokens(ctx, {}));
  EXPECT_OK(tokens.BatchRevokeAllUserTokens(ctx, std::vector<int64_t>{2, 4}));
  for (const int64_t userID : {1, 2, 3, 4}) {
    EXPECT_EQ(IDs(tokens.GetUserTokens(ctx, userID)).size(), userID == 3 ? 1U : 0U) << userID;
  }
}

TEST_P(UserTokensTest, CleansUpAtTheStart) {
  const UserToken expired = Open();
  console.Clock.Advance(1s);
  const UserToken live = Open();
  // `expired` is now exactly seven days old and `live` one second less.
  console.Clock.Advance(7 * 24h - 1s);

  tasks::Group background;
  // The clock is not advanced from here on, so the deletion must come before the first twelve-hour
  // wait. `Run` goes on until it is canceled and then returns that error.
  background.Start([&](const Context& running) { return console.Services().AuthTokenCleanup->Run(running); });
  EXPECT_SOON(tokens.GetUserToken(ctx, Ann, expired.Id).Ok(), false);
  background.Cancel();
  EXPECT_FAILS(background.Wait(), ErrCanceled);
  EXPECT_OK(tokens.GetUserToken(ctx, Ann, live.Id));
}

class CachedUserTokensTest : public UserTokensTest {
 protected:
  CachedUserTokensTest() : UserTokensTest("[feature_toggles]\nenable = sessionRemoteCache") {}
};
ON_ALL_DATABASES(CachedUserTokensTest);

TEST_P(CachedUserTokensTest, KeepsASessionFifteenSecondsWithoutItsToken) {
  const UserToken made = Open();
  const std::string key = "auth_token:" + made.AuthToken;
  remotecache::RemoteCache& cache = *console.Services().RemoteCache;
  // An entry that is not a session counts as a miss: the lookup goes to the database and
  // overwrites it, though it had an hour left.
  MUST(cache.Set(ctx, key, std::string("no session"), 1h));
  MUST(tokens.LookupToken(ctx, made.UnhashedToken));
  EXPECT_EQ(MUST(cache.Get<UserToken>(ctx, key)).UnhashedToken, "");

  // The row is gone, so the lookup after 14s can only come from the cache, with the presented
  // token filled in again. After 16s the entry has expired and the database decides.
  MUST(tokens.RevokeToken(ctx, made, /*soft=*/false));
  console.Clock.Advance(14s);
  EXPECT_EQ(MUST(tokens.LookupToken(ctx, made.UnhashedToken)).UnhashedToken, made.UnhashedToken);
  console.Clock.Advance(2s);
  EXPECT_FAILS(tokens.LookupToken(ctx, made.UnhashedToken), ErrUserTokenNotFound);
}

TEST_P(CachedUserTokensTest, KeepsNoneThatIsAboutToBeRotated) {
  // Rotation is due after 10min, or after 4min as a quarter of 16min. The lookups come 30s before
  // that, and a session they had cached would still be found after its row is deleted.
  for (const auto& [limit, renewedAfter] : {std::pair<Duration, Duration>(7 * 24h, 10min), {16min, 4min}}) {
    console.Services().Cfg->LoginMaxInactiveLifetime = limit;
    const UserToken made = Open();
    console.Clock.Advance(renewedAfter - 30s);
    MUST(tokens.LookupToken(ctx, made.UnhashedToken));
    MUST(tokens.RevokeToken(ctx, made, /*soft=*/false));
    EXPECT_FAILS(tokens.LookupToken(ctx, made.UnhashedToken), ErrUserTokenNotFound);
  }
}

class SessionsInRedisTest : public testing::TestWithParam<std::string_view> {
 protected:
  const Context ctx;
  // Declared before `console`, whose settings need its address; it is also destroyed after it.
  redis::testkit::Server redis;
  testkit::Console console{{.Driver = GetParam(),
                            .Settings = "[feature_toggles]\nenable = sessionRemoteCache userRemoteCache\n"
                                        "[remote_cache]\ntype = redis\nencryption = true\nconnstr = addr=" +
                                        redis.Address()}};
};
ON_ALL_DATABASES(SessionsInRedisTest);

TEST_P(SessionsInRedisTest, TheDatabaseServesWhileRedisIsDownAndNoLonger) {
  const wiring::Graph& graph = console.Services();
  const testkit::Account ann = console.NewUser("ann");
  const auto expectRedisInUse = [&](testkit::Caller& browser) {
    // Counted, not looked for: what the server stores there expires in real time.
    redis::Client direct({.Address = redis.Address()});
    EXPECT_THAT(browser.Get("/api/login/ping"), testkit::Answered(200));
    EXPECT_THAT(MUST(direct.Do(ctx, {"INFO", "commandstats"})).Text, testing::HasSubstr("cmdstat_set:"));

    // Ann must have just one session here. On the second call this holds because the first call
    // deleted the earlier one.
    const UserToken token = MUST(graph.AuthTokens->GetUserTokens(ctx, ann.ID)).at(0);
    // Puts the session into Redis by hand, for an hour, before its row is deleted, so the next
    // answer does not depend on an entry that may expire meanwhile.
    MUST(graph.RemoteCache->Set(ctx, "auth_token:" + token.AuthToken, token, 1h));
    MUST(graph.AuthTokens->RevokeToken(ctx, token, /*soft=*/false));
    EXPECT_THAT(browser.Get("/api/login/ping"), testkit::Answered(200)) << "only Redis knows this session";
  };
  testkit::Caller revoked = console.As(ann);
  expectRedisInUse(revoked);

  redis.Stop();
  console.Clock.Advance(6s);  // The process forgets the user.
  // With Redis down the lookup falls back to the database, where this session was deleted.
  EXPECT_THAT(revoked.Get("/api/login/ping"), testkit::Answered(401));
  testkit::Caller browser = console.Stranger();
  ASSERT_THAT(browser.LogIn("ann", ann.Password), testkit::Answered(200));
  EXPECT_THAT(browser.Get("/api/login/ping"), testkit::Answered(200));

  redis.Start();
  // The same console must return to Redis by itself, without a restart.
  expectRedisInUse(browser);
}

}  // namespace
}  // namespace lumeris::auth
