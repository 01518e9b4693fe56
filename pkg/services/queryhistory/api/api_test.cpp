#include "base/text/strings.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/rendering/rendering.h"

namespace lumeris::queryhistory::api {
namespace {

using lumeris::testkit::Answer;
using lumeris::testkit::Answered;
using lumeris::testkit::Caller;

const std::string Root = "/api/query-history/";

class QueryHistoryAPITest : public lumeris::testkit::ConsoleTest {
 protected:
  std::string Add(Caller& caller, const std::string& dataSource) {
    console.Clock.Advance(1h);
    const Answer made =
        caller.Post(Root, text::Format(R"({"datasourceUid":"%s","queries":[{"expr":"up"}]})", dataSource));
    EXPECT_THAT(made, Answered(200, R"({"result":{"comment":"","starred":false,"queries":[{"expr":"up"}]}})"));
    return std::string(*made.Json()["result"]["uid"].AsString());
  }

  Caller ann = console.As(console.NewUser("ann"));
  Caller bob = console.As(console.NewUser("bob"));
};
ON_ALL_DATABASES(QueryHistoryAPITest);

TEST_P(QueryHistoryAPITest, AnEntryIsKeptCommentedStarredAndDeleted) {
  const std::string uid = Add(ann, "prom");
  EXPECT_THAT(ann.Patch(Root + uid, R"({"comment":"slow"})"), Answered(200, R"({"result":{"comment":"slow"}})"));
  EXPECT_THAT(ann.Post(Root + "star/" + uid), Answered(200, R"({"result":{"starred":true,"comment":"slow"}})"));
  EXPECT_THAT(ann.Post(Root + "star/" + uid), Answered(500, R"({"message":"Failed to star query in query history"})"));
  EXPECT_THAT(ann.Get(Root + "?onlyStarred=true"), Answered(200, R"({"result":{"totalCount":1}})"));
  EXPECT_THAT(ann.Delete(Root + "star/" + uid), Answered(200, R"({"result":{"starred":false}})"));
  EXPECT_THAT(ann.Delete(Root + uid), Answered(200, R"({"id":1,"message":"Query deleted"})"));
  EXPECT_THAT(ann.Get(Root),
              Answered(200, R"({"result":{"totalCount":0,"queryHistory":null,"page":1,"perPage":100}})"));

  EXPECT_THAT(ann.Post(Root, "{}"), Answered(200, R"({"result":{"datasourceUid":"","queries":null}})"));
  EXPECT_THAT(ann.Get(Root), Answered(200, R"({"result":{"totalCount":1}})"));

  const std::string kept = R"({"queries":[{"datasourceUid":"a","queries":[],"createdAt":1,"starred":true}]})";
  EXPECT_THAT(ann.Post(Root + "migrate", kept),
              Answered(200, R"({"message":"Query history successfully migrated","totalCount":1,"starredCount":1})"));
}

TEST_P(QueryHistoryAPITest, SearchesByTimeAndDataSource) {
  for (const char* dataSource : {"a", "b", "c"}) {
    Add(ann, dataSource);
  }
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"?from=now-90m", R"([{"datasourceUid":"c"},{"datasourceUid":"b"}])"},
      {"?from=90m&sort=time-asc", R"([{"datasourceUid":"b"},{"datasourceUid":"c"}])"},
      {"?to=now-1h&limit=1", R"([{"datasourceUid":"b"}])"},
      {"?datasourceUid=a&datasourceUid=c&page=2&limit=1", R"([{"datasourceUid":"a"}])"},
      {"?from=now-9999999999y&to=now%2B9999999999y&searchString=UP&limit=2",
       R"([{"datasourceUid":"c"},{"datasourceUid":"b"}])"},
      {"?page=9223372036854775807&limit=9223372036854775807", "null"},
  };
  for (const auto& [query, found] : cases) {
    EXPECT_THAT(ann.Get(text::Concat(Root, query)),
                Answered(200, text::Format(R"({"result":{"queryHistory":%s}})", found)))
        << query;
  }
}

TEST_P(QueryHistoryAPITest, OthersAreRefused) {
  const std::string uid = Add(ann, "prom");
  Caller stranger = console.Stranger();
  const struct {
    const char* method;
    std::string path;
    std::string_view failure;
  } routes[] = {
      {"POST", "star/", "Failed to star query in query history"},
      {"DELETE", "star/", "Failed to unstar query in query history"},
      {"PATCH", "", "Failed to update comment of query in query history"},
      {"DELETE", "", "Failed to delete query from query history"},
  };
  for (const auto& [method, path, failure] : routes) {
    EXPECT_THAT(stranger.Do(method, Root + path + uid, "{}"), Answered(401));
    EXPECT_THAT(bob.Do(method, Root + path + uid, "{}"), Answered(500, text::Format(R"({"message":"%s"})", failure)));
    EXPECT_THAT(ann.Do(method, Root + path + "a.b", "{}"),
                Answered(404, R"({"message":"Query in query history not found"})"));
  }
  EXPECT_THAT(bob.Get(Root), Answered(200, R"({"result":{"totalCount":0}})"));
  for (const char* path : {"", "migrate"}) {
    EXPECT_THAT(stranger.Post(Root + path, "{}"), Answered(401));
    EXPECT_THAT(ann.Post(Root + path, "junk"), Answered(400, R"({"message":"bad request data"})"));
  }
  EXPECT_THAT(stranger.Get(Root), Answered(401));
  EXPECT_THAT(ann.Get(Root), Answered(200, R"({"result":{"totalCount":1}})"));
}

TEST(QueryHistoryOfPrograms, IsNotThatOfStrangersOrOfThosePictures) {
  lumeris::testkit::Console console("[auth.anonymous]\nenabled = true");
  MUST(console.Services().RemoteCache->Set({}, "render-k", rendering::RenderUser{.OrgID = 1, .OrgRole = "Viewer"}, 1h));
  const Answer key = console.As(console.Admin()).Post("/api/auth/keys", R"({"name":"reports","role":"Viewer"})");
  Caller program = console.Stranger().WithBearer(key.Json()["key"].String());
  EXPECT_THAT(program.Post(Root, R"({"datasourceUid":"a","queries":[]})"), Answered(200));
  EXPECT_THAT(program.Get(Root), Answered(200, R"({"result":{"totalCount":1}})"));
  Caller stranger = console.Stranger();
  EXPECT_THAT(stranger.Get(Root), Answered(401, R"({"message":"Unauthorized"})"));
  stranger.Cookies["renderKey"] = "k";
  EXPECT_THAT(stranger.Get(Root), Answered(401, R"({"message":"Unauthorized"})"));
}

TEST(QueryHistoryRoutes, ExistOnlyWhileItIsOn) {
  lumeris::testkit::Console console("[query_history]\nenabled = false");
  EXPECT_THAT(console.As(console.Admin()).Get(Root), Answered(404));
}

}  // namespace
}  // namespace lumeris::queryhistory::api
