/*
 * Runs the cache against a builder whose patterns the test changes and a clock that the test
 * moves, so it is known which call or update causes each build. The answers then tell whether the
 * old or the new tree is in force.
 */
#include "pkg/services/live/pipeline/pipelineimpl/rule_cache.h"

#include "base/tasks/queue.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"

namespace lumeris::pipeline {
namespace {

/// Builds a rule for each pattern, and tells when.
struct ScriptedBuilder : RuleBuilder {
  Result<LiveRules> BuildRules(const Context& /*ctx*/, int64_t orgID) override {
    const std::scoped_lock lock(mutex);
    builds.push_back(orgID);
    LiveRules rules;
    // A scripted error returns from here, after the build has been counted.
    for (const std::string& pattern : TRY(patterns)) {
      const auto rule = std::make_shared<LiveChannelRule>();
      rule->Pattern = pattern;
      rules.push_back(rule);
    }
    return rules;
  }

  void Set(Result<std::vector<std::string>> next) {
    const std::scoped_lock lock(mutex);
    patterns = std::move(next);
  }

  std::mutex mutex;
  std::vector<int64_t> builds;
  Result<std::vector<std::string>> patterns = std::vector<std::string>();
};

class RuleCacheTest : public testing::Test {
 protected:
  std::string Find(std::string_view channel) {
    const auto rule = MUST(cache.Get(1, channel));
    return rule ? rule->Pattern : "none";
  }

  /// Lets the next update pass.
  void Update() {
    clock.Advance(20s);
    // The cache sets its next timer only after an update, so a waiting timer means that the new
    // tree, if any, is in place.
    clock.AwaitTimers(1);
  }

  lumeris::testkit::ManualClock clock;
  ScriptedBuilder builder;
  // Declared last, so that it is destroyed before the clock and the builder it refers to.
  CacheSegmentedTree cache{builder, clock};
};

TEST_F(RuleCacheTest, HasTheRulesOfTheLastUpdateThatSucceeded) {
  builder.Set(errors::New("no luck"));
  EXPECT_FAILS(cache.Get(1, "a"), "error filling org: no luck");
  builder.Set(std::vector<std::string>{"a/:x", "a/:y"});
  EXPECT_FAILS(cache.Get(1, "a"), testing::HasSubstr("error filling org: ':y' in new path '/a/:y' conflicts"));
  builder.Set(std::vector<std::string>{});
  EXPECT_EQ(Find("a/b"), "none");
  builder.Set(std::vector<std::string>{"a/:x"});
  // The empty tree counts as built, so new patterns wait for the update.
  EXPECT_EQ(Find("a/b"), "none");
  Update();
  EXPECT_EQ(Find("a/b"), "a/:x");
  // Two equal patterns conflict, so this build fails and the tree with "a/:x" stays.
  builder.Set(std::vector<std::string>{"c", "c"});
  Update();
  EXPECT_EQ(Find("a/b"), "a/:x");
  builder.Set(std::vector<std::string>{"c"});
  Update();
  EXPECT_EQ(Find("a/b"), "none");
  EXPECT_EQ(Find("c"), "c");
  // Two failed builds and one good one by `Get`, then three by updates.
  EXPECT_EQ(builder.builds, std::vector<int64_t>(6, 1));
}

}  // namespace
}  // namespace lumeris::pipeline
