/*
 * Follows records from the logger call to the outputs: order of pairs, thresholds, failures,
 * context, stacks and replacement under load. The fixture's tests install key-collecting outputs
 * with SetOutputs or read the captured lines, which come without the time. Named sources and
 * providers last for the whole process, so tests that name a logger use names of their own. The
 * request counters are tested apart, without the fixture.
 */
#include "pkg/infra/log/log.h"

#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/request_counters.h"
#include "pkg/infra/log/stack.h"
#include "pkg/infra/log/testkit/capture.h"

namespace lumeris::log {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

constexpr errors::Named ErrBroken{"broken"};

/// Keeps the keys of each record, or fails.
struct KeysOutput final : Output {
  Result<> Log(Record record) override {
    if (broken) {
      return ErrBroken;
    }
    std::string keys;
    for (size_t i = 0; i < record.size(); i += 2) {
      // Values are left out, so the expected strings show just the order of the keys, each
      // followed by a space.
      keys += text::Format("%s ", record[i]);
    }
    records.push_back(keys);
    return {};
  }

  bool broken = false;
  std::vector<std::string> records;
};

class Log : public testing::Test {
 protected:
  testkit::LogCapture capture;  // Also undoes what a test does with SetOutputs.
  std::shared_ptr<KeysOutput> first = std::make_shared<KeysOutput>();
  std::shared_ptr<KeysOutput> second = std::make_shared<KeysOutput>();
};

TEST_F(Log, OrdersThePairs) {
  SetOutputs({{first}});
  New("order", "own", 1).New("outer", 2).WithSuffix("last", 5).New("inner", 3).Info("hello", "call", 4);
  // The root logger has no name, so its record begins with the time.
  Logger().Info("hello");
  EXPECT_THAT(first->records, ElementsAre("logger own outer inner t level msg call last ", "t level msg "));
}

TEST_F(Log, TheFirstCallFixesThePairsOfAName) {
  New("fixed", "k", std::string(40, 'x'));
  // The long text came from a temporary that is gone by now, so the source must hold its own copy.
  New("fixed", "k", 2).Warn("hello");
  EXPECT_THAT(capture.Lines(), ElementsAre("logger=fixed k=" + std::string(40, 'x') + " level=warn msg=hello"));
}

TEST_F(Log, FiltersGoByWholeNameForEachOutput) {
  const Logger early = New("store").New("child", 1);
  SetOutputs({});
  // With no outputs the record is dropped, and it does not turn up once outputs are set.
  early.Error("lost");
  SetOutputs({{first, Level::Info, {{"store", Level::Debug}}}, {second, Level::Error}});

  // A child goes by the name of its source, here store, and follows outputs that were set after it
  // was made.
  early.Debug("", "of_child", 1);
  // The filter for store does not cover store.late, so the output's own Info applies and drops
  // this one.
  New("store.late").Debug("", "of_other", 1);
  New("store.late").Info("", "of_other", 1);
  EXPECT_THAT(first->records, ElementsAre("logger child t level msg of_child ", "logger t level msg of_other "));
  EXPECT_THAT(second->records, IsEmpty());
}

TEST_F(Log, AFailingOutputStopsTheLaterOnes) {
  SetOutputs({{first}, {second}});
  first->broken = true;
  EXPECT_FAILS(Logger().Log({}), ErrBroken);
  EXPECT_THAT(second->records, IsEmpty());
}

TEST_F(Log, BarePairsAreCompletedAndFilteredOnlyWithALevel) {
  const Level debug = Level::Debug;
  const text::Arg odd[] = {"a", 1, "b"};
  const text::Arg leveled[] = {"level", debug};
  EXPECT_OK(Logger().Log(odd));
  EXPECT_THAT(capture.Lines(), ElementsAre("a=1 b=(MISSING)"));

  SetOutputs({{first, Level::Error}});
  // None of the values is a level, so the record passes even a threshold of Error; the Debug
  // record after it does not.
  EXPECT_OK(Logger().Log(odd));
  EXPECT_OK(Logger().Log(leveled));
  EXPECT_THAT(first->records, ElementsAre("t a b "));
}

TEST_F(Log, TakesPairsFromTheContext) {
  static constexpr ContextKey<std::string> TraceKey;
  // The static keeps a repeated run of this test from adding the provider again, since
  // registration lasts as long as the process.
  [[maybe_unused]] static const bool once = (RegisterContextualLogProvider([](const Context& ctx) {
                                               const std::string* id = ctx.Value(TraceKey);
                                               return id != nullptr ? Pairs::Of("traceID", *id) : Pairs();
                                             }),
                                             true);
  const Logger traced = New("traced").FromContext(Context().With(TraceKey, "abc"));
  traced.Info("with");
  New("traced").FromContext({}).Info("without");
  EXPECT_THAT(capture.Lines(),
              ElementsAre("logger=traced traceID=abc level=info msg=with", "logger=traced level=info msg=without"));
}

TEST_F(Log, StacksBeginWhereTheyAreAskedFor) {
  EXPECT_THAT(Stack(1), StartsWith(text::Format("[log_test.cpp:%d", __LINE__)));

  const Logger logger = New("stack").WithSuffix("caller", StackCaller{});
  // This has to stay directly above the call, because the stack is taken when the record is
  // written, not when the suffix is added.
  const int line = __LINE__ + 1;
  logger.Info("query");
  EXPECT_THAT(capture.Find("query").at(0).at("caller"), StartsWith(text::Format("[log_test.cpp:%d", line)));

  New("stack").WithSuffix("caller", StackCaller{{"pkg/infra/log/log_test.cpp"}}).Info("passed on");
  EXPECT_EQ(capture.Find("passed on").at(0).at("caller"), "[]");
}

TEST_F(Log, OutputsMayBeReplacedWhileTasksLog) {
  constexpr size_t Tasks = 4;
  constexpr size_t Records = 200;
  // Takes the capture's outputs out and puts them straight back, to get a list that can be
  // installed over and over.
  const std::vector<FilteredOutput> outputs = SetOutputs({});
  SetOutputs(outputs);
  tasks::Group group;
  for (size_t task = 0; task < Tasks; ++task) {
    group.Start([task](const Context&) -> Result<> {
      for (size_t i = 0; i < Records; ++i) {
        New(text::Format("busy.%d", task)).Info("record");
      }
      return {};
    });
  }
  for (int i = 0; i < 50; ++i) {
    SetOutputs(outputs);
  }
  ASSERT_OK(group.Wait());
  // Each swap installs the same outputs, so all 4 times 200 records must arrive, none lost or
  // doubled.
  EXPECT_EQ(capture.Lines().size(), Tasks * Records);
}

TEST(RequestCounters, AreSharedByDerivedContexts) {
  EXPECT_EQ(TotalDBCallCount({}), 0);
  EXPECT_EQ(TotalDBCallCount(IncDBCallCounter({})), 1);
  EXPECT_EQ(TimeSinceStart({}, Instant(5s)), 0s);

  const Context request = InitCounter({});
  const Context derived = InitstartTime(request, Instant(2s));
  // The returned context can be dropped: request already has a counter, which is raised in place
  // and seen through derived too.
  IncDBCallCounter(request);
  IncDBCallCounter(derived);
  EXPECT_EQ(TotalDBCallCount(request), 2);
  EXPECT_EQ(TimeSinceStart(derived, Instant(5s)), 3s);
}

}  // namespace
}  // namespace lumeris::log
