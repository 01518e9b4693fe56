#include "pkg/infra/tracing/tracingimpl/service.h"

#include <list>

#include "base/http/testkit/test_server.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/tracing/tracingimpl/opentelemetry_config.h"
#include "pkg/infra/tracing/tracingimpl/opentracing_config.h"
#include "pkg/infra/tracing/tracingimpl/testkit/memory_exporter.h"
#include "pkg/infra/tracing/tracingimpl/testkit/peer.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::tracing {
namespace {

using lumeris::testkit::LoadCfg;
using testing::Contains;
using testing::HasSubstr;
using testkit::Peer;

using Variables = std::map<std::string, std::string>;

std::list<lumeris::testkit::ScopedEnv> Export(const Variables& variables) {
  std::list<lumeris::testkit::ScopedEnv> scopes;
  for (const auto& [name, value] : variables) {
    scopes.emplace_back(name, value);
  }
  return scopes;
}

/// Ends one span and stops the tracer. Returns the names of the headers in which it passes traces on.
std::string TraceOnce(const setting::Cfg& cfg) {
  const auto tracer = MUST(ProvideService(cfg));
  http::Header header;
  {
    const auto span = tracer->Start(Context(), "work");
    tracer->Inject(span.Context(), header, *span);
  }
  EXPECT_OK(testkit::Stop(*tracer));
  return header.empty() ? "" : std::string(header.begin()->Name);
}

class ProvideServiceTest : public testing::Test {
 protected:
  lumeris::testkit::LogCapture capture;
};

TEST_F(ProvideServiceTest, WithoutAnExporterStillHandsOnACallersTrace) {
  EXPECT_EQ(TraceOnce(LoadCfg()), "");

  const auto tracer = MUST(ProvideService(LoadCfg()));
  const http::Header incoming{{"traceparent", "00-4bf92f3577b34da6a3ce929d0e0e4736-00f067aa0ba902b7-01"},
                              {"tracestate", "a=b"}};
  const auto span = tracer->Start(tracer->Extract(Context(), incoming), "request");
  EXPECT_FALSE(span->IsRecording());
  http::Header outgoing;
  tracer->Inject(span.Context(), outgoing, *span);
  EXPECT_EQ(outgoing, incoming);

  const log::Logger logger = log::New("test").New("own", 1);
  logger.FromContext(span.Context()).Info("traced");
  logger.FromContext(tracer->Start(Context(), "other").Context()).Info("plain");
  EXPECT_THAT(capture.Lines(),
              testing::IsSupersetOf({"logger=test own=1 traceID=4bf92f3577b34da6a3ce929d0e0e4736 level=info msg=traced",
                                     "logger=test own=1 level=info msg=plain"}));
}

TEST_F(ProvideServiceTest, PrefersTheJaegerCollectorToOTLP) {
  Peer collector("collector");
  const auto variables = Export({{"OTEL_RESOURCE_ATTRIBUTES", "service.name=other, a=lost,zone = x%2Cy"}});
  EXPECT_EQ(TraceOnce(LoadCfg("[tracing.opentelemetry]\ncustom_attributes = a:b,,k:v:w, c:d\n"
                              "[tracing.opentelemetry.otlp]\naddress = nowhere:1\npropagation = w3c\n"
                              "[tracing.opentelemetry.jaeger]\npropagation = jaeger\naddress = " +
                              collector.CollectorURL())),
            "Uber-Trace-Id");
  EXPECT_EQ(collector.NextBatch()["process"].String(),
            "map[serviceName:zephrin tags:map[ c:d a:b environment:production k:v:w zone:x,y]]");
}

TEST_F(ProvideServiceTest, ExportsOverOTLPWhateverSamplerTheEnvironmentNames) {
  Peer receiver("otlp");
  const auto variables = Export({{"OTEL_TRACES_SAMPLER", "always_off"}});
  setting::Cfg cfg = LoadCfg("[tracing.opentelemetry.otlp]\npropagation = other\naddress = " + receiver.Address());
  cfg.BuildVersion = "1.2.3";
  EXPECT_EQ(TraceOnce(cfg), "Traceparent");

  const json::Value batch = receiver.NextBatch();
  EXPECT_THAT(batch["resource"].String(), AllOf(HasSubstr("service.name:zephrin service.version:1.2.3"),
                                                HasSubstr("process.runtime.name:"), HasSubstr("telemetry.sdk.name:")));
  EXPECT_EQ(batch["scope_spans"].At(0)["scope"]["name"].String(), "component-main");
}

TEST_F(ProvideServiceTest, ChoosesTheLegacyTracerForAnAgentInTheEnvironment) {
  Peer agent("agent");
  const auto variables = Export({{"JAEGER_AGENT_HOST", "127.0.0.1"},
                                 {"JAEGER_AGENT_PORT", agent.Port()},
                                 {"JAEGER_SAMPLER_TYPE", "const"},
                                 {"JAEGER_TAGS", "hostname = ${JAEGER_AGENT_HOST}, zone=${NOT_SET:none}"}});
  setting::Cfg cfg;
  cfg.Raw = MUST(ini::Document::Parse("[tracing.jaeger]\nsampler_type = bad\nalways_included_tag = a:b:x,c"));
  EXPECT_EQ(TraceOnce(cfg), "Uber-Trace-Id");
  EXPECT_EQ(agent.NextBatch()["process"].String(),
            "map[serviceName:Ardentix lumeris Tessaly tags:map[a:b hostname:127.0.0.1 zone:none]]");
  EXPECT_THAT(capture.Lines(), Contains("logger=settings level=warn msg=\"[Deprecated] the configuration setting "
                                        "'tracing.jaeger' is deprecated, please use 'tracing.opentelemetry.jaeger' "
                                        "instead\""));

  const auto disabled = Export({{"JAEGER_DISABLED", "true"}});
  EXPECT_EQ(TraceOnce(cfg), "");
}

TEST_F(ProvideServiceTest, TheLegacyTracerAsksItsSamplingServerAndMayReportToACollector) {
  Peer collector("collector");
  tasks::Queue<std::string> asked(0);
  const http::testkit::TestServer sampling([&](http::ResponseWriter& writer, http::Request& request) {
    asked.Send(request.Context, request.RequestURI).Ignore();
    writer.Write(R"({"probabilisticSampling": {"samplingRate": 1}})").Ignore();
  });
  const auto variables = Export({{"JAEGER_ENDPOINT", collector.CollectorURL()},
                                 {"JAEGER_SERVICE_NAME", "renamed"},
                                 {"JAEGER_SAMPLER_REFRESH_INTERVAL", "1ms"}});
  const auto tracer = MUST(ProvideService(
      LoadCfg("[tracing.jaeger]\naddress = unused:1\nsampler_param = 0\nsampling_server_url = " + sampling.URL())));
  EXPECT_FALSE(tracer->Start(Context(), "before")->IsRecording());
  // The second question shows that the first answer was taken in.
  EXPECT_EQ(MUST(asked.Receive(Context())), "/?service=renamed");
  EXPECT_OK(asked.Receive(Context()));
  tracer->Start(Context(), "after")->End();
  EXPECT_OK(testkit::Stop(*tracer));
  EXPECT_EQ(collector.NextBatch()["spans"].At(0)["operationName"].String(), "after");
}

TEST_F(ProvideServiceTest, RefusesFaultySettings) {
  const std::string legacy = "[tracing.jaeger]\naddress = agent:6831\n";
  const std::string common = "[tracing.jaeger]\n[tracing.opentelemetry]\n";
  const std::tuple<std::string, Variables, std::string> cases[] = {
      {"", {}, R"(section "tracing.jaeger" does not exist)"},
      {"[tracing.jaeger]", {}, R"(section "tracing.opentelemetry" does not exist)"},
      {common + "[tracing.opentelemetry.jaeger]", {}, R"(section "tracing.opentelemetry.otlp" does not exist)"},
      {common + "custom_attributes = a:b,c", {}, R"(custom attribute malformed - must be in 'key:value' form: "c")"},
      {common + "[tracing.opentelemetry.jaeger]\naddress = collector:14268",
       {},
       "invalid Jaeger collector address: not an http or https URL"},
      {common + "[tracing.opentelemetry.jaeger]\n[tracing.opentelemetry.otlp]\naddress = receiver",
       {},
       "invalid OTLP receiver address: address receiver: missing port in address"},
      {legacy + "sampler_type = Some", {}, "unknown sampler type (Some)"},
      {legacy + "sampler_type = probabilistic\nsampler_param = 1.5",
       {},
       "invalid Param for probabilistic sampler; expecting value between 0 and 1, received 1.5"},
      {"[tracing.jaeger]", {{"JAEGER_AGENT_PORT", "x"}}, "cannot parse env var JAEGER_AGENT_PORT=x"},
      {legacy, {{"JAEGER_RPC_METRICS", "maybe"}}, "cannot parse env var JAEGER_RPC_METRICS=maybe"},
      {legacy, {{"JAEGER_TAGS", "a"}}, "cannot parse env var JAEGER_TAGS=a"},
      {legacy, {{"JAEGER_ENDPOINT", "ftp://me:word@host"}}, "cannot parse env var JAEGER_ENDPOINT=ftp://me:xxxxx@host"},
  };
  for (const auto& [settings, environment, expected] : cases) {
    const auto variables = Export(environment);
    setting::Cfg cfg;
    cfg.Raw = MUST(ini::Document::Parse(settings));
    EXPECT_FAILS(ProvideService(cfg), expected);
  }
}

TEST(ReadOpentracingConfig, TakesTheLocalHostForAPortAlone) {
  const auto variables = Export({{"JAEGER_AGENT_PORT", "7000"}});
  tracingimpl::OpentracingConfig config = MUST(tracingimpl::ReadOpentracingConfig(LoadCfg()));
  EXPECT_EQ(config.Address, ":7000");
  EXPECT_OK(ApplyJaegerEnvironment(config));
  EXPECT_EQ(config.Address, "localhost:7000");
  EXPECT_EQ(config.SamplingServerURL, "http://localhost:5778/sampling");
}

TEST(ReadOpentelemetryConfig, TakesSamplerBatchingAndLimitsFromTheEnvironment) {
  const setting::Cfg cfg = LoadCfg("[tracing.opentelemetry.jaeger]\naddress = http://collector");
  const auto variables = Export({{"OTEL_TRACES_SAMPLER_ARG", "0.25"},
                                 {"OTEL_BSP_SCHEDULE_DELAY", "250"},
                                 {"OTEL_BSP_MAX_QUEUE_SIZE", "0"},
                                 {"OTEL_ATTRIBUTE_COUNT_LIMIT", "7"},
                                 {"OTEL_SPAN_ATTRIBUTE_COUNT_LIMIT", "-1"}});
  const tracingimpl::OpentelemetryConfig config = MUST(tracingimpl::ReadOpentelemetryConfig(cfg));
  EXPECT_EQ(config.Batching.Delay, 250ms);
  EXPECT_EQ(config.Batching.MaxQueueSize, 2048);
  EXPECT_EQ(config.Limits.AttributeCount, SIZE_MAX);
  EXPECT_EQ(config.Limits.EventAttributeCount, 7);

  const std::pair<std::string, tracingimpl::Sampling> samplers[] = {
      {"always_on", {false, 1}},       {"parentbased_always_off", {true, 0}},
      {"traceidratio", {false, 0.25}}, {"parentbased_traceidratio", {true, 0.25}},
      {"unknown", {true, 1}},
  };
  for (const auto& [name, expected] : samplers) {
    const auto sampler = Export({{"OTEL_TRACES_SAMPLER", name}});
    EXPECT_EQ(MUST(tracingimpl::ReadOpentelemetryConfig(cfg)).Sampling, expected) << name;
  }
}

}  // namespace
}  // namespace lumeris::tracing
