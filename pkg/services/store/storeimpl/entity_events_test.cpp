/*
 * Checks the event log against real tables: the order of reading, the age limits, the ranges below
 * the known id, and the service that replaces it when the toggle is off. Time comes from a clock
 * that the test moves by hand, so the hourly clean-up can be triggered at an exact moment.
 */
#include "pkg/services/store/storeimpl/entity_events.h"

#include "base/tasks/group.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::store {
namespace {

using sqlstore::testkit::InsertRow;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(EntityIds, NameTheOrganisationTheTypeAndTheEntity) {
  EXPECT_EQ(CreateDatabaseEntityId("abc", 1, EntityTypeDashboard), "database/1/dashboard/abc");
  EXPECT_EQ(CreateDatabaseEntityId(42, 1, EntityTypeFolder), "database/1/folder/42");
}

class EntityEventsTest : public sqlstore::testkit::StoreTest {
 protected:
  std::unique_ptr<EntityEventsService> Service(const testkit::Toggles& toggles) {
    return ProvideEntityEventsService(store, toggles, around.Clock);
  }

  static std::vector<int64_t> Ids(const Result<std::vector<EntityEvent>>& events) {
    return Pluck(MUST(events), &EntityEvent::Id);
  }
};
ON_ALL_DATABASES(EntityEventsTest);

TEST_P(EntityEventsTest, AreReadInOrderAndKeptForADay) {
  const auto events = Service({featuremgmt::FlagPanelTitleSearch});
  EXPECT_FALSE(MUST(events->GetLastEvent(ctx, 0s)));
  EXPECT_THAT(Ids(events->GetAllEventsAfter(ctx, 0, {})), IsEmpty());

  // The first clean-up comes after an hour. The second event is then exactly a day old.
  const int64_t oldest = (around.Clock.Now() + 1h - 24h).Unix();
  for (const int64_t id : {3, 1, 2}) {
    // Ids 1, 2 and 3 are created one second before, exactly at and one second after the coming
    // limit. They are inserted out of order, so a sorted result must come from the query.
    InsertRow(store, "entity_event", {{"id", id}, {"event_type", "update"}, {"created", oldest + id - 2}});
  }
  EXPECT_THAT(Ids(events->GetAllEventsAfter(ctx, 1, {})), ElementsAre(2, 3));
  // All three events are older than an hour, so the highest id wins.
  EXPECT_EQ(MUST(events->GetLastEvent(ctx, 1h))->Id, 3);
  // The limit is now exactly the second event's time. Only an event created before it counts,
  // which leaves id 1.
  EXPECT_EQ(MUST(events->GetLastEvent(ctx, 23h))->Id, 1);

  tasks::Group group(ctx);
  group.Start([&](const Context& running) { return events->Run(running); });
  // The service must already be waiting on the clock. If the clock moved first, its hour would
  // begin only afterwards and no clean-up would come.
  around.Clock.AwaitTimers(1);
  around.Clock.Advance(1h);
  // The deletion runs in another task, so the result may take a moment to appear.
  EXPECT_SOON(Ids(events->GetAllEventsAfter(ctx, 0, {})), ElementsAre(2, 3));
  group.Cancel();
  EXPECT_OK(group.Wait());
}

TEST_P(EntityEventsTest, AreAlsoFoundInRangesBelow) {
  const auto events = Service({featuremgmt::FlagPanelTitleSearch});
  for (int64_t id = 1; id <= 130; ++id) {
    InsertRow(store, "entity_event", {{"id", id}, {"event_type", "update"}, {"created", 0}});
  }
  EXPECT_THAT(Ids(events->GetAllEventsAfter(ctx, 128, {{2, 3}, {7, 7}})), ElementsAre(2, 3, 7, 129, 130));

  // More than are asked for one by one.
  std::vector<EventRange> odd;
  std::vector<int64_t> expected;
  // These are the 63 odd ids from 3 to 127, each a range of its own. The query then reads
  // everything from 3 on, and the even ids and 129 must be filtered out afterwards.
  for (int64_t id = 3; id < 128; id += 2) {
    odd.push_back({id, id});
    expected.push_back(id);
  }
  expected.push_back(130);
  EXPECT_EQ(Ids(events->GetAllEventsAfter(ctx, 129, odd)), expected);
}

TEST_P(EntityEventsTest, WithoutTheToggleThereAreNone) {
  const auto events = Service({});
  // The row shows that the empty answers below don't come from an empty table.
  InsertRow(store, "entity_event", {{"event_type", "update"}});
  EXPECT_THAT(Ids(events->GetAllEventsAfter(ctx, 0, {})), IsEmpty());
  EXPECT_FALSE(MUST(events->GetLastEvent(ctx, 0s)));
  // Nothing cancels the context here, so this also shows that Run returns by itself.
  EXPECT_OK(events->Run(ctx));
}

}  // namespace
}  // namespace lumeris::store
