/*
 * Tests the resource calls at two levels. The first fixture calls a Service directly, with a
 * manual clock, and folds the pieces of an answer into one string, so that a case compares status,
 * type and text at once. The second sends requests as an administrator to a test server on which
 * it has created the data source "t", and so covers the way from the HTTP API to the scenarios and
 * simulations, including how hard failures turn into status 500.
 */
#include "base/json/reader.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/testdatasource/testdata.h"

namespace lumeris::testdatasource {
namespace {

using testing::HasSubstr;
using testkit::Answered;

class Resources : public testing::Test, private backend::CallResourceResponseSender {
 protected:
  /// "200 [text/plain] first|second": the pieces, without the status of the later ones.
  std::string Call(const backend::CallResourceRequest& request, const Context& ctx = {}) {
    // Send takes an empty string as the sign of a first piece, so a second call in the same test
    // needs it cleared.
    answer.clear();
    MUST(service.CallResource(ctx, request, *this));
    return answer;
  }

  // The service is built from these three, so they have to be declared before it.
  const setting::Cfg cfg;
  const testkit::Toggles features;
  testkit::ManualClock clock;
  Service service{cfg, features, clock};

 private:
  Result<> Send(const backend::CallResourceResponse& piece) override {
    // The string is never empty after the first piece, as the format has two spaces even without a
    // type or body: a bare 200 gives "200" and both spaces.
    if (answer.empty()) {
      const auto type = piece.Headers.find("Content-Type");
      const auto location = piece.Headers.find("Location");
      // A redirect shows its target in place of its body.
      answer = text::Format("%d %v %s", piece.Status, type != piece.Headers.end() ? type->second.front() : "",
                            location != piece.Headers.end() ? location->second.front() : piece.Body);
    } else {
      answer += "|" + piece.Body;
    }
    return {};
  }

  std::string answer;
};

TEST_F(Resources, EachPathHasItsAnswer) {
  const std::string hello = "200 text/plain; charset=utf-8 Hello world from test datasource!";
  const std::string redirect = "301 text/html; charset=utf-8 ";
  const std::tuple<std::string, std::string, std::string, std::string> cases[] = {
      {"GET", "", "", hello},
      {"GET", "/scenarios/", "", hello},
      {"GET", "Test", "", hello},
      {"POST", "any", "", "200  "},
      {"GET", "stream", "?count=3&sleep=0s", "200 text/plain Message #1|Message #2|Message #3"},
      {"GET", "stream", "?count=-1", "200 text/plain "},
      {"POST", "stream", "", "200  "},
      {"GET", "sim", "?a=b%20c", redirect + "/sim/?a=b%20c"},
      {"GET", "//a/../sims/.", "", redirect + "/sims"},
      {"GET", "/sim//flight/10hz/", "", redirect + "/sim/flight/10hz/"},
      {"GET", "/sim/", "", "404 text/plain; charset=utf-8 missing frequency\n"},
  };
  // An empty expected text after the type, as for a count of -1, means that the header was sent
  // but no message.
  for (const auto& [method, path, url, answer] : cases) {
    EXPECT_EQ(Call({.Path = path, .Method = method, .URL = url}), answer) << path;
  }
  EXPECT_THAT(Call({.Path = "sims", .Method = "GET"}),
              testing::StartsWith(R"(200 application/json [{"type":"flight",)"));
  // Called directly, the failure leaves the service as an exception; through the server it becomes
  // a 500, as the last test shows.
  EXPECT_THROW(Call({.Path = "boom", .Method = "GET"}), errors::HardFailure);
}

TEST_F(Resources, AStreamEndsWithItsContext) {
  const CancelScope left = Context().WithCancel();
  left.Cancel();
  // The context is cancelled before the call, yet one message arrives: the stream looks at the
  // context only after each write. The huge count shows that nothing else ends it.
  EXPECT_EQ(Call({.Path = "stream", .Method = "GET", .URL = "?count=9223372036854775807"}, left),
            "200 text/plain Message #1");
}

TEST_F(Resources, TheEchoHidesTheSecrets) {
  const backend::PluginContext context{
      .OrgID = 7,
      .PluginID = "testdata",
      .User = backend::User{.Login = "edna", .Name = "Edna", .Email = "e@example.org", .Role = "Editor"},
      .DataSourceInstanceSettings =
          backend::DataSourceInstanceSettings{.ID = 3,
                                              .UID = "u",
                                              .Type = "testdata",
                                              .Name = "<n>",
                                              .JSONData = R"({"b": 1.0})",
                                              .DecryptedSecureJSONData = {{"password", "secret"}},
                                              .Updated = clock.Now() + 5ms}};
  const auto echo = [&](std::string body) {
    return Call({.PluginContext = context,
                 .Path = "test/json",
                 .Method = "PUT",
                 .URL = "?q=1",
                 .Headers = {{"x-lower", {"1", "2"}}, {"A", {"3"}}},
                 .Body = std::move(body)});
  };
  // Compares the whole text, so the password from the decrypted settings can't slip in anywhere.
  // It also pins the details: the body's keys are sorted, 1.0 keeps its decimal, "<n>" is escaped,
  // and the 5ms added to the clock appear as ".005Z".
  EXPECT_EQ(
      echo(R"({"z": 1.0, "a": [null]})"),
      R"(200 application/json {"message":"Hello world from test datasource!","request":{"body":{"a":[null],"z":1.0},)"
      R"("config":{"OrgID":7,"PluginID":"testdata","User":{"Login":"edna","Name":"Edna","Email":"e@example.org",)"
      R"("Role":"Editor"},"AppInstanceSettings":null,"DataSourceInstanceSettings":{"ID":3,"UID":"u","Type":"testdata",)"
      R"("Name":"\u003cn\u003e","URL":"","User":"","Database":"","BasicAuthEnabled":false,"BasicAuthUser":"",)"
      R"("JSONData":{"b":1.0},"Updated":"2024-01-02T03:04:05.005Z"}},"headers":{"A":["3"],"x-lower":["1","2"]},)"
      R"("method":"PUT","url":{"Scheme":"","Opaque":"","User":null,"Host":"","Path":"/test/json","RawPath":"",)"
      R"("OmitHost":false,"ForceQuery":false,"RawQuery":"q=1","Fragment":"","RawFragment":""}}})");
  // Nothing, an array, null and a cut-off object: whether the text is malformed or merely no
  // object, the echo has null and the call still succeeds.
  for (const std::string body : {"", "[1]", "null", "{"}) {
    EXPECT_THAT(echo(body), HasSubstr(R"("request":{"body":null,)")) << body;
  }
}

class TestDataAPI : public testing::Test {
 protected:
  TestDataAPI() {
    EXPECT_THAT(admin.Post("/api/datasources", R"({"name":"t","uid":"t","type":"testdata","access":"proxy"})"),
                Answered(200));
  }

