#include "pkg/expr/service.h"

#include <set>

#include "base/http/client.h"
#include "base/json/json.h"
#include "base/prom/exposition.h"
#include "base/tasks/clock.h"
#include "base/testkit/expect.h"
#include "base/testkit/on_wait.h"
#include "base/text/strings.h"
#include "pkg/expr/data_source.h"
#include "pkg/expr/nodes.h"
#include "pkg/services/datasources/testkit/idle.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/tsdb/allowance.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::expr {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// Queries as browsers send them: [{"refId": "A", "datasource": "x", ...}].
Request RequestOf(std::string_view queries) {
  Request request{.OrgId = 7, .User = backend::User{.Login = "ann"}};
  const auto models = MUST(json::Unmarshal<json::Value>(queries));
  for (const json::Value& model : models.Items()) {
    datasources::DataSource source;
    source.Id = 3;
    source.Uid = model["datasource"].String();
    source.Type = "type-" + source.Uid;
    request.Queries.push_back({.RefID = model["refId"].String(),
                               .QueryType = "q",
                               .DataSource = std::make_shared<const datasources::DataSource>(std::move(source)),
                               .JSON = MUST(json::Marshal(model)),
                               .QueryEnricher = nullptr});
  }
  return request;
}

std::string Order(std::string_view queries) {
  const Result<DataPipeline> pipeline = BuildPipeline(RequestOf(queries));
  if (!pipeline.Ok()) {
    return std::string(pipeline.Err().Text());
  }
  std::string order;
  for (const Node& node : *pipeline) {
    order += node.RefID;
  }
  return order;
}

/// "NAME=SOURCE,..." where a source is a data source's uid, or an expression such as $A+$B, or a list of the queries of
/// a classic condition in brackets.
std::string Queries(std::string_view short_) {
  std::vector<std::string> queries;
  for (const std::string_view each : text::Split(short_, ",")) {
    const auto [name, source] = std::pair(text::Cut(each, "=").Before, text::Cut(each, "=").After);
    std::string rest;
    if (source.starts_with('[')) {
      rest = text::Format(R"("type":"classic_conditions","conditions":[{"evaluator":{"type":"gt","params":[1]},)"
                          R"("query":{"params":["%s"]},"reducer":{"type":"avg"}}])",
                          source.substr(1, source.size() - 2));
    } else if (source.starts_with('$')) {
      rest = text::Format(R"("type":"math","expression":"%s")", source);
    }
    queries.push_back(text::Format(R"({"refId":"%s","datasource":"%s"%s%s})", name,
                                   rest.empty() ? source : DatasourceUID, rest.empty() ? "" : ",", rest));
  }
  return text::Concat("[", text::Join(queries, ","), "]");
}

TEST(PipelineTest, QueriesRunAfterWhatTheyNeedAndElseInTheirOrder) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"A=x,B=y,C=x", "ABC"},
      {"A=$C+$D,B=x,C=$D,D=y,E=[B]", "BDCAE"},
      {"A=$B,B=x,A=y", "BA"},
      {"A=$A,A=y,B=$A", "AB"},

      {"A=x,B=$A+$C", "unable to find dependent node 'C'"},
      {"A=$A", "expression 'A' cannot reference itself. Must be query or another expression"},
      {"A=x,B=$A,C=[B]", "only data source queries may be inputs to a classic condition, B is a Expression"},
      {"A=x,B=[A],C=$B", "classic conditions may not be the input for other expressions, but B is the input for C"},
      {"A=$B,B=$A,C=$A", "topo: no topological ordering: cyclic components: [[A B]]"},
      {"A=$C,X=x,B=$E+$X,C=$D,D=$A+$B,E=$B,F=$A", "topo: no topological ordering: cyclic components: [[A C D] [B E]]"},
      {"A=$B,B=$A,C=$D,D=$C,E=$F,F=$E,G=$H,H=$G,I=$J,J=$I,K=$L,L=$K",
       "topo: no topological ordering: 12 nodes in 6 cyclic components"},
  };
  for (const auto& [queries, order] : cases) {
    EXPECT_EQ(Order(Queries(queries)), order) << queries;
  }
}

TEST(PipelineTest, LongChainsNeedNoStack) {
  constexpr int Length = 50'000;
  const Query first = RequestOf(R"([{"refId":"0","datasource":"-100"}])").Queries[0];
  Request request{.Queries = std::vector(Length, first)};
  for (int i = 0; i < Length; ++i) {
    request.Queries[i].RefID = std::to_string(i);
    request.Queries[i].JSON = text::Format(R"({"type":"reduce","reducer":"sum","expression":"%d"})", (i + 1) % Length);
  }
  EXPECT_FAILS(BuildPipeline(request), "topo: no topological ordering: 50000 nodes in 1 cyclic components");
}

