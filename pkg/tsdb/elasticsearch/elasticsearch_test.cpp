/*
 * Tests the service from settings and queries to data frames, with `Peer` in place of the search
 * server. `Ask` builds the settings of a data source and passes the queries to the service; the
 * tests then look at the response or at what `Peer` was sent. The last test takes the same path
 * through the HTTP API of a whole server.
 */
#include "pkg/tsdb/elasticsearch/elasticsearch.h"

#include "base/http/testkit/test_server.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::elasticsearch {
namespace {

using testing::HasSubstr;

// The inside of a JSON object; the code that uses it adds the braces. The ids "2" and "1" must
// match the keys in the answer of `Peer`, or its buckets and values would not be found.
constexpr std::string_view Average =
    R"("timeField": "@t", "bucketAggs": [{"type": "date_histogram", "id": "2", "field": "@t"}],)"
    R"( "metrics": [{"type": "avg", "id": "1", "field": "bytes"}])";

/// Answers any multi-search with a series of two points for each search.
class Peer {
 public:
  std::string URL() const { return server.URL(); }

  // The body of the latest multi-search.
  std::string Sent;

 private:
  void Serve(http::ResponseWriter& writer, http::Request& request) {
    Sent = MUST(io::ReadAll(*request.Body));
    const std::string answer = R"({"aggregations": {"2": {"buckets": [{"key": 0, "1": {"value": 1.5}},)"
                               R"( {"key": 5000, "1": {"value": 2}}]}}})";
    // A search takes two lines, header and body, so half the number of line ends is the number of
    // answers due.
    const std::vector<std::string> answers(text::Count(Sent, "\n") / 2, answer);
    writer.Write(text::Concat(R"({"responses": [)", text::Join(answers, ","), "]}")).Ignore();
  }

  // Declared after `Sent`, so it is destroyed first and no request can write to a string that is
  // gone.
  const http::testkit::TestServer server{std::bind_front(&Peer::Serve, this)};
};

// The range starts at 1970-01-01, so `length` alone decides which daily indices it would touch.
backend::DataQuery Query(std::string refID, Duration length, std::string_view model) {
  return {.RefID = std::move(refID),
          .MaxDataPoints = 100,
          .TimeRange = {Time::FromUnix(0), Time::FromUnix(0) + length},
          .JSON = text::Concat("{", model, "}")};
}

class ServiceTest : public testing::Test {
 protected:
  // `version` is put into the JSON as it stands. Callers therefore bring their own quotes for a
  // string and leave them out for a number.
  Result<backend::QueryDataResponse> Ask(std::string_view version, std::vector<backend::DataQuery> queries) {
    // A new ID for each call sets the data source apart from those before it, whose settings the
    // service's instance manager may still hold.
    const backend::DataSourceInstanceSettings settings{
        .ID = ++lastID,
        .URL = peer.URL(),
        .Database = "[d]DD",
        .JSONData = text::Format(R"({"esVersion": %s, "timeField": "@t", "interval": "daily"})", version)};
    return service.QueryData(
        {}, {.PluginContext = {.DataSourceInstanceSettings = settings}, .Queries = std::move(queries)});
  }

