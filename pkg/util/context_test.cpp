/*
 * Checks what a cancelled scope gives as its reason, after its own cancellation and after its
 * parent's.
 */
#include "pkg/util/context.h"

#include "base/testkit/expect.h"

namespace lumeris::util {
namespace {

constexpr errors::Named ErrDeleted{"rule deleted"};
constexpr errors::Named ErrUpdated{"rule updated"};

TEST(WithCancelCause, KeepsTheFirstReasonBesideTheCancellation) {
  const auto scope = WithCancelCause(Context::Background());
  const Context ctx = scope;
  EXPECT_OK(ctx.Reason());

  scope.Cancel(ErrDeleted);
  // Comes too late: the checks below still find the first reason.
  scope.Cancel(ErrUpdated);
  EXPECT_TRUE(ctx.IsDone());
  EXPECT_FAILS(ctx.Reason(), ErrCanceled);
  EXPECT_FAILS(ctx.Reason(), ErrDeleted);
  EXPECT_FAILS(ctx.Reason(), "2 errors occurred:\n\t* context canceled\n\t* rule deleted\n\n");
}

TEST(WithCancelCause, EndsWithItsParent) {
  const auto parent = Context::Background().WithCancel();
  const auto scope = WithCancelCause(parent);
  // The scope itself was never cancelled with a reason, so only the plain cancellation arrives.
  parent.Cancel();
  EXPECT_FAILS(scope.Reason(), "context canceled");
}

}  // namespace
}  // namespace lumeris::util