TEST(PipelineTest, SaysWhatIsWrongWithAModel) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"datasource":""})", "missing datasource uid in query with refId A"},
      {R"({"datasource":"__expr__"})",
       "invalid command type in expression 'A': no expression command type in query for refId A"},
      {R"({"datasource":"-100","type":1})",
       "invalid command type in expression 'A': expected expression command type to be a string, got type float64"},
      {R"({"datasource":"-100","type":"Math"})",
       "invalid command type in expression 'A': 'Math' is not a recognized expression type"},
      {R"({"datasource":"-100","type":"resample"})",
       "failed to parse expression 'A': no expression ID to resample. must be a reference to an existing query or "
       "expression"},
      {R"({"datasource":"x","intervalMs":"250"})", "expected intervalMs to be an float64, got type string for refId A"},
      {R"({"datasource":"x","maxDataPoints":null})",
       "expected maxDataPoints to be an float64, got type <nil> for refId A"},
  };
  for (const auto& [model, error] : cases) {
    EXPECT_EQ(Order(text::Concat(R"([{"refId":"A",)", model.substr(1), "]")), error);
  }
  Request request = RequestOf(Queries("A=x"));
  request.Queries[0].JSON = "[]";
  EXPECT_FAILS(BuildPipeline(request), "the model of the query with refId A is no object but of type list");
  request.Queries[0].DataSource = nullptr;
  EXPECT_FAILS(BuildPipeline(request), "missing datasource uid in query with refId A");
}

class ExpressionServiceTest : public ::testing::Test,
                              public backend::QueryDataHandler,
                              public datasources::testkit::IdleDataSources {
 protected:
  /// What was found, or else a number in each row: the length of the data source's uid.
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override {
    allowances.insert(tsdb::AllowanceOf(ctx));
    asked.push_back(request);
    if (failure) {
      return *failure;
    }
    const auto length = static_cast<double>(request.PluginContext.DataSourceInstanceSettings->UID.size());
    backend::QueryDataResponse answer;
    answer.Responses[request.Queries.at(0).RefID].Frames = {
        found ? found : data::NewFrame("", {data::NewField<double>("n", {}, std::vector(rows, length))})};
    return answer;
  }

  Result<std::map<std::string, std::string>> DecryptedValues(const Context&, const datasources::DataSource&) override {
    return secretsFailure ? Result<std::map<std::string, std::string>>(*secretsFailure) : secrets;
  }

  /// Each entry's frames, or the error.
  std::string Run(const Request& request) const {
    const Result<backend::QueryDataResponse> answer = service.TransformData({}, request);
    if (!answer.Ok()) {
      return std::string(answer.Err().Text());
    }
    std::vector<std::string> lines;
    for (const auto& [refID, response] : answer->Responses) {
      for (const data::FramePtr& frame : *response.Frames) {
        lines.push_back(text::Concat(refID, "=", frame->RefID, ":", data::testkit::CellsText(*frame->Fields.at(0))));
      }
    }
    return text::Join(lines, " ");
  }

  /// Runs a request whose answer is not sent while its context is in `unsent`. If it has to wait, the first of them is
  /// sent when `othersGoOn`, and else the request fails.
  Result<> RunUnsent(const Request& request, bool othersGoOn = false) {
    const Context shared = tsdb::WithAllowance({});
    const CancelScope operation = shared.WithCancel();
    const testkit::OnWait waiting([&] {
      if (othersGoOn) {
        unsent.erase(unsent.begin());
      } else {
        operation.Cancel();
      }
    });
    const Result<backend::QueryDataResponse> answer = service.TransformData(operation, request);
    allowances.clear();
    TRY(answer);
    unsent.push_back(shared);
    return {};
  }

  setting::Cfg cfg = testkit::LoadCfg();
  prom::Registry metrics;
  std::vector<backend::QueryDataRequest> asked;
  std::set<std::shared_ptr<tsdb::Allowance>> allowances;
  std::vector<Context> unsent;
  size_t rows = 1;
  data::FramePtr found;
  std::map<std::string, std::string> secrets{{"key", "k"}};
  std::optional<Error> failure;
  std::optional<Error> secretsFailure;
  const Service service{Service::Dependencies{
      .Cfg = cfg, .BackEnds = *this, .DataSources = *this, .Metrics = metrics, .Clock = tasks::Clock::System()}};
};

