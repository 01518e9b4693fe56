#include "base/http/header.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/tracingimpl/opentelemetry.h"
#include "pkg/infra/tracing/tracingimpl/opentracing.h"
#include "pkg/infra/tracing/tracingimpl/testkit/memory_exporter.h"

namespace lumeris::tracing::tracingimpl {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testkit::MemoryExporter;

constexpr std::string_view EventKeys[] = {"both", "none", "number"};
const EventValue EventValues[] = {{"text", 1}, {}, {.Num = 2}};

class TracerTest : public testing::Test {
 protected:
  void UseOpentelemetry(OpentelemetryConfig config) {
    tracer = std::make_unique<Opentelemetry>(std::move(config), std::make_unique<MemoryExporter>(batches), clock);
  }

  void UseOpentracing(OpentracingConfig config) {
    config.SamplerType = "CONST";
    tracer = MUST(Opentracing::New(std::move(config), std::make_unique<MemoryExporter>(batches), clock));
  }

  ScopedSpan Continue(const http::Header& incoming) {
    return tracer->Start(tracer->Extract(Context(), incoming), "request", {.LinkToParent = true});
  }

  http::Header Outgoing(const ScopedSpan& span) {
    http::Header header;
    tracer->Inject(span.Context(), header, *span);
    return header;
  }

  /// Stops the tracer.
  std::vector<SpanData> Exported() {
    EXPECT_OK(testkit::Stop(*tracer));
    std::vector<SpanData> spans;
    while (const auto batch = batches.Poll()) {
      spans.insert(spans.end(), batch->begin(), batch->end());
    }
    return spans;
  }

