/*
 * Runs an instance manager with a factory that logs each attempt, so that the log shows the order
 * in which instances are made and disposed of. The data source's ID picks the instance, its
 * Updated time decides on renewal, and its name steers the factory and marks which call made the
 * instance. The signals begun and proceed hold a slow creation open while other calls are tried.
 */
#include "plugin-sdk/backend/datasource/instance_provider.h"

#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/testkit/captured_log.h"
#include "base/testkit/expect.h"

namespace lumeris::backend::datasource {
namespace {

using testing::ElementsAre;

constexpr errors::Named ErrUnreachable{"unreachable"};

PluginContext CallOf(int64_t id, Time updated, std::string name) {
  return {.DataSourceInstanceSettings = {{.ID = id, .Name = std::move(name), .Updated = updated}}};
}

struct Pool {
  std::string Name;
  const logging::Logger& Events;

  void Dispose() const { Events.Info("dispose " + Name); }
};

class Instances : public testing::Test {
 protected:
  /// The data source's name decides whether this fails, throws or waits.
  Result<std::shared_ptr<Pool>> Connect(const Context& ctx, const DataSourceInstanceSettings& settings) {
    // Logged before the outcome is known, so failed attempts appear too.
    events.Info("make " + settings.Name);
    if (settings.Name == "broken") {
      return ErrUnreachable;
    }
    if (settings.Name == "throwing") {
      errors::Fail("bug");
    }
    if (settings.Name == "slow") {
      begun.Set();
      TRY(proceed.Wait(ctx));
    }
    return std::make_shared<Pool>(Pool{settings.Name, events});
  }

  std::string NameFor(const PluginContext& call) { return MUST(manager.Get({}, call))->Name; }

  const Time saved = Time::FromUnix(1000).UTC();
  const testkit::CapturedLog events;
  tasks::Signal begun;
  tasks::Signal proceed;
  // Declared last and so destroyed first, while the log and the signals that Connect uses still
  // exist.
  instancemgmt::InstanceManager<Pool> manager = NewInstanceManager<Pool>(std::bind_front(&Instances::Connect, this));
};

TEST_F(Instances, AreRenewedWhenTheirDataSourceHasAnotherTime) {
  // 02:16:40 at +02:00 is 00:16:40 UTC, which is 1000 s after the epoch and so the same instant as
  // saved: another zone alone renews nothing.
  const Time sameElsewhere = MUST(Time::Parse(layouts::RFC3339, "1970-01-01T02:16:40+02:00"));
  EXPECT_EQ(NameFor(CallOf(1, saved, "first")), "first");
  EXPECT_EQ(NameFor(CallOf(2, saved, "other")), "other");
  EXPECT_EQ(NameFor(CallOf(1, sameElsewhere, "unused")), "first");
  EXPECT_EQ(NameFor(CallOf(1, saved + 1ns, "later")), "later");
  EXPECT_EQ(NameFor(CallOf(1, saved, "earlier")), "earlier");
  EXPECT_THAT(events.Lines(), ElementsAre("info make first", "info make other", "info dispose first", "info make later",
                                          "info dispose later", "info make earlier"));
}

TEST_F(Instances, AFailedReplacementLeavesNothingStale) {
  NameFor(CallOf(1, saved, "first"));
  EXPECT_FAILS(manager.Get({}, CallOf(1, saved + 1s, "broken")), ErrUnreachable);
  // The time is that of the failed call before, yet the factory runs again: a failure is not kept.
  EXPECT_THROW(NameFor(CallOf(1, saved + 1s, "throwing")), errors::HardFailure);
  // Back at the first time, the first pool is not found again, since it was disposed of before the
  // failed attempt.
  EXPECT_EQ(NameFor(CallOf(1, saved, "again")), "again");
  EXPECT_THAT(events.Lines(), ElementsAre("info make first", "info dispose first", "info make broken",
                                          "info make throwing", "info make again"));
}

TEST_F(Instances, ARemovedOneIsDisposedOfAndMadeAnewWhenAskedFor) {
  NameFor(CallOf(1, saved, "first"));
  EXPECT_OK(manager.Remove({}, 1));
  // Removing an absent key succeeds and logs nothing.
  EXPECT_OK(manager.Remove({}, 1));
  NameFor(CallOf(1, saved, "second"));
  EXPECT_THAT(events.Lines(), ElementsAre("info make first", "info dispose first", "info make second"));
}

TEST_F(Instances, AreMadeOnceWhileOtherDataSourcesGoOn) {
  const PluginContext slow = CallOf(1, saved, "slow");
  std::array<std::shared_ptr<Pool>, 5> pools;
  tasks::Group callers;
  for (std::shared_ptr<Pool>& pool : pools) {
    callers.Start([&](const Context& ctx) -> Result<> {
      pool = TRY(manager.Get(ctx, slow));
      return {};
    });
  }
  MUST(begun.Wait({}));
  // The creation for ID 1 is still held here, and it must not block another ID.
  EXPECT_EQ(NameFor(CallOf(2, saved, "other")), "other");

  tasks::Group impatient;
  impatient.Start([&](const Context& ctx) { return manager.Get(ctx, slow).Status(); });
  impatient.Cancel();
  // Only this caller's wait ends; the creation was begun by one of the five callers, who later all
  // get the same pool.
  EXPECT_FAILS(impatient.Wait(), ErrCanceled);

  proceed.Set();
  ASSERT_OK(callers.Wait());
  EXPECT_THAT(pools, testing::Each(MUST(manager.Get({}, slow))));
  EXPECT_THAT(events.Lines(), ElementsAre("info make slow", "info make other"));
}

TEST_F(Instances, DoCallsBackOnlyWithAnInstanceAndUnderNoLock) {
  std::vector<std::string> used;
  // Asks the manager for the same ID with another time from inside the callback, which could hang
  // if Do held a lock.
  const auto use = [&](const Pool& pool) { used = {pool.Name, NameFor(CallOf(1, saved + 1s, "inner"))}; };
  EXPECT_FAILS(manager.Do({}, {}, use), "data source instance settings cannot be nil");
  EXPECT_FAILS(manager.Do({}, CallOf(1, saved, "broken"), use), ErrUnreachable);
  EXPECT_THAT(used, testing::IsEmpty());
  EXPECT_OK(manager.Do({}, CallOf(1, saved, "outer"), use));
  EXPECT_THAT(used, ElementsAre("outer", "inner"));

  const auto refused = testing::ThrowsMessage<errors::HardFailure>(testing::StrEq("fn cannot be nil"));
  // The call has no settings either, so the callback must be checked before the key.
  EXPECT_THAT([&] { manager.Do({}, {}, nullptr).Ignore(); }, refused);
  EXPECT_THAT([] { NewInstanceManager<Pool>(nullptr); }, refused);
}

}  // namespace
}  // namespace lumeris::backend::datasource