TEST_F(ExpressionServiceTest, AnswersWithEveryQueryThatIsNotHidden) {
  EXPECT_EQ(Run(RequestOf(Queries("A=x,B=yy,C=$A+$B,D=$C"))), "A=A:1 B=B:2 C=C:3 D=D:3");
  Request request = RequestOf(Queries("A=x,B=yy,C=$A+$B"));
  request.Queries[0].JSON = R"({"hide":true})";
  request.Queries[1].JSON = R"({"hide":false})";
  EXPECT_EQ(Run(request), "B=B:2 C=C:3");

  asked.clear();
  request.Queries[0].JSON = R"({"hide":"true"})";
  EXPECT_EQ(Run(request), "expected hide to be a bool, got type string for refId A");
  EXPECT_EQ(asked.size(), 2);

  cfg.ExpressionsEnabled = false;
  EXPECT_EQ(Run(request), "server side expressions are disabled");
  EXPECT_EQ(asked.size(), 2);

  const std::string shown = prom::Expose(metrics.Gather());
  EXPECT_THAT(shown, HasSubstr(R"(expressions_queries_duration_milliseconds_count{status="success"} 2)"));
  EXPECT_THAT(shown, HasSubstr(R"(expressions_queries_duration_milliseconds_count{status="failure"} 1)"));
}

TEST_F(ExpressionServiceTest, AlertsGetNoValueWhenNothingIsFound) {
  const Request request = RequestOf(R"([{"refId":"A","datasource":"x"},
      {"refId":"B","datasource":"__expr__","type":"reduce","reducer":"mean","expression":"A"},
      {"refId":"C","datasource":"__expr__","type":"math","expression":"$B > 1"}])");
  const data::FieldPtr times = data::NewField<Time>("t");
  found = data::NewFrame("", {times, data::NewField<double>("v")});
  EXPECT_EQ(Run(request), "A=A: B=B:null C=C:null");

  found = data::NewFrame("", {times, data::NewField<int64_t>("v")});
  for (const auto& [refID, response] : MUST(service.TransformData({}, request)).Responses) {
    EXPECT_EQ(response.Frames, data::Frames()) << refID;
  }
}

TEST_F(ExpressionServiceTest, EachDataSourceIsAskedByItself) {
  Request request = RequestOf(Queries("A=x,B=yy,C=$A+$B"));
  request.Headers = {{"h", "1"}};
  request.Queries[0].JSON = R"({"z": 1.50, "intervalMs": 250.9, "maxDataPoints": 1e999, "a": 12345678901234567890})";
  request.Queries[0].QueryEnricher = [](const Context& ctx, backend::QueryDataRequest& enriched) {
    enriched.Headers["Cookie"] = "only=x";
    return ctx;
  };
  EXPECT_EQ(Run(request), "A=A:1 B=B:2 C=C:3");

  ASSERT_EQ(asked.size(), 2);
  const backend::PluginContext& context = asked[0].PluginContext;
  EXPECT_EQ(context.OrgID, 7);
  EXPECT_EQ(context.PluginID, "type-x");
  EXPECT_EQ(context.User->Login, "ann");
  EXPECT_EQ(context.DataSourceInstanceSettings->DecryptedSecureJSONData, secrets);
  EXPECT_EQ(allowances.size(), 1);
  EXPECT_EQ(asked[0].Headers.at("Cookie"), "only=x");
  EXPECT_EQ(asked[1].Headers, request.Headers);

  const backend::DataQuery& first = asked[0].Queries.at(0);
  EXPECT_EQ(first.JSON, R"({"a":12345678901234567890,"intervalMs":250.9,"maxDataPoints":1e999,"z":1.50})");
  EXPECT_EQ(first.QueryType, "q");
  EXPECT_EQ(first.Interval, 250ms);
  EXPECT_EQ(first.MaxDataPoints, std::numeric_limits<int64_t>::max());
  EXPECT_EQ(asked[1].Queries.at(0).Interval, 64ms);
  EXPECT_EQ(asked[1].Queries.at(0).MaxDataPoints, 5000);
}

TEST_F(ExpressionServiceTest, AllExpressionsOfARequestHaveOneLimit) {
  rows = 250;
  EXPECT_OK(service.TransformData({}, RequestOf(Queries("A=x,B=$A+$A"))));
  EXPECT_FAILS(service.TransformData({}, RequestOf(Queries("A=x,B=$A+$A,C=$A+$A"))),
               "combining 250 values with 250 would make more than 10025000 points");
  EXPECT_FAILS(service.TransformData({}, RequestOf(Queries("A=x,B=$A+$A,C=$B"))),
               "computing 62500 values would make more than 10025000 points");
}

