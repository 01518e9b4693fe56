/*
 * Runs the star service on both of its stores and expects the same answers, except on one point:
 * whether a read sees what the caller's open transaction has written. Within the first test the
 * steps build on each other, so their order matters.
 */
#include "pkg/services/star/star.h"

#include "pkg/server/testkit/both_stores.h"

namespace lumeris::star {
namespace {

using Starred = std::map<int64_t, bool>;

class StarsTest : public testkit::BothStoresTest {
 protected:
  Starred Of(int64_t userID) { return MUST(stars.GetByUser(ctx, {userID})).UserStars; }

  Service& stars = *console.Services().Stars;
};
ON_BOTH_STORES(StarsTest);

TEST_P(StarsTest, KeepsEachUsersOwnStars) {
  for (const StarDashboardCommand star : {StarDashboardCommand{1, 10}, {1, 11}, {2, 10}}) {
    MUST(stars.Add(ctx, star));
  }
  EXPECT_TRUE(store.GetDialect().IsUniqueConstraintViolation(stars.Add(ctx, {1, 10}).Err()));
  EXPECT_EQ(Of(1), (Starred{{10, true}, {11, true}}));
  EXPECT_TRUE(MUST(stars.IsStarredByUser(ctx, {2, 10})));
  EXPECT_FALSE(MUST(stars.IsStarredByUser(ctx, {2, 11})));

  MUST(stars.Delete(ctx, {1, 10}));
  EXPECT_OK(stars.Delete(ctx, {1, 10}));
  EXPECT_EQ(Of(1), (Starred{{11, true}}));
  EXPECT_EQ(Of(2), (Starred{{10, true}}));

  for (const StarDashboardCommand incomplete : {StarDashboardCommand{0, 10}, {1, 0}}) {
    EXPECT_FAILS(stars.Add(ctx, incomplete), ErrMissingRequiredFields);
    EXPECT_FAILS(stars.Delete(ctx, incomplete), ErrMissingRequiredFields);
  }
  // User 1 keeps dashboard 11 and user 2 keeps dashboard 10, so the incomplete commands stored
  // nothing.
  EXPECT_EQ(sqlstore::testkit::CountRows(store, "star"), 2);
}

TEST_P(StarsTest, OnlyTheORMJoinsATransaction) {
  MUST(store.InTransaction(ctx, [&](const Context& inside) -> Result<> {
    // This row isn't committed yet when the service is asked for it, so only a store that reads
    // inside the same transaction finds it.
    TRY(db::CarriedTransaction(inside)->Insert(Star{.UserID = 1, .DashboardID = 10}));
    EXPECT_EQ(TRY(stars.IsStarredByUser(inside, {1, 10})), !isPlain);
    return {};
  }));
}

}  // namespace
}  // namespace lumeris::star