  lumeris::testkit::LogCapture capture;
  lumeris::testkit::ManualClock clock;
  MemoryExporter::Batches batches{100};
  std::unique_ptr<Tracer> tracer;
};

auto IsEvent(const std::string& name, const Attributes& attributes) {
  return AllOf(Field(&Event::Name, name), Field(&Event::Attributes, attributes));
}

http::Header W3CParent(std::string_view flags) {
  return {{"traceparent", "00-0000000000000000000000000000000a-000000000000000b-" + std::string(flags)}};
}

TEST_F(TracerTest, OpentelemetryRecordsSpansUntilTheyEnd) {
  UseOpentelemetry({});
  const Time start = clock.Now();
  const auto root = tracer->Start(Context(), "root");
  const auto span = tracer->Start(root.Context(), "first name", {.Kind = SpanKind::Client, .LinkToParent = true});
  tracer->Start(root.Context(), "discarded").Discard();
  span->SetName("child");
  span->SetAttributes("key", "replaced");
  span->SetAttributes("key", int64_t{1});
  span->SetStatus(StatusCode::Error, "broken");
  span->SetStatus(StatusCode::Unset, "");
  clock.Advance(1s);
  span->AddEvents(EventKeys, EventValues);
  span->RecordError(ErrCanceled);
  span->End();
  span->End();
  span->SetName("late");
  root->End();

  const std::vector<SpanData> spans = Exported();
  ASSERT_THAT(spans, ElementsAre(Field(&SpanData::Name, "child"), Field(&SpanData::Name, "root")));
  const SpanData& child = spans[0];
  EXPECT_EQ(child.Context.Trace.String(), TraceIDFromContext(root.Context(), true));
  EXPECT_EQ(child.Context.ParentID, spans[1].Context.SpanID);
  EXPECT_EQ(child.Kind, SpanKind::Client);
  EXPECT_EQ(child.Start, start);
  EXPECT_EQ(child.Elapsed, 1s);
  EXPECT_EQ(child.Attributes, (Attributes{{"key", int64_t{1}}}));
  EXPECT_EQ(child.StatusDescription, "broken");
  EXPECT_THAT(child.Links, IsEmpty());
  EXPECT_THAT(child.Events,
              ElementsAre(IsEvent("both", {{"both", "text"}}), IsEvent("both", {{"both", int64_t{1}}}),
                          IsEvent("number", {{"number", int64_t{2}}}),
                          Field(&Event::Attributes, Contains(Attribute{"exception.message", "context canceled"}))));
}

TEST_F(TracerTest, OpentelemetryFollowsItsCallersDecision) {
  UseOpentelemetry({.Sampling = {.Probability = 0}});
  const auto root = tracer->Start(Context(), "root");
  EXPECT_FALSE(root->IsRecording());
  EXPECT_EQ(TraceIDFromContext(root.Context(), true), "");
  EXPECT_EQ(TraceIDFromContext(root.Context(), false).size(), 32);
  EXPECT_TRUE(Outgoing(Continue(W3CParent("00"))).Get("traceparent").ends_with("-00"));
  const http::Header outgoing = Outgoing(Continue(W3CParent("01")));

  const std::vector<SpanData> spans = Exported();
  ASSERT_EQ(spans.size(), 1);
  EXPECT_EQ(outgoing.Get("traceparent"),
            "00-0000000000000000000000000000000a-" + FormatID(spans[0].Context.SpanID) + "-01");
  EXPECT_EQ(spans[0].Context.ParentID, 0xb);
  EXPECT_THAT(spans[0].Links, ElementsAre(Field(&SpanContext::SpanID, 0xb)));

  UseOpentelemetry({.Sampling = {.FollowsParent = false, .Probability = 0}});
  EXPECT_FALSE(Continue(W3CParent("01"))->IsRecording());
}

TEST_F(TracerTest, OpentelemetryKeepsToItsLimits) {
  UseOpentelemetry({.Limits = {.ValueLength = 2, .AttributeCount = 1, .EventCount = 1, .LinkCount = 0}});
  const auto span = Continue(W3CParent("01"));
  span->SetAttributes("kept", "");
  span->SetAttributes("dropped", true);
  span->SetAttributes("kept", "äöü");
  span->AddEvents(EventKeys, EventValues);
  span->End();

  const SpanData data = Exported().at(0);
  EXPECT_EQ(data.Attributes, (Attributes{{"kept", "äö"}}));
  EXPECT_THAT(data.Events, ElementsAre(Field(&Event::Name, "number")));
  EXPECT_THAT((std::array{data.DroppedAttributes, data.DroppedEvents, data.DroppedLinks}), ElementsAre(1, 2, 1));
}

TEST_F(TracerTest, OpentelemetryLogsFailedExports) {
  UseOpentelemetry({});
  batches.Close();
  tracer->Start(Context(), "lost")->End();
  EXPECT_OK(testkit::Stop(*tracer));
  EXPECT_THAT(capture.Lines(),
              ElementsAre(R"(logger=tracing level=info msg="Closing tracing")",
                          R"(logger=tracing level=error msg="OpenTelemetry handler returned an error" )"
                          R"(err="queue is closed")"));
}

TEST_F(TracerTest, TakesSpansFromManyTasks) {
  UseOpentelemetry({.Batching = {.MaxBatchSize = 16}});
  const auto root = tracer->Start(Context(), "root");
  tasks::Group group(root.Context());
  for (int task = 0; task < 8; ++task) {
    group.Start([&](const Context& ctx) {
      for (int64_t i = 0; i < 100; ++i) {
        const auto span = tracer->Start(ctx, "step");
        root->SetAttributes("step", i);
      }
      return Result<>();
    });
  }
  EXPECT_OK(group.Wait());
  EXPECT_EQ(Exported().size(), 800);
}

TEST_F(TracerTest, OpentracingRecordsTagsAndLogEntries) {
  UseOpentracing({.LogsSpans = true});
  const auto root = tracer->Start(Context(), "root", {.Kind = SpanKind::Client});
  const auto child = tracer->Start(root.Context(), "child");
  child->SetStatus(StatusCode::Ok, "fine");
  child->AddEvents(EventKeys, EventValues);
  child->AddEvents({}, {});
  child->End();
  root->End();

  const std::vector<SpanData> spans = Exported();
  ASSERT_EQ(spans.size(), 2);
  EXPECT_EQ(spans[0].Attributes, (Attributes{{"error", true}}));
  EXPECT_THAT(
      spans[0].Events,
      ElementsAre(IsEvent("", {{"both", "text"}, {"both", int64_t{1}}, {"number", int64_t{2}}}), IsEvent("", {})));
  EXPECT_EQ(spans[1].Attributes, (Attributes{{"sampler.type", "const"}, {"sampler.param", true}}));
  EXPECT_EQ(spans[1].Kind, SpanKind::Internal);

  const std::string named = text::Format("%s:%016x:%016x:1", TraceIDFromContext(child.Context(), true),
                                         spans[0].Context.SpanID, spans[1].Context.SpanID);
  EXPECT_EQ(named.find(':'), 16);
  EXPECT_EQ(Outgoing(child).Get("uber-trace-id"), named);
  EXPECT_THAT(capture.Lines(), Contains("logger=jaeger level=info msg=\"Reporting span " + named + "\""));
}

TEST_F(TracerTest, OpentracingPassesUnsampledTracesOn) {
  UseOpentracing({.SamplerParam = 0, .Uses128BitIDs = true});
  EXPECT_THAT(Outgoing(tracer->Start(Context(), "root")).Get("uber-trace-id"),
              testing::MatchesRegex("[0-9a-f]{32}:[0-9a-f]{16}:0{16}:0"));
  EXPECT_THAT(Outgoing(IdleSpan(Context())), IsEmpty());
  EXPECT_THAT(Exported(), IsEmpty());
}

TEST_F(TracerTest, OpentracingSharesZipkinSpansUnlessToldOtherwise) {
  for (const bool shares : {true, false}) {
    UseOpentracing({.ZipkinPropagation = true, .DisableSharedZipkinSpans = !shares});
    {
      const auto request = Continue({{"X-B3-TraceId", "a"}, {"X-B3-SpanId", "b"}, {"X-B3-ParentSpanId", "c"}});
      EXPECT_NE(Outgoing(tracer->Start(request.Context(), "call")).Get("X-B3-SpanId"), FormatID(0xb));
    }
    const SpanData request = Exported().at(1);
    EXPECT_EQ(request.Context.SpanID == 0xb, shares);
    EXPECT_EQ(request.Context.ParentID, shares ? 0xc : 0xb);
  }
}

}  // namespace
}  // namespace lumeris::tracing::tracingimpl
