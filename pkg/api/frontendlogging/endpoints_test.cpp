#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::frontendlogging {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

const std::string Sentry = "/log";
const std::string Agent = "/log-zephrin-javascript-agent";
constexpr const char* AgentSettings = "[log.frontend]\nprovider = zephrin\n";

std::vector<std::string> Reported(const testkit::LogCapture& log) {
  std::vector<std::string> lines = log.Lines();
  std::erase_if(lines, [](const std::string& line) { return !line.starts_with("logger=frontend "); });
  return lines;
}

TEST(FrontendLog, AnswersBothEndpointsAndLimitsTheOneInUse) {
  const struct {
    std::string settings;
    std::string active;
    std::string idle;
  } cases[] = {{"[log.frontend]\nenabled = false\n", "", Sentry},
               {"[log.frontend]\nenabled = false\nprovider = zephrin\n", "", Agent},
               {"[log.frontend]\n", Sentry, Agent},
               {AgentSettings, Agent, Sentry}};
  for (const auto& [settings, active, idle] : cases) {
    Console console(settings + "log_endpoint_requests_per_second_limit = 2\nlog_endpoint_burst_limit = 3\n");
    Caller stranger = console.Stranger();
    const testkit::LogCapture log;
    for (int i = 0; i < 5; ++i) {
      const Answer answer = stranger.Post(idle, "{}");
      EXPECT_EQ(answer.Status, 202);
      EXPECT_EQ(answer.Body, "OK");
    }
    EXPECT_THAT(Reported(log), IsEmpty());
    EXPECT_THAT(stranger.Post(idle + "/", "{}"), testing::Not(Answered(202)));
    EXPECT_THAT(stranger.Get(idle), testing::Not(Answered(202)));
    if (active.empty()) {
      continue;
    }
    const auto statuses = [&] {
      std::vector<int> all;
      for (int i = 0; i < 4; ++i) {
        all.push_back(stranger.Post(active, "{}").Status);
      }
      return all;
    };
    EXPECT_THAT(statuses(), ElementsAre(202, 202, 202, 429));
    console.Clock.Advance(500ms);
    EXPECT_THAT(statuses(), ElementsAre(202, 429, 429, 429));
    console.Clock.Advance(1h);
    EXPECT_THAT(statuses(), ElementsAre(202, 202, 202, 429));
  }
}

TEST(FrontendLog, RefusesWhatItCannotRead) {
  for (const auto& [settings, path, bodies] :
       {std::tuple("", Sentry,
                   std::vector<std::string>{"{", "[]", R"({"timestamp": 1})", R"({"message": {}})",
                                            R"({"contexts": []})", std::string(2000, '[')}),
        std::tuple(AgentSettings, Agent,
                   std::vector<std::string>{"{", R"({"logs": [{"timestamp": "yesterday"}]})",
                                            R"({"logs": [{"message": "a"}], "traces": {"resourceSpans": 1}})"})}) {
    Console console(settings);
    Caller stranger = console.Stranger();
    const testkit::LogCapture log;
    for (const std::string& body : bodies) {
      const Answer answer = stranger.Post(path, body);
      EXPECT_EQ(answer.Status, 400) << body;
      EXPECT_EQ(answer.Body, "bad request data");
    }
    EXPECT_THAT(stranger.With("Content-Type", "text/plain").Post(path, "{}"), Answered(400));
    EXPECT_THAT(stranger.Post(path, text::Format(R"({"x": "%s"})", std::string(1 << 20, 'x'))), Answered(400));
    EXPECT_THAT(Reported(log), IsEmpty());
  }
}

