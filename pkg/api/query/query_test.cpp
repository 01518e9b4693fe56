#include "pkg/services/query/query.h"

#include <set>

#include "base/http/client.h"
#include "base/json/json.h"
#include "base/oauth2/token.h"
#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/api/dtos/metric_request.h"
#include "pkg/models/user_auth.h"
#include "pkg/plugins/backendplugin/coreplugin/registry.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/tsdb/allowance.h"
#include "plugin-sdk/backend/httpclient/middleware.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testing::UnorderedElementsAre;
using testkit::Answered;
using Headers = std::map<std::string, std::string>;

/// Answers each query with the number at "value" of its model, or with the failure at "error".
class Recorder final : public backend::QueryDataHandler {
 public:
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override {
    Asked.push_back(request);
    Allowances.insert(tsdb::AllowanceOf(ctx));
    Outgoing = SendFrom(ctx);
    if (Failure) {
      return *Failure;
    }
    backend::QueryDataResponse answer;
    for (const backend::DataQuery& query : request.Queries) {
      const auto model = MUST(json::Unmarshal<json::Value>(query.JSON));
      backend::DataResponse& response = answer.Responses[query.RefID];
      if (const json::Value* error = model.Find("error")) {
        response.Error = errors::New(error->String());
      } else {
        const data::FramePtr frame =
            data::NewFrame("", {data::NewField<double>("n", {}, {*model["value"].AsDouble()})});
        response.Frames = {data::FramePtr(
            frame.get(), [this, frame, allowance = std::weak_ptr(tsdb::AllowanceOf(ctx))](const data::Frame*) {
              WithinAllowance.Offer(!allowance.expired());
            })};
      }
    }
    return answer;
  }

  std::vector<backend::QueryDataRequest> Asked;
  std::set<std::shared_ptr<tsdb::Allowance>> Allowances;
  /// For each frame, whether the request still had its allowance when the frame went.
  tasks::Queue<bool> WithinAllowance{100};
  /// What an HTTP request of the back end carried when it arrived.
  http::Header Outgoing;
  std::optional<Error> Failure;

 private:
  static http::Header SendFrom(const Context& ctx) {
    http::Header arrived;
    const http::Sender peer = http::RoundTripperFunc([&arrived](http::Request request) -> Result<http::Response> {
      arrived = request.Header;
      return http::Response();
    });
    http::Request request = MUST(http::NewRequest(ctx, "GET", "http://db/"));
    request.Header.Set("Cookie", "own=1");
    MUST(backend::httpclient::Chain({}, backend::httpclient::ContextualMiddlewareFromContext(ctx), peer)
             ->RoundTrip(std::move(request)));
    return arrived;
  }
};

