/*
 * Checks the SQL store against test databases, with a clock that the tests move by hand. Values go
 * in and out through the KVStore interface, while the times of a row are read straight from the
 * table. The cases cover writes that change nothing, writers that race for one key, and the id -1,
 * which spans organisations in listings but not elsewhere.
 */
#include "pkg/infra/kvstore/kvstoreimpl/sql.h"

#include "base/testkit/expect.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::kvstore {
namespace {

using testing::UnorderedElementsAre;

class KVStoreTest : public sqlstore::testkit::StoreTest {
 protected:
  std::vector<std::string> KeysOf(int64_t orgId, std::string_view prefix) {
    std::vector<std::string> found;
    for (const Key& key : MUST(values->Keys(ctx, orgId, "alerts", prefix))) {
      found.push_back(text::Format("%d/%s/%s", key.OrgId, key.Namespace, key.Key));
    }
    return found;
  }

  // Gives updated minus created of the first row, so the table should hold a single one; at()
  // throws when it is empty.
  Duration AgeOfLastChange() {
    const auto database = this->database->Open();
    const std::vector<sql::Values> rows =
        MUST(MUST(database->Query(ctx, "SELECT created, updated FROM kv_store")).All());
    return MUST(rows.at(0).at(1).ToTime(Zone::UTC())) - MUST(rows.at(0).at(0).ToTime(Zone::UTC()));
  }

  const std::unique_ptr<KVStore> values = ProvideService(store, around.Clock);
};
ON_ALL_DATABASES(KVStoreTest);

TEST_P(KVStoreTest, OnlyAChangeIsWritten) {
  const NamespacedKVStore state = WithNamespace(*values, 0, "state");
  EXPECT_EQ(MUST(state.Get(ctx, "key")), std::nullopt);

  ASSERT_OK(state.Set(ctx, "key", "first"));
  around.Clock.Advance(1min);
  // Write finds the value equal and touches nothing, so updated stays at created although a minute
  // has passed.
  ASSERT_OK(state.Set(ctx, "key", "first"));
  EXPECT_EQ(AgeOfLastChange(), 0s);
  // An empty string is stored as a value, unlike a deletion, after which Get gives nullopt.
  ASSERT_OK(state.Set(ctx, "key", ""));
  EXPECT_EQ(AgeOfLastChange(), 1min);
  EXPECT_EQ(MUST(state.Get(ctx, "key")), "");

  EXPECT_OK(state.Del(ctx, "key"));
  EXPECT_OK(state.Del(ctx, "key"));
  EXPECT_EQ(MUST(state.Get(ctx, "key")), std::nullopt);
}

TEST_P(KVStoreTest, OfTwoFirstValuesAtOnceTheLaterStays) {
  const auto first = [&](const Context& inside) { return values->Set(inside, 1, "alerts", "log", "first"); };
  EXPECT_OK(Race(first, [&] { return values->Set(ctx, 1, "alerts", "log", "second"); }));
  EXPECT_EQ(MUST(values->Get(ctx, 1, "alerts", "log")), "second");
}

TEST_P(KVStoreTest, OfChangesAtOnceNoneIsLost) {
  const auto append = [&](const Context& inside, std::string_view text) {
    return values->Update(inside, 1, "alerts", "log",
                          [&](const std::optional<std::string>& value) { return value.value_or("").append(text); });
  };
  // This race starts without a row and so covers inserting; the next one finds "ab" and covers
  // updating.
  EXPECT_OK(Race([&](const Context& inside) { return append(inside, "a"); }, [&] { return append(ctx, "b"); }));
  EXPECT_EQ(MUST(values->Get(ctx, 1, "alerts", "log")), "ab");
  EXPECT_OK(Race([&](const Context& inside) { return append(inside, "c"); }, [&] { return append(ctx, "d"); }));
  EXPECT_EQ(MUST(values->Get(ctx, 1, "alerts", "log")), "abcd");
}

TEST_P(KVStoreTest, MinusOneMeansEveryOrganisationOnlyToListings) {
  for (const int64_t orgId : {-1, 0, 3}) {
    ASSERT_OK(values->Set(ctx, orgId, "alerts", "silences", std::to_string(orgId)));
  }
  ASSERT_OK(values->Set(ctx, 3, "alerts", "log", "x"));
  ASSERT_OK(values->Set(ctx, 3, "other", "silences", "y"));

  EXPECT_EQ(MUST(values->Get(ctx, 0, "alerts", "silences")), "0");
  // The pattern is s_l%, where the underscore stands for any one character, so "silences" matches
  // and "log" does not.
  EXPECT_THAT(KeysOf(AllOrganizations, "s_l"),
              UnorderedElementsAre("-1/alerts/silences", "0/alerts/silences", "3/alerts/silences"));
  EXPECT_THAT(KeysOf(3, ""), UnorderedElementsAre("3/alerts/silences", "3/alerts/log"));

  // Here -1 is compared as it is, so the rows of 0 and 3 stay.
  ASSERT_OK(values->Del(ctx, -1, "alerts", "silences"));
  EXPECT_EQ(MUST(values->GetAll(ctx, AllOrganizations, "alerts")),
            (Entries{{0, {{"silences", "0"}}}, {3, {{"log", "x"}, {"silences", "3"}}}}));
  EXPECT_EQ(MUST(values->GetAll(ctx, 0, "alerts")), (Entries{{0, {{"silences", "0"}}}}));
}

}  // namespace
}  // namespace lumeris::kvstore