  Peer peer;
  int64_t lastID = 0;
  const std::unique_ptr<httpclient::Provider> clients = httpclient::NewProvider();
  Service service{*clients};
};

// "7.10" without a patch number passes as 7.10.0, while its release candidate comes before it and
// fails. The number 70 is accepted as a version but is too old, whereas 7 is already refused when
// the settings are read.
TEST_F(ServiceTest, ServesVersionsThatAreStillMaintained) {
  const std::vector<backend::DataQuery> queries = {Query("A", 1h, Average)};
  for (const std::string_view version : {R"("8.1.2")", R"("7.10.0")", R"("7.10")"}) {
    EXPECT_OK(Ask(version, queries));
  }
  for (const std::string_view version : {R"("7.9.3")", R"("7.10.0-rc1")", "70"}) {
    EXPECT_FAILS(Ask(version, queries), ErrEndOfLife);
    // Without queries the error is still that of the version, as it is checked first.
    EXPECT_FAILS(Ask(version, {}), ErrEndOfLife);
  }
  EXPECT_FAILS(Ask(R"("8.1.2")", {}), ErrNoQueries);
  EXPECT_FAILS(Ask("7", queries), HasSubstr("elasticsearch version=7 is not supported"));
}

// The 24 hours of A end on the start of the second day, giving d01 and d02. The 72 hours of B
// would reach d04, yet both headers must carry the same two names.
TEST_F(ServiceTest, SearchesTheTimeRangeOfTheFirstQuery) {
  ASSERT_OK(Ask(R"("8.1.2")", {Query("A", 24h, Average), Query("B", 72h, Average)}));
  EXPECT_EQ(text::Count(peer.Sent, R"("index":"d01,d02")"), 2U);
}

// A has a time field but neither metrics nor groupings. Its error must not cost B the two points
// of its series.
TEST_F(ServiceTest, AQueryThatAsksForNothingFailsAlone) {
  const backend::QueryDataResponse response =
      MUST(Ask(R"("8.1.2")", {Query("A", 1h, R"("timeField": "@t")"), Query("B", 1h, Average)}));
  EXPECT_TRUE(response.Responses.at("A").Error->Is(ErrNothingAsked));
  EXPECT_FALSE(response.Responses.at("A").Frames);
  // Field 0 holds the times, field 1 the values.
  EXPECT_EQ(response.Responses.at("B").Frames->front()->Fields[1]->Len(), 2);
}

// A "filters" grouping with no filters and a "nested" one are put in front of the date histogram.
// The answer of `Peer` has no level for their id "3", so reading it works only if the parser
// leaves them out as well.
TEST_F(ServiceTest, GroupingsThatCannotBeSentAreNotMissedInTheAnswer) {
  for (const std::string_view other : {R"("type": "filters", "settings": {"filters": []})", R"("type": "nested")"}) {
    // Replaces the start of the list in `Average`, which makes the added grouping the outermost.
    const std::string model = text::ReplaceAll(Average, "[{\"type\": \"date_histogram\"",
                                               text::Format(R"([{"id": "3", %s}, {"type": "date_histogram")", other));
    const backend::DataResponse answer = MUST(Ask(R"("8.1.2")", {Query("A", 1h, model)})).Responses.at("A");
    ASSERT_TRUE(answer.Frames) << other;
    EXPECT_EQ(answer.Frames->front()->Fields[1]->Len(), 2);
  }
}

TEST(ElasticsearchOnTheServer, AnswersAnExpression) {
  // Declared before the console, so it is still there when the console shuts down.
  Peer peer;
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/datasources", text::Format(R"({"name": "logs", "uid": "logs", "type": "elasticsearch",
                  "access": "proxy", "url": %q, "database": "logs-*",
                  "jsonData": {"esVersion": "8.1.2", "timeField": "@t"}})",
                                                          peer.URL())),
              testkit::Answered(200));
  // B doubles the values of A, from 1.5 and 2 to 3 and 4, and keeps the times 0 and 5000. This
  // shows that the frames of this back end can feed an expression.
  EXPECT_THAT(admin.Post("/api/ds/query", text::Format(R"({"from": "0", "to": "10000", "queries": [
                  {"refId": "A", "datasource": {"uid": "logs"}, %s},
                  {"refId": "B", "datasource": {"uid": "__expr__"}, "type": "math", "expression": "$A * 2"}]})",
                                                       Average)),
              testkit::Answered(200, R"({"results": {"A": {"frames": [{"data": {"values": [[0, 5000], [1.5, 2]]}}]},
                                                     "B": {"frames": [{"data": {"values": [[0, 5000], [3, 4]]}}]}}})"));
}

}  // namespace
}  // namespace lumeris::elasticsearch