class QueryAPITest : public ::testing::Test {
 protected:
  explicit QueryAPITest(std::string_view toggles = "")
      : console(text::Concat("app_mode = development\n[auth]\nlogin_cookie_name = "
                             "console_session\n[auth.generic_oauth]\nenabled = true\n",
                             "[feature_toggles]\nenable = ", toggles)) {
    AddPlugin("recorded");
    AddPlugin("zephrin");
    Add("a", R"("url":"http://db","secureJsonData":{"key":"k"})");
    Add("b", R"("jsonData":{"keepCookies":["kept","console_session"],"oauthPassThru":true})");
    Add("c", R"("jsonData":{"keepCookies":["other"]})");
  }

  void AddPlugin(std::string id) {
    coreplugin::Registry backEnds;
    backEnds.Add(id, recorder);
    auto plugin = plugins::testkit::NewPlugin(id, plugins::TypeDataSource);
    plugin->RegisterClient(MUST(backEnds.Get(id)(id, log::New("test"), {})));
    console.Services().PluginRegistry->Remove(id).Ignore();
    MUST(console.Services().PluginRegistry->Add(plugin));
  }

  void Add(std::string_view uid, std::string_view settings) {
    ASSERT_THAT(
        admin.Post("/api/datasources", text::Format(R"({"name":"%s","uid":"%s","type":"recorded","access":"proxy",%s})",
                                                    uid, uid, settings)),
        Answered(200));
  }

  testkit::Answer Ask(std::string_view queries, std::string_view rest = "") {
    recorder.Asked.clear();
    return admin.Post("/api/ds/query", text::Format(R"({"from":"now-1h","to":"now","queries":%s%s})", queries, rest));
  }

  Recorder recorder;
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
};

TEST_F(QueryAPITest, ABackEndIsAskedOnceForAllQueries) {
  const testkit::Answer answer = admin.Post("/api/ds/query", R"({"from":"now-1h","to":"what?","queries":[
      {"refId":"B","datasource":{"uid":"a"},"value":1.50,"maxDataPoints":7,"intervalMs":20,"queryType":"t"},
      {"datasourceId":1,"value":2,"maxDataPoints":"7","intervalMs":1e3}]})");
  EXPECT_THAT(answer, Answered(200, R"({"results":{"A":{"frames":[{"data":{"values":[[2]]}}]},
                                                   "B":{"frames":[{"data":{"values":[[1.5]]}}]}}})"));
  EXPECT_EQ(answer.Header.Get("Content-Type"), "application/json");

  ASSERT_EQ(recorder.Asked.size(), 1);
  const backend::QueryDataRequest& request = recorder.Asked[0];
  EXPECT_EQ(request.PluginContext.OrgID, testkit::MainOrgID);
  EXPECT_EQ(request.PluginContext.PluginID, "recorded");
  EXPECT_EQ(request.PluginContext.User->Login, console.Admin().Login);
  EXPECT_EQ(request.PluginContext.User->Role, "Admin");
  EXPECT_EQ(request.PluginContext.DataSourceInstanceSettings->URL, "http://db");
  EXPECT_EQ(request.PluginContext.DataSourceInstanceSettings->DecryptedSecureJSONData, (Headers{{"key", "k"}}));
  EXPECT_TRUE(request.Headers.empty());

  ASSERT_EQ(request.Queries.size(), 2);
  const backend::DataQuery& first = request.Queries[0];
  const backend::DataQuery& second = request.Queries[1];
  EXPECT_EQ(first.RefID, "B");
  EXPECT_EQ(first.QueryType, "t");
  EXPECT_EQ(first.MaxDataPoints, 7);
  EXPECT_EQ(first.Interval, 20ms);
  EXPECT_EQ(first.TimeRange.From, console.Clock.Now() - 1h);
  EXPECT_EQ(first.TimeRange.To, Time::FromUnix(0));
  EXPECT_THAT(first.JSON, HasSubstr(R"("value":1.50)"));
  EXPECT_EQ(second.RefID, "A");
  EXPECT_EQ(second.MaxDataPoints, 100);
  EXPECT_EQ(second.Interval, 1s);
}

TEST_F(QueryAPITest, TheAllowanceOfARequestLastsUntilItsAnswerIsWritten) {
  EXPECT_THAT(Ask(R"([{"datasource":"a","value":1}])"), Answered(200));
  EXPECT_TRUE(MUST(recorder.WithinAllowance.Receive({})));
}

TEST_F(QueryAPITest, SaysWhatIsWrong) {
  const struct {
    std::string_view queries;
    int status;
    std::string_view message;
  } cases[] = {
      {"7", 400, "bad request data"},
      {"[]", 400, "No queries found"},
      {R"([{"refId":"A"}])", 400, "Query does not contain a valid data source identifier"},
      {"[7]", 400, "Query does not contain a valid data source identifier"},
      {R"([{"datasource":"a"},{"datasource":"b"}])", 400, "All queries must use the same datasource"},
      {R"([{"datasource":"x"}])", 404, "Data source not found"},
      {R"([{"datasourceId":99}])", 404, "Data source not found"},
      {R"([{"datasource":"__expr__","type":"math"}])", 500, "Query data error"},
  };
  for (const auto& [queries, status, message] : cases) {
    EXPECT_THAT(Ask(queries), Answered(status, text::Format(R"({"message":"%s"})", message))) << queries;
  }
  EXPECT_THAT(Ask(R"([{"datasource":"__expr__","type":"math"}])").Body,
              HasSubstr("expression request error: failed to parse expression 'A': command is missing an expression"));

  const std::tuple<Error, int, std::string_view> failures[] = {
      {datasources::DataSourceAccessDeniedError, 403, "Access denied to data source"},
      {errors::Of(datasources::ErrDatasourceSecretsPluginUserFriendly{"sealed"}), 500, "Secrets Plugin error: sealed"},
      {errors::New("broken"), 500, "An error occurred within the plugin"},
  };
  for (const auto& [failure, status, message] : failures) {
    recorder.Failure = failure;
    EXPECT_THAT(Ask(R"([{"datasource":"a"}])"), Answered(status, text::Format(R"({"message":"%s"})", message)));
  }
  EXPECT_THAT(console.Stranger().Post("/api/ds/query", "{}"), Answered(401));
  testkit::Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_THAT(outsider.Post("/api/ds/query", R"({"queries":[{"datasource":"a"}]})"), Answered(404));
  EXPECT_THAT(outsider.Post("/api/ds/query", R"({"queries":[{"datasourceId":1}]})"), Answered(404));
}

