#include "pkg/services/ngalert/api/testing/testing.h"

#include <array>

#include "base/tasks/queue.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/tsdb/allowance.h"

namespace lumeris::ngalert::api {
namespace {

using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using lumeris::testkit::Console;
using lumeris::testkit::Says;
using ::testing::HasSubstr;

constexpr std::string_view Eval = "/api/v1/eval";
constexpr std::string_view Tested = "/api/v1/rule/test/zephrin";

std::string Expression(std::string_view expression, std::string_view refID = "A") {
  return text::Format(R"({"refId":%q,"datasourceUid":"__expr__","model":{"type":"math","expression":%q}})", refID,
                      expression);
}

std::string Condition(std::string_view refID, std::string_view data) {
  return text::Format(R"({"zephrin_condition":{"condition":%q,"data":[%s]}})", refID, data);
}

class TestingAPITest : public ::testing::Test {
 protected:
  Console console;
  Caller admin = console.As(console.Admin());
};

TEST_F(TestingAPITest, EvaluatesWithoutSaving) {
  EXPECT_THAT(admin.Post(Eval, text::Format(R"({"data":[%s]})", Expression("6 * 7"))),
              Answered(200, R"({"results":{"A":{"frames":[{"data":{"values":[[42]]}}]}}})"));
  EXPECT_THAT(admin.Post(Tested, Condition("B", text::Join({Expression("2"), Expression("$A > 1", "B")}, ","))),
              Answered(200, R"({"instances":[{"schema":{"fields":[{"name":"State"},{"name":"Info"}]},
                                              "data":{"values":[["Alerting"],["[ var='A' labels={} value=2 ], [ var='B' labels={} value=1 ]"]]}}]})"));
}

TEST(TestingAPI, TestingARuleWaitsForAPlaceBeforeALargeComputation) {
  tasks::Queue<std::shared_ptr<tsdb::Allowance>> allowances(1);
  Console console;
  const web::Middleware keepAllowance = [&](http::Handler handler) -> http::Handler {
    return [&, handler = std::move(handler)](http::ResponseWriter& writer, http::Request& request) {
      handler(writer, request);
      allowances.Offer(tsdb::AllowanceOf(request.Context));
    };
  };
  console.Services().RouteRegister->ForEach([&](std::string_view, std::string_view pattern, web::Handlers& chain) {
    if (pattern == Tested) {
      chain.insert(chain.end() - 1, keepAllowance);
    }
  });
  Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", R"({"name":"t","uid":"t","type":"testdata","access":"proxy"})"),
              Answered(200));
  const std::string rule = text::Join(
      {R"({"refId":"A","datasourceUid":"t","relativeTimeRange":{"from":2000000,"to":0},
           "model":{"scenarioId":"csv_metric_values","stringInput":"1,2"}})",
       R"({"refId":"B","datasourceUid":"__expr__","relativeTimeRange":{"from":2000000,"to":0},
           "model":{"type":"resample","expression":"A","window":"1s","downsampler":"sum","upsampler":"pad"}})",
       R"({"refId":"C","datasourceUid":"__expr__","model":{"type":"reduce","expression":"B","reducer":"max"}})"},
      ",");
  EXPECT_THAT(admin.Post(Tested, Condition("C", rule)),
              Answered(200, R"({"instances":[{"data":{"values":[["Alerting"],["[ var='C' labels={} value=2 ]"]]}}]})"));

  const std::shared_ptr<tsdb::Allowance> tested = MUST(allowances.Receive({}));
  std::array<tsdb::Allowance, 4> others;
  for (int i = 0; i < 3; ++i) {
    EXPECT_OK(others[i].TakePlace({}));
  }
  const CancelScope left = Context().WithCancel();
  left.Cancel();
  EXPECT_FAILS(others[3].TakePlace(left), ErrCanceled) << "the tested rule has the last place";
}

TEST_F(TestingAPITest, SaysWhyItCannotEvaluate) {
  const std::tuple<std::string_view, std::string, int, std::string_view> cases[] = {
      {Eval, "{", 400, "bad request data"},
      {Eval, text::Format(R"({"data":[%s]})", Expression("$B")), 400, "Failed to evaluate queries and expressions: "},
      {Tested, "{}", 400, "bad request data"},
      {Tested, "", 500, "unexpected backend type (zephrin) for payload type (zephrin)"},
      {Tested, R"({"expr":"up"})", 500, "unexpected backend type (zephrin) for payload type (vindra)"},
      {Tested, Condition("X", Expression("1")), 400, "invalid condition: condition X does not exist"},
  };
  for (const auto& [path, body, status, message] : cases) {
    const lumeris::testkit::Answer answer = admin.Post(path, body);
    EXPECT_THAT(answer, Answered(status)) << body;
    EXPECT_THAT(answer.Body, HasSubstr(message));
  }
}

TEST_F(TestingAPITest, QueriesNoDataSourceThatTheCallerMayNot) {
  const lumeris::testkit::Account account = console.NewUser("vera", "Nobody");
  accesscontrol::testkit::Grant(*console.Services().SQLStore, {.UserID = account.ID},
                                {{.Action = "alert.rules:read", .Scope = "folders:*"}});
  Caller vera = console.As(account);
  constexpr std::string_view Query = R"({"refId":"A","datasourceUid":"secret","queryType":"__expr__"})";
  constexpr std::string_view Refusal = "user is not authorized to query one or many data sources used by the rule";
  EXPECT_THAT(vera.Post(Eval, text::Format(R"({"data":[%s]})", Query)), Says(401, Refusal));
  EXPECT_THAT(vera.Post(Tested, Condition("A", Query)), Says(401, Refusal));
}

}  // namespace
}  // namespace lumeris::ngalert::api
