#include "base/testkit/expect.h"
#include "pkg/bus/busimpl/in_proc_bus.h"
#include "pkg/events/events.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"

namespace lumeris::bus {
namespace {

using events::DataSourceCreated;
using events::DataSourceDeleted;
using testing::ElementsAre;
using testing::IsEmpty;

class BusTest : public testing::Test {
 protected:
  void ListenForDeletions(const std::string& listener, const Result<>& outcome = {}) {
    bus.AddEventListener<DataSourceDeleted>([=, this](const Context&, const DataSourceDeleted& event) {
      calls.push_back(listener + " " + event.Name);
      return outcome;
    });
  }

  tracing::testkit::RecordingTracer tracer;
  InProcBus bus{tracer};
  std::vector<std::string> calls;
};

TEST_F(BusTest, CallsTheListenersOfTheTypeInOrder) {
  ListenForDeletions("first");
  ListenForDeletions("second");
  const DataSourceDeleted queued{.Name = "queued"};

  EXPECT_OK(bus.Publish(Context(), DataSourceCreated{.Name = "created"}));
  EXPECT_OK(bus.Publish(Context(), DataSourceDeleted{.Name = "deleted"}));
  EXPECT_OK(bus.Publish(Context(), records::ConstRef::To(queued)));
  EXPECT_THAT(calls, ElementsAre("first deleted", "second deleted", "first queued", "second queued"));
}

TEST_F(BusTest, TheFirstFailureStopsTheRest) {
  const Error failure = errors::New("refused");
  ListenForDeletions("first", failure);
  ListenForDeletions("second");

  EXPECT_EQ(bus.Publish(Context(), DataSourceDeleted{.Name = "x"}).Err(), failure);
  EXPECT_THAT(calls, ElementsAre("first x"));
  EXPECT_THAT(tracer.Ended(), IsEmpty());
}

TEST_F(BusTest, RecordsASpanEvenWithoutListeners) {
  EXPECT_OK(bus.Publish(tracing::WithTraceID(Context(), "trace", true), DataSourceCreated()));

  const auto spans = tracer.Ended();
  ASSERT_EQ(spans.size(), 1U);
  EXPECT_EQ(spans[0].Name, "bus - DataSourceCreated");
  EXPECT_EQ(spans[0].TraceID, "trace");
  EXPECT_EQ(spans[0].Attributes.at("msg"), tracing::AttributeValue("DataSourceCreated"));
}

}  // namespace
}  // namespace lumeris::bus