class MultiStatusTest : public QueryAPITest {
 protected:
  MultiStatusTest() : QueryAPITest("datasourceQueryMultiStatus") {}
};

constexpr std::string_view HalfFailing = R"([{"refId":"A","datasource":"a","value":1},
                                             {"refId":"B","datasource":"a","error":"no such table"}])";
constexpr std::string_view HalfFailed =
    R"({"results":{"A":{"frames":[{"data":{"values":[[1]]}}]},"B":{"error":"no such table"}}})";

TEST_F(QueryAPITest, AFailedQueryFailsTheStatus) {
  EXPECT_THAT(Ask(HalfFailing), Answered(400, HalfFailed));
}

TEST_F(MultiStatusTest, AFailedQueryMayLeaveThemApart) {
  EXPECT_THAT(Ask(HalfFailing), Answered(207, HalfFailed));
}

TEST_F(QueryAPITest, AChangedDataSourceIsSeenAtOnceByWhoAsksForIt) {
  constexpr std::string_view Query = R"({"queries":[{"datasource":"a","value":1}]})";
  const auto url = [&](testkit::Caller caller) {
    EXPECT_THAT(caller.Post("/api/ds/query", std::string(Query)), Answered(200));
    return recorder.Asked.back().PluginContext.DataSourceInstanceSettings->URL;
  };
  EXPECT_EQ(url(admin), "http://db");
  ASSERT_THAT(
      admin.Put("/api/datasources/uid/a", R"({"name":"a","type":"recorded","access":"proxy","url":"http://new"})"),
      Answered(200));
  EXPECT_EQ(url(admin), "http://db");
  EXPECT_EQ(url(admin.With("X-Zephrin-NoCache", "true")), "http://new");
}

TEST_F(QueryAPITest, TheServersOwnDataSourceIsInEveryOrganisation) {
  // The secrets of this data source must not reach the server's own one, which has the same name.
  ASSERT_THAT(admin.Post("/api/datasources", R"({"name":"-- Lumeris --","type":"recorded","access":"proxy",
                                                "secureJsonData":{"key":"k"}})"),
              Answered(200));
  EXPECT_THAT(Ask(R"([{"datasource":{"uid":"zephrin"},"value":1}])"), Answered(200));
  const backend::PluginContext& context = recorder.Asked.at(0).PluginContext;
  EXPECT_EQ(context.OrgID, testkit::MainOrgID);
  EXPECT_EQ(context.PluginID, "zephrin");
  EXPECT_EQ(context.DataSourceInstanceSettings->Name, "-- Lumeris --");
  EXPECT_EQ(context.DataSourceInstanceSettings->DecryptedSecureJSONData, Headers());
}

TEST_F(QueryAPITest, ExpressionsComputeOnSeveralDataSources) {
  const testkit::Answer answer = Ask(R"([{"refId":"A","datasource":"a","value":2,"hide":true},
      {"refId":"B","datasource":"b","value":3},
      {"refId":"C","datasource":{"uid":"-100"},"type":"math","expression":"$A * $B"}])");
  EXPECT_THAT(answer, Answered(200, R"({"results":{"C":{"frames":[{"data":{"values":[[6]]}}]}}})"));
  EXPECT_THAT(answer.Json()["results"].Size(), 2);
  EXPECT_EQ(recorder.Asked.size(), 2);
}

TEST_F(QueryAPITest, EachKindOfExpressionComputesOnTestData) {
  ASSERT_THAT(admin.Post("/api/datasources", R"({"name":"t","uid":"t","type":"testdata","access":"proxy"})"),
              Answered(200));
  EXPECT_THAT(admin.Post("/api/ds/query", R"({"from":"0","to":"10000","queries":[
      {"refId":"A","datasource":"t","scenarioId":"csv_metric_values","stringInput":"1,20,90,30,5,0"},
      {"refId":"B","datasource":"__expr__","type":"math","expression":"$A * 2"},
      {"refId":"C","datasource":"__expr__","type":"reduce","expression":"$B","reducer":"max"},
      {"refId":"D","datasource":"__expr__","type":"resample","expression":"$A","window":"5s","downsampler":"sum",
       "upsampler":"pad"},
      {"refId":"E","datasource":"__expr__","type":"classic_conditions","conditions":[
       {"evaluator":{"type":"gt","params":[80]},"query":{"params":["A"]},"reducer":{"type":"max"}}]}]})"),
              Answered(200, R"({"results":{
                  "A":{"frames":[{"data":{"values":[[0,2000,4000,6000,8000,10000],[1,20,90,30,5,0]]}}]},
                  "B":{"frames":[{"data":{"values":[[0,2000,4000,6000,8000,10000],[2,40,180,60,10,0]]}}]},
                  "C":{"frames":[{"data":{"values":[[180]]}}]},
                  "D":{"frames":[{"data":{"values":[[0,5000,10000],[1,110,35]]}}]},
                  "E":{"frames":[{"data":{"values":[[1]]}}]}}})"));
}