  // The text goes in as further members of the query's JSON, so it needs its own quotes but no
  // outer braces. From 0 to 10000 with an interval of 4000 makes samples at 0, 4000 and 8000.
  testkit::Answer Ask(std::string_view query) {
    return admin.Post("/api/ds/query", text::Format(R"({"from":"0","to":"10000","queries":[{"refId":"A","datasource":)"
                                                    R"({"uid":"t"},"intervalMs":4000,"maxDataPoints":100,%s}]})",
                                                    query));
  }

  // The caller is made from the console, so the console has to come first.
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
};

TEST_F(TestDataAPI, EveryScenarioAnswersByIdAndByType) {
  // One model with the inputs of all the scenarios, so the loop can send the same text whatever
  // the id.
  const std::string model =
      R"("stringInput":"1","csvContent":"a\n1","csvFileName":"sites.csv","sim":{"key":{"type":"flight"}},"pulseWave":)"
      R"({"timeStep":1,"onCount":1,"offCount":1,"onValue":1,"offValue":0},"csvWave":[{"timeStep":1,"valuesCSV":"1"}])";
  // These succeed without frames; any other scenario has to return at least one. A new scenario of
  // this sort belongs in the set, and the count below has to grow with any addition.
  const std::set<std::string, std::less<>> madeByBrowsers = {
      "no_data_points", "streaming_client", "live", "lumeris_api", "annotations", "node_graph", "raw_frame"};
  const json::Value scenarios = admin.Get("/api/datasources/uid/t/resources/scenarios").Json();
  EXPECT_EQ(scenarios.Size(), 25);
  for (const json::Value& scenario : scenarios.Items()) {
    const std::string id = scenario["id"].String();
    if (id == "arrow") {
      continue;  // Takes something else as its input.
    }
    // A query may name its scenario by either member, and both have to lead to the same outcome.
    for (const std::string key : {"scenarioId", "queryType"}) {
      const testkit::Answer answer = Ask(text::Format(R"("%s":"%s",%s)", key, id, model));
      EXPECT_EQ(answer.Json()["results"]["A"]["frames"].Size() > 0, !madeByBrowsers.contains(id)) << key << " " << id;
    }
  }
  EXPECT_THAT(admin.Get("/api/datasources/uid/t/resources/scenarios").Body,
              HasSubstr(R"({"description":"","id":"slow_query","name":"Slow Query","stringInput":"5s"})"));
}

TEST_F(TestDataAPI, AQueryShowsWhatAPostHasChanged) {
  // Without a tick and a UID the key becomes "sine/10hz", the one that the POST below names. This
  // first query starts the simulation with a period of 0.
  const std::string_view query = R"("scenarioId":"simulation","sim":{"key":{"type":"sine"},"config":{"period":0}})";
  EXPECT_THAT(Ask(query).Body, HasSubstr(R"("values":[[0,4000,8000],[0,0,0]])"));
  // The change is merged: the offset becomes 5 and the period of 0 set by the query stays.
  EXPECT_THAT(admin.Post("/api/datasources/uid/t/resources/sim/sine/10hz", R"({"offset":5})"),
              Answered(200, R"({"config":{"period":0,"offset":5}})"));
  // The query still carries its configuration without an offset, but the simulation is already
  // running, so that is ignored and the values are 5.
  EXPECT_THAT(Ask(query).Body, HasSubstr(R"("values":[[0,4000,8000],[5,5,5]])"));
}

TEST_F(TestDataAPI, TheServerSurvivesHardFailures) {
  EXPECT_THAT(Ask(R"("scenarioId":"server_error_500")"), Answered(500));
  EXPECT_THAT(admin.Get("/api/datasources/uid/t/resources/boom"), Answered(500));
  // After both failures the same server still has to answer.
  EXPECT_EQ(admin.Get("/api/datasources/uid/t/resources").Body, "Hello world from test datasource!");
}

}  // namespace
}  // namespace lumeris::testdatasource
