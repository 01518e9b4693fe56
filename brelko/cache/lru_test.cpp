/*
 * Drives an LRUCacher over a MemoryStore with a clock moved by hand, and checks which entries are
 * left after eviction, deletion, expiry and sweeping. The last tests check that unlike keys stay
 * unlike and which cacher an engine finds for a table. Tests of the cacher share one bean, whose
 * use count tells how many entries still hold it.
 */
#include "brelko/cache/lru.h"

#include "base/testkit/manual_clock.h"
#include "brelko/cache/memory_store.h"
#include "brelko/testkit/engines.h"

namespace lumeris::brelko {
namespace {

class LRUCacherTest : public testing::Test {
 protected:
  LRUCacher Cacher(size_t maxElements) { return {std::make_unique<MemoryStore>(), 1min, maxElements, clock}; }

  lumeris::testkit::ManualClock clock;
  const CachedIds ids = std::make_shared<std::vector<PK>>();
  const CachedBean bean = std::make_shared<records::Box>(records::TypeOf<int>());
};

TEST_F(LRUCacherTest, EvictsWhatWasReadLeastRecently) {
  LRUCacher cacher = Cacher(2);
  cacher.PutIds("t", "a", ids);
  cacher.PutIds("t", "b", ids);
  EXPECT_TRUE(cacher.GetIds("t", "a"));
  cacher.PutIds("t", "b", ids);  // Keeps its place in the order.
  // A third list for a limit of two: reading "a" put it ahead of "b", so "b" has to go.
  cacher.PutIds("t", "c", ids);
  EXPECT_FALSE(cacher.GetIds("t", "b"));
  EXPECT_TRUE(cacher.GetIds("t", "a") && cacher.GetIds("t", "c"));
}

TEST_F(LRUCacherTest, ABeanThatGoesTakesItsTablesIdListsAlong) {
  LRUCacher cacher = Cacher(2);
  cacher.PutBean("t", "1", bean);
  cacher.PutIds("t", "of t", ids);
  cacher.PutIds("u", "of u", ids);
  // No bean "2" is held, so nothing goes and the id lists of "t" stay.
  cacher.DelBean("t", "2");
  EXPECT_TRUE(cacher.GetIds("t", "of t"));

  cacher.PutBean("u", "1", bean);
  // The third bean for a limit of two pushes out bean "1" of "t". One bean and two id lists fitted
  // before, so the two sorts are counted apart.
  cacher.PutBean("u", "2", bean);
  EXPECT_FALSE(cacher.GetBean("t", "1") || cacher.GetIds("t", "of t"));
  cacher.ClearBeans("u");
  EXPECT_FALSE(cacher.GetBean("u", "2"));
  EXPECT_TRUE(cacher.GetIds("u", "of u"));
}

TEST_F(LRUCacherTest, EntriesExpireAfterTheirLastVisit) {
  LRUCacher cacher = Cacher(2);
  cacher.PutIds("t", "a", ids);
  clock.Advance(1min);
  EXPECT_TRUE(cacher.GetIds("t", "a"));
  // An entry exactly 1min old still counted above; 1ns more ends it.
  clock.Advance(1min + 1ns);
  EXPECT_FALSE(cacher.GetIds("t", "a"));
}

TEST_F(LRUCacherTest, EachSweepFreesABoundedNumber) {
  LRUCacher cacher = Cacher(100);
  for (int i = 0; i < 30; ++i) {
    cacher.PutBean("t", std::to_string(i), bean);
  }
  clock.Advance(LRUCacher::GcInterval);
  // One reference is the fixture's own. The first sweep takes 21 of the 30 entries, the second the
  // 9 left.
  EXPECT_EQ(bean.use_count() - 1, 9);
  clock.Advance(LRUCacher::GcInterval);
  EXPECT_EQ(bean.use_count() - 1, 0);
}

TEST(CacheKeyTest, KeepsKindsAndBoundariesApart) {
  EXPECT_EQ(CacheKey(PK{7, "a"}), CacheKey(PK{7, "a"}));
  EXPECT_NE(CacheKey(PK{7}), CacheKey(PK{"7"}));
  // Joined by a plain space, both would read "a b c".
  EXPECT_NE(CacheKey(PK{"a b", "c"}), CacheKey(PK{"a", "b c"}));
}

struct Hot {
  int64_t Id = 0;
};
DESCRIBE(Hot, FIELD(Id, .orm = "pk cache"));

struct Cold {
  int64_t Id = 0;
};
DESCRIBE(Cold, FIELD(Id, .orm = "pk nocache cache"));

TEST_F(LRUCacherTest, EngineFindsTheCacherOfATable) {
  const auto engine = testkit::EngineWithDialect("postgres");
  engine->SetSchema("s");
  EXPECT_TRUE(engine->TableInfo(Hot{}).IsValid());
  const auto own = engine->GetCacher("s.hot");
  ASSERT_TRUE(own);
  own->PutBean("s.hot", "1", bean);
  engine->ClearCache({Hot{}, Cold{}});
  EXPECT_FALSE(own->GetBean("s.hot", "1"));

  engine->SetDefaultCacher(own);
  EXPECT_TRUE(engine->TableInfo(Cold{}).IsValid());
  // The nocache tag beats both the cache tag after it and the default cacher, which "s.other" does
  // get.
  EXPECT_FALSE(engine->GetCacher("s.cold"));
  EXPECT_TRUE(engine->GetCacher("s.other"));
  engine->SetDisableGlobalCache(true);
  EXPECT_FALSE(engine->GetCacher("s.other"));
  EXPECT_TRUE(engine->GetCacher("s.hot"));
}

}  // namespace
}  // namespace lumeris::brelko
