/*
 * Sends the same two sample spans through each exporter to a test peer, which gives back what it
 * received as JSON. The collector and the agent share one expectation, since both get the same
 * Jaeger structs and only the Thrift protocol and the transport differ. OTLP has an expectation of
 * its own. Further cases cover a refused request and spans that need more than one datagram.
 */
#include "pkg/infra/tracing/tracingimpl/exporters.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/tracing/tracingimpl/testkit/peer.h"

namespace lumeris::tracing::tracingimpl {
namespace {

using testkit::Peer;

// Jaeger has a field of its own for the service name, so there only "zone" remains a tag; OTLP
// keeps both as attributes.
const Origin Server{.Resource = {{"service.name", "server"}, {"zone", "a"}}, .Scope = "main"};

/// A span with everything, and one with next to nothing.
std::vector<SpanData> Samples() {
  // The last three digits show who rounds: Jaeger's times end in 123456 microseconds, while OTLP's
  // keep all of 123456789.
  const Time start = Time::FromUnix(1'700'000'000, 123'456'789);
  // The high half needs leading zeros when printed and the low half has its top bit set, so lost
  // padding or a wrong signed conversion would show.
  const SpanContext caller{.Trace = {0xf1, 0x8000000000000002}, .SpanID = 3, .TraceState = "a=b"};
  // Holds values that are easily lost or spoiled: 0, false, a negative number, the largest span id
  // and a byte that is not valid UTF-8, which must arrive as U+FFFD.
  SpanData full{
      .Context = {.Trace = caller.Trace, .SpanID = UINT64_MAX, .ParentID = 3, .IsSampled = true, .TraceState = "a=b"},
      .Name = "full",
      .Kind = SpanKind::Server,
      .Start = start,
      .Elapsed = 2s,
      .Attributes = {{"text", "a\xff"}, {"int", int64_t{-5}}, {"zero", int64_t{0}}, {"real", 0.5}, {"flag", false}},
      .Events = {{start + 1s, "query", {{"rows", int64_t{7}}}, 4}},
      .Links = {caller},
      .Status = StatusCode::Error,
      .StatusDescription = "broken",
      .DroppedAttributes = 1,
      .DroppedEvents = 2,
      .DroppedLinks = 3,
  };
  // The second span leaves the kind, the status and the parent at their defaults. Jaeger then gets
  // a parent id of zeros and no tag for kind or status, and OTLP gets no parent at all.
  return {full, {.Context = {.Trace = {0, 1}, .SpanID = 1, .IsSampled = true}, .Name = "bare", .Start = start}};
}

void ExpectJSON(const json::Value& actual, std::string_view expected) {
  // The expected text is parsed and printed again, so its spacing and line breaks do not count.
  EXPECT_EQ(MUST(json::Marshal(actual, {.Indent = true})),
            MUST(json::Marshal(MUST(json::Unmarshal<json::Value>(expected)), {.Indent = true})));
}

void ExpectJaegerSamples(const json::Value& batch) {
  ExpectJSON(batch["process"], R"({"serviceName": "server", "tags": {"zone": "a"}})");
  // The caller shows up twice in the first span, as the parent id and as a reference, because the
  // sample also links to it.
  ExpectJSON(batch["spans"], R"([
    {"traceIdHigh": "00000000000000f1", "traceIdLow": "8000000000000002", "spanId": "ffffffffffffffff",
     "parentSpanId": "0000000000000003", "operationName": "full", "flags": 1,
     "startTime": 1700000000123456, "duration": 2000000,
     "references": [{"refType": 1, "traceIdHigh": "00000000000000f1", "traceIdLow": "8000000000000002",
                     "spanId": "0000000000000003"}],
     "tags": {"text": "a\ufffd", "int": -5, "zero": 0, "real": 0.5, "flag": false, "otel.library.name": "main",
              "span.kind": "server", "error": true, "otel.status_code": "ERROR", "otel.status_description": "broken"},
     "logs": [{"timestamp": 1700000001123456, "fields": {"event": "query", "rows": 7}}]},
    {"traceIdHigh": "0000000000000000", "traceIdLow": "0000000000000001", "spanId": "0000000000000001",
     "parentSpanId": "0000000000000000", "operationName": "bare", "flags": 1,
     "startTime": 1700000000123456, "duration": 0, "tags": {"otel.library.name": "main"}}])");
}

TEST(JaegerCollectorExporter, PostsBatches) {
  Peer collector("collector");
  const url::URL url = MUST(ParseEndpoint(collector.CollectorURL()));
  ASSERT_OK(NewJaegerCollectorExporter({url, "user", "word"}, Server)->Export(Context(), Samples()));
  const json::Value batch = collector.NextBatch();
  ExpectJaegerSamples(batch);
  EXPECT_EQ(batch["auth"].String(), "Basic dXNlcjp3b3Jk");

  // The peer answers this path with 404, which must come back as a failed export although the HTTP
  // exchange itself worked.
  const url::URL wrong = MUST(ParseEndpoint(collector.CollectorURL() + "/wrong"));
  EXPECT_FAILS(NewJaegerCollectorExporter({wrong}, Server)->Export(Context(), Samples()),
               "the Jaeger collector answered 404 Not Found");
}

TEST(JaegerAgentExporter, PacksSpansIntoDatagrams) {
  Peer agent("agent");
  lumeris::testkit::ManualClock clock;
  const auto exporter = NewJaegerAgentExporter(agent.Address(), 30s, Server, clock);
  ASSERT_OK(exporter->Export(Context(), Samples()));
  ExpectJaegerSamples(agent.NextBatch());

  // Longer than the reconnect interval of 30 seconds, so the next export also goes through a
  // renewed connection.
  clock.Advance(1min);
  std::vector<SpanData> large(20, SpanData{.Name = std::string(4000, 'x'), .Start = clock.Now()});
  // The name alone now takes up the whole limit of a datagram, so this span cannot be sent.
  large[3].Name.resize(65'000, 'x');
  EXPECT_FAILS(exporter->Export(Context(), large), testing::HasSubstr("too large"));
  // Of the 19 spans left, 15 go first: 16 names alone make 64,000 bytes, and the other fields and
  // the overhead push that past 65,000. The remaining 4 follow in a second datagram, even though
  // the export as a whole fails.
  EXPECT_EQ(agent.NextBatch()["spans"].Size(), 15);
  EXPECT_EQ(agent.NextBatch()["spans"].Size(), 4);
}

TEST(OTLPExporter, CallsTheTraceService) {
  Peer receiver("otlp");
  ASSERT_OK(NewOTLPExporter(receiver.Address(), Server)->Export(Context(), Samples()));
  // Unlike Jaeger's form, this one carries the trace state and the dropped counts, 1, 2 and 3 for
  // the span and 4 for its event. The end is the start plus the elapsed 2 seconds.
  ExpectJSON(receiver.NextBatch(), R"({
    "resource": {"attributes": {"service.name": "server", "zone": "a"}},
    "scope_spans": [{"scope": {"name": "main"}, "spans": [
      {"trace_id": "00000000000000f18000000000000002", "span_id": "ffffffffffffffff", "trace_state": "a=b",
       "parent_span_id": "0000000000000003", "name": "full", "kind": "SERVER",
       "start_time_unix_nano": 1700000000123456789, "end_time_unix_nano": 1700000002123456789,
       "attributes": {"text": "a\ufffd", "int": -5, "zero": 0, "real": 0.5, "flag": false},
       "events": [{"time_unix_nano": 1700000001123456789, "name": "query", "attributes": {"rows": 7},
                   "dropped_attributes_count": 4}],
       "links": [{"trace_id": "00000000000000f18000000000000002", "span_id": "0000000000000003", "trace_state": "a=b"}],
       "dropped_attributes_count": 1, "dropped_events_count": 2, "dropped_links_count": 3,
       "status": {"code": "ERROR", "message": "broken"}},
      {"trace_id": "00000000000000000000000000000001", "span_id": "0000000000000001", "name": "bare",
       "kind": "INTERNAL", "start_time_unix_nano": 1700000000123456789, "end_time_unix_nano": 1700000000123456789,
       "status": {}}]}]})");
}

}  // namespace
}  // namespace lumeris::tracing::tracingimpl
