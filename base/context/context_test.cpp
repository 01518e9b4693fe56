/*
 * Checks how contexts hand down values, endings, deadlines and callbacks. Values are looked up
 * through the parents, and an ending passes to descendants but not to ancestors. A CancelScope
 * ends what was taken from it once it is destroyed or moved into a plain Context, so two tests
 * keep a plain Context beyond its scope and ask that one.
 */
#include "base/context/context.h"

#include "base/tasks/wait.h"
#include "base/testkit/expect.h"

namespace lumeris {
namespace {

constexpr errors::Named ErrRuleDeleted{"rule deleted"};
constexpr ContextKey<int> UserKey;
constexpr ContextKey<int> OrgKey;

TEST(Context, TheInnermostValueWinsAndParentsStayAsTheyAre) {
  const Context parent = Context().With(UserKey, 1);
  // UserKey is 1 in the parent and 2 here. The detached context must keep the values 2 and 7 but
  // not the cancellation.
  const CancelScope scope = parent.With(OrgKey, 7).With(UserKey, 2).WithCancel();
  scope.Cancel();

  EXPECT_EQ(*parent.Value(UserKey), 1);
  EXPECT_EQ(parent.Value(OrgKey), nullptr);
  EXPECT_EQ(*scope.Detached().Value(UserKey), 2);
  EXPECT_EQ(*scope.Detached().Value(OrgKey), 7);
  EXPECT_OK(scope.Detached().Check());
}

TEST(Context, EndsDownwardsWithTheFirstReason) {
  const CancelScope root = Context().WithCancel();
  const CancelScope middle = root.WithCancel();
  const CancelScope leaf = middle.With(UserKey, 1).WithTimeout(1h);

  middle.Cancel(ErrRuleDeleted);
  // A second reason is dropped: the leaf keeps ErrRuleDeleted as its reason, while Check reports
  // the general ErrCanceled.
  middle.Cancel(errors::New("later"));
  EXPECT_OK(root.Check());
  EXPECT_FAILS(leaf.Check(), ErrCanceled);
  EXPECT_FAILS(leaf.Reason(), ErrRuleDeleted);
  // A scope made below an ended one starts out ended, with the same reason.
  EXPECT_FAILS(leaf.WithCancel().Reason(), ErrRuleDeleted);
}

TEST(Context, ACopyEndsWithItsScope) {
  Context copy;
  {
    // The longest duration must not wrap round to a deadline in the past, or the check inside the
    // block would fail.
    const CancelScope scope = Context().WithTimeout(Duration::max());
    copy = scope;
    EXPECT_OK(copy.Check());
  }
  EXPECT_FAILS(copy.Check(), ErrCanceled);
}

TEST(Context, AScopeMovedIntoAPlainContextStillEndsIt) {
  const CancelScope parent = Context().WithCancel();
  CancelScope scope = parent.WithTimeout(1h);
  const Context moved = std::move(scope);
  scope = CancelScope();
  EXPECT_FAILS(moved.Check(), ErrCanceled);

  // The temporary scope dies at the end of this statement, so the context is ended long before its
  // hour is over.
  const Context ofTemporary = parent.WithTimeout(1h);
  EXPECT_FAILS(ofTemporary.Check(), ErrCanceled);
}

TEST(Context, TheEarlierDeadlineHoldsAndWakesWaits) {
  const CancelScope parent = Context().WithTimeout(1ms);
  // The child asks for an hour but gets the parent's deadline, so the wait below returns without a
  // cancel.
  const CancelScope child = parent.WithTimeout(1h);
  EXPECT_EQ(child.Deadline(), parent.Deadline());
  EXPECT_EQ(tasks::WaitForEnd(child), Error(ErrDeadlineExceeded));
  EXPECT_FAILS(Context().WithTimeout(-1s).Check(), ErrDeadlineExceeded);
}

TEST(Context, CallbacksRunOnceUnlessWithdrawn) {
  const CancelScope scope = Context().WithCancel();
  std::string calls;
  const Subscription kept = scope.OnDone([&] { calls += "kept "; });
  // This Subscription is a temporary; its destruction at the end of the line withdraws the
  // callback before the cancel.
  std::ignore = Subscription(scope.OnDone([&] { calls += "withdrawn "; }));
  scope.Cancel();
  scope.Cancel();
  // The scope has already ended, so the callback runs during registration.
  const Subscription late = scope.OnDone([&] { calls += "late"; });
  EXPECT_EQ(calls, "kept late");
}

}  // namespace
}  // namespace lumeris