TEST_F(QueryAPITest, EachDataSourceIsGivenWhatItMayHaveOfTheCallers) {
  MUST(console.Services().AuthInfo->SetAuthInfo(
      {}, {.AuthModule = "oauth_generic_oauth",
           .AuthId = "x",
           .UserId = console.Admin().ID,
           .OAuthToken = oauth2::Token{
               .AccessToken = "t", .TokenType = "bearer", .Extra = json::Value::Object({{"id_token", "i"}})}}));
  admin.Cookies["kept"] = "1";
  admin.Cookies["other"] = "2";
  const Headers ofB{{"Authorization", "Bearer t"}, {"Cookie", "kept=1"}, {"X-ID-Token", "i"}};
  const Headers ofC{{"Cookie", "other=2"}};

  EXPECT_THAT(Ask(R"([{"datasource":"a","value":1}])"), Answered(200));
  EXPECT_EQ(recorder.Asked.at(0).Headers, Headers());
  EXPECT_EQ(recorder.Outgoing, http::Header());
  EXPECT_THAT(Ask(R"([{"datasource":"b","value":1}])"), Answered(200));
  EXPECT_EQ(recorder.Asked.at(0).Headers, ofB);
  EXPECT_EQ(recorder.Outgoing,
            (http::Header{{"Cookie", "kept=1"}, {"Authorization", "Bearer t"}, {"X-Id-Token", "i"}}));

  EXPECT_THAT(Ask(R"([{"refId":"A","datasource":"b","value":1},{"refId":"B","datasource":"c","value":1},
                      {"refId":"C","datasource":"b","value":1},{"refId":"D","datasource":"a","value":1},
                      {"refId":"E","datasource":"__expr__","type":"math","expression":"$A"}])"),
              Answered(200));
  ASSERT_EQ(recorder.Asked.size(), 4);
  EXPECT_EQ(recorder.Asked[0].Headers, ofB);
  EXPECT_EQ(recorder.Asked[1].Headers, ofC);
  EXPECT_EQ(recorder.Asked[2].Headers, ofB);
  EXPECT_EQ(recorder.Asked[3].Headers, Headers());
}

TEST_F(QueryAPITest, SeveralDataSourcesAreAskedOneByOne) {
  http::Request incoming;
  incoming.Header.Set("Cookie", "kept=1; other=2");
  const auto queries = [](std::string_view text) { return MUST(simplejson::NewJson(text)).MustArray(); };
  dtos::MetricRequest request{.From = "now-1h", .To = "now", .HTTPRequest = &incoming};
  const auto ask = [&] {
    recorder.Asked.clear();
    const user::SignedInUser user{.OrgID = testkit::MainOrgID};
    return console.Services().Queries->QueryDataMultipleSources({}, user, /*skipCache=*/false, request,
                                                                /*handleExpressions=*/true);
  };
  EXPECT_TRUE(MUST(ask()).Responses.empty());

  request.Queries = queries(R"([{"refId":"A","datasource":"b","value":1},{"refId":"B","datasource":"c","value":2},
                                {"refId":"C","datasource":"b","value":3}])");
  const backend::QueryDataResponse answer = MUST(ask());
  EXPECT_EQ(answer.Responses.size(), 3);
  std::vector<std::pair<size_t, std::string>> asked;
  for (const backend::QueryDataRequest& each : recorder.Asked) {
    asked.emplace_back(each.Queries.size(), each.Headers.at("Cookie"));
  }
  EXPECT_THAT(asked, UnorderedElementsAre(std::pair(2, "kept=1"), std::pair(1, "other=2")));
  EXPECT_EQ(recorder.Allowances.size(), 1);

  request.Queries.push_back(
      queries(R"([{"refId":"D","datasource":"__expr__","type":"math","expression":"$A + $B"}])")[0]);
  EXPECT_EQ(MUST(ask()).Responses.size(), 4);
  EXPECT_EQ(recorder.Asked.size(), 3);

  request.Queries = queries(R"([{"datasource":"b","value":1},{"datasource":"x"}])");
  EXPECT_FAILS(ask(), datasources::DataSourceNotFoundError);
}

}  // namespace
}  // namespace lumeris::api