TEST(FrontendLog, WritesSentryEvents) {
  Console console;
  Caller stranger = console.Stranger();
  const std::pair<const char*, const char*> cases[] = {
      {"{}", R"(level=info msg=unknown url= user_agent= event_id= original_timestamp=0001-01-01T00:00:00Z)"},
      {R"({"message": "Oh", "level": "warning", "event_id": "e1", "timestamp": "2024-03-05T10:20:30Z",
           "request": {"url": "http://h/d", "headers": {"User-Agent": "Browser/1", "user-agent": "no"}},
           "user": {"email": "a@b.c", "id": "7"},
           "contexts": {"a": {"b": 1000000, "c": {"d": [1.50, true, null, "x"]}}, "e": null, "f": false, "g": "t"}})",
       R"(level=warn msg=Oh url=http://h/d user_agent=Browser/1 event_id=e1 original_timestamp=2024-03-05T10:20:30Z )"
       R"(context_a_b=1e+06 context_a_c_d="[1.5 true <nil> x]" context_e=<nil> context_f=false context_g=t )"
       R"(user_email=a@b.c user_id=7)"},
      {R"({"level": "error", "exception": {"values": [
           {"type": "TypeError", "value": "x", "stacktrace": {"frames": [
               {"function": "f", "filename": "http://h/other.js", "lineno": 3, "colno": 4, "in_app": true}]}},
           {"type": "Cause", "value": "y"}]}})",
       R"(level=error msg="TypeError: x" url= user_agent= event_id= original_timestamp=0001-01-01T00:00:00Z )"
       R"(stacktrace="TypeError: x\n  at f (http://h/other.js:3:4)\n\nCause: y")"},
      {R"({"level": "fatal", "exception": {"values": []}})",
       R"(level=info msg=unknown url= user_agent= event_id= original_timestamp=0001-01-01T00:00:00Z stacktrace=)"},
  };
  for (const auto& [event, line] : cases) {
    const testkit::LogCapture log;
    EXPECT_THAT(stranger.Post(Sentry, event), Answered(202));
    EXPECT_THAT(Reported(log), ElementsAre(text::Concat("logger=frontend ", line)));
  }
}

TEST(FrontendLog, ShowsNoCodeInThePagesAddress) {
  const std::tuple<const char*, std::string, const char*> forms[] = {
      {"", Sentry,
       R"({"request": {"url": "PAGE"},
           "exception": {"values": [{"stacktrace": {"frames": [{"function": "f", "filename": "PAGE"}]}}]}})"},
      {AgentSettings, Agent,
       R"({"meta": {"page": {"url": "PAGE"}},
           "exceptions": [{"stacktrace": {"frames": [{"function": "f", "filename": "PAGE"}]}}]})"},
  };
  for (const auto& [settings, path, body] : forms) {
    Console console(settings);
    const testkit::LogCapture log;
    const std::string report = text::ReplaceAll(body, "PAGE", "http://h/user/password/reset?code=secret&orgId=1");
    EXPECT_THAT(console.Stranger().Post(path, report), Answered(202));
    EXPECT_THAT(Reported(log), ElementsAre(AllOf(HasSubstr("url=\"http://h/user/password/reset?orgId=1\" "),
                                                 HasSubstr("at f (http://h/user/password/reset?orgId=1:0:0)"))));
  }
}

TEST(FrontendLog, WritesTheBatchesOfTheAgent) {
  Console console(AgentSettings);
  const testkit::LogCapture log;
  EXPECT_THAT(console.Stranger().Post(Agent, R"({
      "meta": {"sdk": {"name": "s", "integrations": [{"name": "i", "version": "1"}, {"name": "j", "version": "2"}]},
               "page": {"url": "http://h/", "attributes": {"k": "v"}}},
      "logs": [{"message": "One", "level": "trace", "context": {"b": "2", "a": ""}},
               {"message": "Two", "level": "warn", "timestamp": "2024-03-05T10:20:30+01:00"}],
      "measurements": [{"type": "vitals", "values": {"fcp": 1.5, "level": 2}}],
      "exceptions": [{"type": "E", "value": "v", "stacktrace": {"frames": [{"function": "f", "filename": "a.js"}]}}],
      "traces": {"resourceSpans": []}})"),
              Answered(202));
  const std::string meta =
      R"(sdk_name=s sdk_integrations=i:1,j:2 page_url=http://h/ page_attr_k=v browser_mobile=false )";
  const std::string unset = "original_timestamp=0001-01-01T00:00:00Z";
  EXPECT_THAT(
      Reported(log),
      ElementsAre(
          "logger=frontend level=debug msg=One " + meta + "kind=log " + unset + " context_b=2 original_log_level=trace",
          "logger=frontend level=warn msg=Two " + meta +
              "kind=log original_timestamp=2024-03-05T10:20:30+01:00 original_log_level=warn",
          "logger=frontend level=info msg=\"Measurement: vitals\" " + meta + "fcp=1.5 kind=measurement " + unset,
          "logger=frontend level=info msg=\"Measurement: vitals\" " + meta + "value_level=2 kind=measurement " + unset,
          "logger=frontend level=error msg=\"E: v\" " + meta +
              R"~(kind=exception type=E value=v stacktrace="E: v\n  at f (a.js:0:0)" )~" + unset));
}

