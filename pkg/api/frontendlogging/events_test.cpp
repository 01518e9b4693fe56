#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/api/frontendlogging/sentry_event.h"

namespace lumeris::frontendlogging {
namespace {

std::string Listed(const KeyVal& pairs) {
  return text::Join(pairs, " ", [](const auto& pair) { return pair.first + "=" + pair.second; });
}

TEST(AgentEvent, HasItsPartsAsPairs) {
  const auto event = MUST(json::Unmarshal<FrontendZephrinJavascriptAgentEvent>(R"({
      "meta": {"app": {"name": "n", "environment": "e"}, "user": {"id": "7", "attributes": {"b": "2", "a": "1", "c": ""}},
               "session": {"id": "s"}, "browser": {"os": "o", "mobile": true}},
      "logs": [{"message": "m", "level": "info", "context": {"k": "v"}, "timestamp": "2023-04-05T10:20:30.500Z",
                "trace": {"trace_id": "t", "span_id": "s"}}],
      "measurements": [{"values": {"b": 1.5, "a": 2, "kind": 3}, "trace": {"trace_id": "t"}}],
      "exceptions": [{"type": "T", "value": "v"}]})"));
  EXPECT_EQ(Listed(event.Meta.KeyVal()),
            "app_name=n app_environment=e user_id=7 user_attr_a=1 user_attr_b=2 session_id=s browser_os=o "
            "browser_mobile=true");
  EXPECT_EQ(Listed(event.Logs.at(0).KeyVal()),
            "timestamp=2023-04-05 10:20:30.5 +0000 UTC kind=log message=m level=info context_k=v traceID=t spanID=s");
  EXPECT_EQ(Listed(event.Measurements.at(0).KeyVal()),
            "timestamp=0001-01-01 00:00:00 +0000 UTC kind=3.000000 a=2.000000 b=1.500000 traceID=t");
  EXPECT_EQ(Listed(event.Exceptions.at(0).KeyVal()),
            "timestamp=0001-01-01 00:00:00 +0000 UTC kind=exception type=T value=v stacktrace=T: v");
}

TEST(Traces, AreReadAndWrittenInTheirOwnEncoding) {
  const std::string batch =
      R"({"resourceSpans":[{"instrumentationLibrarySpans":[{"spans":[{"name":"a","traceId":"0aF1"}]}],"resource":)"
      R"({"attributes":[{"key":"k","value":{"arrayValue":{"values":[{"intValue":"-5"},{"boolValue":true}]}}}]}},)"
      R"({"scopeSpans":[{"spans":[{"kind":3,"name":"b","startTimeUnixNano":"18446744073709551615"},{"name":"c"}]}]}]})";
  const Traces traces = MUST(json::Unmarshal<Traces>(batch));
  EXPECT_EQ(MUST(json::Marshal(traces)), batch);
  EXPECT_EQ(text::Join(traces.SpanSlice(), "", [](const json::Value& span) { return *span["name"].AsString(); }),
            "abc");

  for (const char* wrong : {R"([])", R"({"resourceSpans": {}})", R"({"resourceSpans": [1]})",
                            R"({"resourceSpans": [{"scopeSpans": [{"spans": [{"traceId": "xy"}]}]}]})",
                            R"({"resourceSpans": [{"scopeSpans": [{"spans": [{"endTimeUnixNano": "-1"}]}]}]})",
                            R"({"resourceSpans": [{"resource": {"attributes": [{"value": {"intValue": 0.5}}]}}]})"}) {
    EXPECT_FAILS(json::Unmarshal<Traces>(wrong), testing::HasSubstr("encoding of OTLP")) << wrong;
  }
}

TEST(SentryEvent, IsWrittenWithItsExceptionLast) {
  const auto event = MUST(json::Unmarshal<FrontendSentryEvent>(R"({"exception": {"values": []}, "message": "m"})"));
  EXPECT_THAT(MUST(json::Marshal(event)), testing::EndsWith(R"(,"exception":{"values":[]}})"));
  EXPECT_THAT(MUST(json::Marshal(FrontendSentryEvent())), testing::EndsWith(R"(,"exception":null})"));
}

}  // namespace
}  // namespace lumeris::frontendlogging
