#include "plugin-sdk/azure/aztokenprovider/token_cache.h"

#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::aztokenprovider {
namespace {

constexpr errors::Named ErrRefused{"refused"};

/// Issues "1", "2" and so on, each for five minutes.
struct CountingRetriever final : TokenRetriever {
  std::string GetCacheKey() const override { return "key"; }

  Result<> Init() override {
    ++Inits;
    return InitOutcome;
  }

  Result<AccessToken> GetAccessToken(const Context& ctx, const Scopes&, const tasks::Clock& clock) const override {
    const int number = ++Exchanges;
    if (number == 1) {
      TRY(FirstExchange(ctx));
    }
    return AccessToken{std::to_string(number), clock.Now() + 5min};
  }

  Result<> InitOutcome;
  std::function<Result<>(const Context&)> FirstExchange = [](const Context&) { return Result<>(); };
  int Inits = 0;
  mutable std::atomic<int> Exchanges = 0;
};

class AzureTokenCache : public testing::Test {
 protected:
  Result<std::string> Token(const Context& ctx = {}) { return cache.GetAccessToken(ctx, retriever, {"scope"}); }

  /// Starts a caller whose exchange lasts until `proceed` is set, and waits until it has begun.
  void StartSlowRefresh(tasks::Group& group) {
    retriever->FirstExchange = [this](const Context& ctx) {
      begun.Set();
      return proceed.Wait(ctx);
    };
    StartCallers(group, 1);
    MUST(begun.Wait({}));
  }

  void StartCallers(tasks::Group& group, int count) {
    for (int i = 0; i < count; ++i) {
      group.Start([this](const Context& ctx) { return Token(ctx).Status(); });
    }
  }

  testkit::ManualClock clock;
  ConcurrentTokenCache cache{clock};
  const std::shared_ptr<CountingRetriever> retriever = std::make_shared<CountingRetriever>();
  tasks::Signal begun;
  tasks::Signal proceed;
};

TEST_F(AzureTokenCache, RenewsATokenInItsLastTwoMinutes) {
  EXPECT_EQ(MUST(Token()), "1");
  clock.Advance(3min - 1s);
  EXPECT_EQ(MUST(Token()), "1");
  clock.Advance(1s);
  EXPECT_EQ(MUST(Token()), "2");
}

TEST_F(AzureTokenCache, InitialisesTheFirstRetrieverOfAKeyUntilThatSucceeds) {
  retriever->InitOutcome = ErrRefused;
  EXPECT_FAILS(Token(), ErrRefused);
  EXPECT_EQ(retriever->Exchanges, 0);
  retriever->InitOutcome = {};

  const auto later = std::make_shared<CountingRetriever>();
  EXPECT_EQ(MUST(cache.GetAccessToken({}, later, {"a"})), "1");
  EXPECT_EQ(MUST(cache.GetAccessToken({}, later, {"b"})), "2");
  EXPECT_EQ(retriever->Inits, 2);
  EXPECT_EQ(later->Inits + later->Exchanges, 0);
}

TEST_F(AzureTokenCache, ARefreshHoldsUpOnlyThoseWhoThenShareItsToken) {
  tasks::Group callers;
  StartSlowRefresh(callers);
  StartCallers(callers, 4);
  EXPECT_EQ(MUST(cache.GetAccessToken({}, retriever, {"other"})), "2");

  tasks::Group impatient;
  StartCallers(impatient, 1);
  impatient.Cancel();
  EXPECT_FAILS(impatient.Wait(), ErrCanceled);

  proceed.Set();
  EXPECT_OK(callers.Wait());
  EXPECT_EQ(retriever->Exchanges, 2);
}

TEST_F(AzureTokenCache, ACancelledRefreshFailsItsOwnCallerAlone) {
  tasks::Group first;
  StartSlowRefresh(first);
  tasks::Group others;
  StartCallers(others, 4);
  first.Cancel();
  EXPECT_FAILS(first.Wait(), ErrCanceled);
  EXPECT_OK(others.Wait());
  EXPECT_EQ(retriever->Exchanges, 2);
}

TEST_F(AzureTokenCache, AnExceptionLeavesNoRefreshRunning) {
  retriever->FirstExchange = [](const Context&) -> Result<> { errors::Fail("bug"); };
  EXPECT_THROW(Token().Ignore(), errors::HardFailure);
  EXPECT_EQ(MUST(Token()), "2");
}

}  // namespace
}  // namespace lumeris::aztokenprovider
