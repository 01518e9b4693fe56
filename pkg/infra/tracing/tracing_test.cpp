/*
 * Checks the lookup of trace ids and the moment at which a span handle ends its span, with a
 * tracer that works in memory.
 */
#include "pkg/infra/tracing/tracing.h"

#include <gmock/gmock.h>

#include "pkg/infra/tracing/testkit/recording_tracer.h"

namespace lumeris::tracing {
namespace {

TEST(TraceIDFromContext, CanLeaveOutTracesThatAreNotSampled) {
  const Context unsampled = WithTraceID(Context(), "abc", false);
  EXPECT_EQ(TraceIDFromContext(Context(), false), "");
  EXPECT_EQ(TraceIDFromContext(unsampled, false), "abc");
  EXPECT_EQ(TraceIDFromContext(unsampled, true), "");
  EXPECT_EQ(TraceIDFromContext(WithTraceID(unsampled, "def", true), true), "def");
}

TEST(ScopedSpan, EndsWithItsLastOwnerUnlessDiscarded) {
  testkit::RecordingTracer tracer;
  {
    auto moved = tracer.Start(Context(), "kept");
    // The move leaves a null pointer in `moved`, so its destructor does not end the span.
    const ScopedSpan owner = std::move(moved);
    tracer.Start(owner.Context(), "dropped").Discard();
    // "kept" still has an owner in scope here.
    EXPECT_THAT(tracer.Ended(), testing::IsEmpty());
  }
  EXPECT_THAT(tracer.Ended(), testing::ElementsAre(testing::Field(&testkit::RecordedSpan::Name, "kept")));
}

}  // namespace
}  // namespace lumeris::tracing