TEST(FrontendLog, KeepsStrangersFromWritingItsStructure) {
  {
    Console console;
    const testkit::LogCapture log;
    EXPECT_THAT(console.Stranger().Post(Sentry, R"({"message": "a\nlevel=error\u001b[2J\u009b",
                                                    "contexts": {"k user=admin\n\"": "\u001b[1m\n"}})"),
                Answered(202));
    const auto record = log.Find("a level=error [2J ").at(0);
    EXPECT_EQ(record.at("context_k_user_admin__"), " [1m\n");
  }
  Console console(AgentSettings);
  const testkit::LogCapture log;
  EXPECT_THAT(
      console.Stranger().Post(Agent, R"({"measurements": [{"values": {"msg": 1, "": 2, "t": 3, "logger": 4}}]})"),
      Answered(202));
  for (const std::string& line : Reported(log)) {
    EXPECT_THAT(line, testing::HasSubstr(" value_"));
  }
}

TEST(FrontendLog, IsNotFloodedBySmallReports) {
  const auto lengthOf = [](const testkit::LogCapture& log) {
    size_t length = 0;
    for (const std::string& line : Reported(log)) {
      length += line.size();
    }
    return length;
  };
  {
    // Each member of the innermost object has a key of half a megabyte.
    std::string members;
    for (int i = 0; i < 20'000; ++i) {
      members += text::Format(R"("%d":1,)", i);
    }
    Console console;
    const testkit::LogCapture log;
    EXPECT_THAT(console.Stranger().Post(
                    Sentry, text::Format(R"({"contexts": {"%s": {%s"z":1}}})", std::string(500'000, 'k'), members)),
                Answered(202));
    EXPECT_LT(lengthOf(log), 10 << 20);
  }
  {
    Console console;
    const testkit::LogCapture log;
    const std::string frames = R"({"frames": [{"filename": "%"}, {"filename": "%"}]})";
    EXPECT_THAT(console.Stranger().Post(Sentry, text::Concat(R"({"exception": {"values": [{"stacktrace": )", frames,
                                                             R"(}, {"stacktrace": )", frames, "}]}}")),
                Answered(202));
    EXPECT_EQ(log.Find("Error resolving stack trace frame source location").size(), 1);
  }
  std::string logs = "{}";
  for (int i = 0; i < 20'000; ++i) {
    logs += ",{}";
  }
  Console console(AgentSettings);
  const testkit::LogCapture log;
  EXPECT_THAT(console.Stranger().Post(Agent, text::Format(R"({"meta": {"app": {"name": "%s"}}, "logs": [%s]})",
                                                          std::string(500'000, 'n'), logs)),
              Answered(202));
  EXPECT_LT(lengthOf(log), 10 << 20);
  EXPECT_EQ(log.Find("The rest of a report is left out, because it is too large").size(), 1);
}

TEST(FrontendMetrics, RecordTheBootOfTheFrontEnd) {
  Console console;
  Caller viewer = console.As(console.NewUser("vera"));
  const std::string events = R"({"events": [{"name": "frontend_boot_load_time_seconds", "value": 1.2},
                                            {"name": "made_up", "value": 1}]})";
  const Answer answer = viewer.Post("/api/frontend-metrics", events);
  EXPECT_EQ(answer.Status, 200);
  EXPECT_EQ(answer.Body, "null");
  EXPECT_THAT(viewer.Get("/metrics").Body,
              testing::HasSubstr("\nardentix_lumeris_tessaly_frontend_boot_load_time_seconds_count 1\n"));
  EXPECT_THAT(viewer.Post("/api/frontend-metrics", "[]"), Answered(400, R"({"message": "bad request data"})"));
  EXPECT_THAT(console.Stranger().Post("/api/frontend-metrics", events), Answered(401));
}

}  // namespace
}  // namespace lumeris::frontendlogging