TEST_F(ExpressionServiceTest, LargeResultsNeedAPlaceOnceAllDataSourcesHaveAnswered) {
  rows = 250;
  const Request large = RequestOf(Queries("A=x,B=$A+$A,C=yy"));
  for (int i = 0; i < 4; ++i) {
    EXPECT_OK(RunUnsent(large));
  }
  asked.clear();
  EXPECT_FAILS(RunUnsent(large), ErrCanceled);
  EXPECT_EQ(asked.size(), 2);
  EXPECT_OK(RunUnsent(RequestOf(Queries("A=x,B=$A*2,C=$B*3,D=$C"))));
  EXPECT_OK(service.TransformData({}, large)) << "an alert rule waits for nobody";

  EXPECT_OK(RunUnsent(large, /*othersGoOn=*/true));
}

TEST_F(ExpressionServiceTest, UnsentResultsKeepOnlyTheirOwnPointsFromOthers) {
  rows = 50;
  const Request middling = RequestOf(Queries("A=x,B=$A+$A+1"));
  for (int i = 0; i < 37; ++i) {
    ASSERT_OK(RunUnsent(middling)) << i << " others hold 250,000 points each";
  }
  EXPECT_FAILS(RunUnsent(middling), ErrCanceled);
  EXPECT_OK(RunUnsent(middling, /*othersGoOn=*/true));
}

TEST_F(ExpressionServiceTest, OneFailureFailsTheWhole) {
  const Request request = RequestOf(Queries("A=x,B=yy"));
  failure = errors::New("down");
  EXPECT_EQ(Run(request), "down");
  EXPECT_EQ(asked.size(), 1);
  secretsFailure = errors::New("sealed");
  EXPECT_EQ(Run(request), "failed to convert datasource instance settings: sealed");
  EXPECT_TRUE(service.TransformData({}, request).Is(*secretsFailure));

  asked.clear();
  failure.reset();
  secretsFailure.reset();
  const CancelScope left = Context().WithCancel();
  left.Cancel();
  EXPECT_TRUE(service.TransformData(left, request).Is(ErrCanceled));
  EXPECT_EQ(asked.size(), 0);
}

TEST_F(ExpressionServiceTest, AFailureNamesItsQueryAndOfRequestedURLsOnlyTheServer) {
  const Error refused = errors::New("refused");
  const auto request = [](std::string url, const Error& cause) {
    return errors::Of(http::RequestError{"GET", std::move(url), cause});
  };
  const std::pair<Error, std::string_view> cases[] = {
      {errors::New("status: 503 Service Unavailable"), "status: 503 Service Unavailable"},
      {errors::Format("no data: %w", request("http://ann:x@db:80/query?p=x", refused)),
       R"(GET "http://db:80": refused)"},
      {request("https://db/a?p=x", request("https://login/b?p=x", refused)),
       R"(GET "https://db": GET "https://login": refused)"},
      {request("db:80/query?p=x", errors::New(R"(unsupported protocol scheme "db")")),
       R"(GET "": unsupported protocol scheme "db")"},
      {errors::New(R"(desc = Get "http://db/query?p=x": failed to parse "5x": see https://help/units?a=b)"),
       R"(desc = Get "http://db": failed to parse "5x": see https://help/units?a=b)"},
      {errors::New(R"(failed to get "cpu": unknown metric)"), R"(failed to get "cpu": unknown metric)"},
      {errors::New(R"({"error": "Get \"http://db/query?p=x\": refused"})"),
       R"({"error": "Get \"http://db\": refused"})"},
      {errors::New(R"({"error": "Get \"http://db\": refused by \"mongodb+srv://ann:x@db/a\""})"),
       R"({"error": "Get \"http://db\": refused by \"mongodb+srv://db\""})"},
      {errors::New("mot de passe refus\xe9"), "mot de passe refus\uFFFD"},

      // The URLs of labels stay.
      {errors::New(
           R"(duplicate series for {instance="https://shop/a?b", job=~"x"}, {job!="x",instance="https://shop/c"})"),
       R"(duplicate series for {instance="https://shop/a?b", job=~"x"}, {job!="x",instance="https://shop/c"})"},
      {errors::New(R"({"error": "no {instance=\"https://shop/a\"} in \"http://db/query?p=x\""})"),
       R"({"error": "no {instance=\"https://shop/a\"} in \"http://db\""})"},
      {errors::New(R"(refused, url="http://db/query?p=x", {error="Get \"http://db/query?p=x\": refused"})"),
       R"(refused, url="http://db", {error="Get \"http://db\": refused"})"},
  };
  for (const auto& [error, shown] : cases) {
    failure = error;
    const Result<backend::QueryDataResponse> answer = service.TransformData({}, RequestOf(Queries("B=x")));
    EXPECT_FAILS(answer, std::string(error.Text()));
    EXPECT_TRUE(answer.Is(error));
    const auto* failed = answer.Err().As<QueryError>();
    ASSERT_NE(failed, nullptr);
    EXPECT_EQ(failed->Text(), text::Concat("failed to execute query B: ", shown));
  }
}

}  // namespace
}  // namespace lumeris::expr
