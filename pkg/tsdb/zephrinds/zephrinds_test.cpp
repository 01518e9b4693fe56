/*
 * Tests the data source on two levels. The fixture ConsoleSource runs a Service on a fake storage
 * and a fake search, which note what they were asked, so that the tests can check the calls as
 * well as the answers. The last test sends requests through the API of a whole console, where the
 * real wiring decides which sources exist.
 */
#include "pkg/tsdb/zephrinds/zephrinds.h"

#include "base/json/json.h"
#include "base/prom/exposition.h"
#include "base/testkit/expect.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/store/storage.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::zephrinds {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Holds one file, "public-static/testdata/x.csv", in one folder.
class Storage final : public store::StorageService {
 public:
  Result<std::optional<store::StorageListFrame>> List(const Context& /*ctx*/, const user::SignedInUser* user,
                                                      std::string_view path) override {
    // The service must ask without a user, even though the request carries one.
    EXPECT_EQ(user, nullptr);
    Asked.emplace_back(path);
    if (path != "public-static/") {
      return std::nullopt;
    }
    return store::StorageListFrame{data::NewFrame("listing")};
  }

  Result<std::optional<filestorage::File>> Read(const Context& /*ctx*/, const user::SignedInUser* user,
                                                std::string_view path) override {
    EXPECT_EQ(user, nullptr);
    Asked.emplace_back(path);
    // An error from the storage itself, as opposed to the empty result below for a file that isn't
    // there. The service must report the two differently.
    if (path == "public-static/secret.csv") {
      return errors::New("access denied");
    }
    if (path != "public-static/testdata/x.csv") {
      return std::nullopt;
    }
    filestorage::File file;
    file.Contents = Contents;
    return file;
  }

  // The last row ends after its comma, so its second cell is empty and must be read as null. Tests
  // may replace the text before they ask.
  std::string Contents = "a,b\n1,x\n2,\n";
  // List and Read both add to it in the order of the calls, so a test that expects an exact list
  // must start from an empty one.
  std::vector<std::string> Asked;
};

class Search final : public searchV2::SearchService {
 public:
  bool IsDisabled() const override { return false; }
  void TriggerReIndex() override { errors::Fail("not asked for"); }

  searchV2::IsSearchReadyResponse IsReady(const Context& /*ctx*/, int64_t orgID) override {
    EXPECT_EQ(orgID, 7);
    // The search is ready as long as no reason is set in Missing.
    return {.IsReady = Missing.empty(), .Reason = Missing};
  }

  backend::DataResponse DoDashboardQuery(const Context& /*ctx*/, const std::optional<backend::User>& user,
                                         int64_t orgID, const searchV2::DashboardQuery& query) override {
    EXPECT_EQ(user->Login, "ann");
    EXPECT_EQ(orgID, 7);
    Asked = query;
    // Frames and an error together, to show that the service drops neither.
    return {.Frames = data::Frames{data::NewFrame("found")}, .Error = errors::New("and an error")};
  }

  std::string Missing;
  searchV2::DashboardQuery Asked;
};

class ConsoleSource : public testing::Test {
 protected:
  // Sends the query as "A" and returns its answer. MUST needs the request as a whole to succeed,
  // whatever becomes of "A".
  backend::DataResponse Ask(std::string type, std::string json) {
    backend::QueryDataRequest request;
    request.PluginContext = {.OrgID = 7, .User = backend::User{.Login = "ann"}};
    // The neighbour shows that one query's failure is its own.
    request.Queries = {{.RefID = "A", .QueryType = std::move(type), .JSON = std::move(json)},
                       {.RefID = "B", .QueryType = "", .JSON = "{}"}};
    backend::QueryDataResponse response = MUST(service.QueryData({}, request));
    EXPECT_EQ(response.Responses.at("B").Error->Text(), "unknown query type");
    return response.Responses.at("A");
  }

  /// Of a response without frames.
  std::string ErrorOf(std::string type, std::string json) {
    const backend::DataResponse response = Ask(std::move(type), std::move(json));
    EXPECT_FALSE(response.Frames);
    // An empty text means that the response had neither frames nor an error.
    return response.Error ? std::string(response.Error->Text()) : "";
  }

  Storage storage;
  Search search;
  // Points to the two members above, and the service refers to this and to the metrics. The order
  // of declaration makes each exist before its user and outlive it.
  Sources sources{.Search = &search, .Store = &storage};
  prom::Registry metrics;
  Service service{sources, metrics};
};

TEST_F(ConsoleSource, ListsFolders) {
  EXPECT_EQ(Ask("list", R"({"path": ""})").Frames->at(0)->Name, "listing");
  // The fake has no such folder, which is an empty answer and not an error.
  EXPECT_EQ(ErrorOf("list", R"({"path": "/img"})"), "");
  // The path is appended to the root as it is, so its leading slash shows up as a second one.
  EXPECT_THAT(storage.Asked, ElementsAre("public-static/", "public-static//img"));
  EXPECT_THAT(ErrorOf("list", R"({"path": 1})"), HasSubstr("path"));
}

TEST_F(ConsoleSource, ReadsTablesFromFiles) {
  const data::FramePtr frame = Ask("read", R"({"path": "testdata/x.csv"})").Frames->at(0);
  EXPECT_EQ(frame->Name, "x.csv");
  // Fields are columns: the rows "1,x" and "2," give "1 2" in the first and "x null" in the
  // second.
  EXPECT_EQ(data::testkit::CellsText(*frame->Fields.at(0)), "1 2");
  EXPECT_EQ(data::testkit::CellsText(*frame->Fields.at(1)), "x null");
  EXPECT_EQ(ErrorOf("read", R"({"path": "secret.csv"})"), "access denied");
  EXPECT_EQ(ErrorOf("read", R"({"path": "y.csv"})"), "file not found: public-static/y.csv");
  storage.Contents = "";
  EXPECT_THAT(ErrorOf("read", R"({"path": "testdata/x.csv"})"), HasSubstr("failed to read header line"));

  // Forgets the reads above, so that the check after the loop proves that none of the refused
  // paths reached the storage.
  storage.Asked.clear();
  // In turn: an extension in capitals, another one, none at all, a dot only in the folder's name,
  // and an empty path.
  for (const std::string path : {"x.CSV", "x.txt", "x", "a.csv/x", ""}) {
    EXPECT_EQ(ErrorOf("read", R"({"path": ")" + path + R"("})"), "unsupported file type") << path;
  }
  EXPECT_THAT(storage.Asked, IsEmpty());
}

TEST_F(ConsoleSource, SearchesDashboardsOnceTheyAreIndexed) {
  const backend::DataResponse found = Ask(
      "search", R"({"queryType": "search", "search": {"query": "cpu", "ds_uid": "x", "kind": ["panel"], "limit": 5}})");
  EXPECT_EQ(found.Frames->at(0)->Name, "found");
  EXPECT_EQ(found.Error->Text(), "and an error");
  EXPECT_EQ(search.Asked.Query, "cpu");
  EXPECT_EQ(search.Asked.Datasource, "x");
  EXPECT_THAT(search.Asked.Kind, ElementsAre("panel"));
  EXPECT_EQ(search.Asked.Limit, 5);
  EXPECT_THAT(ErrorOf("search", R"({"search": 1})"), HasSubstr("search"));

  search.Missing = "org-indexing-ongoing";
  // Text that can't be parsed shows that readiness is checked before the query is read.
  const backend::DataResponse loading = Ask("search", "not JSON");
  EXPECT_FALSE(loading.Error);
  EXPECT_EQ(loading.Frames->at(0)->Name, "Loading");
  EXPECT_THAT(loading.Frames->at(0)->Fields, IsEmpty());
  // The count is 1 because the searches made while the index was ready don't add to it.
  EXPECT_THAT(prom::Expose(metrics.Gather()), HasSubstr("zephrin_zephrinds_dashboard_search_requests_not_served_total"
                                                        "{reason=\"org-indexing-ongoing\"} 1"));
}

TEST_F(ConsoleSource, OneRequestMakesALimitedAmount) {
  const backend::DataQuery walk{
      .RefID = "A", .QueryType = "randomWalk", .TimeRange = {.From = Time::FromUnix(0), .To = Time::FromUnix(1)}};
  // Queries with one refId keep only the answer to the last.
  const backend::QueryDataResponse response =
      MUST(service.QueryData({}, {.Queries = std::vector<backend::DataQuery>(600, walk)}));
  // Each walk covers a single second, but all 600 draw on one budget, which is used up by the time
  // the last one runs.
  EXPECT_FALSE(response.Responses.at("A").Frames);
  EXPECT_EQ(response.Responses.at("A").Error->Text(), "too much test data requested");
}

TEST(ConsoleSourceOnTheServer, IsThereFromTheStart) {
  testkit::Console console;
  testkit::Caller admin = console.As(console.Admin());
  EXPECT_THAT(admin.Get("/api/plugins/zephrin/health"), testkit::Answered(200, R"({"status": "OK", "message": "OK"})"));
  // The walk has points at 0, 1000 and 2000 ms, without the end at 3000. "B" gives no path and so
  // lists the root itself. "C" fails on its extension, while "D" passes that check and gets as far
  // as the storage. "E" meets the null check, as this console has no search service.
  const testkit::Answer answer = admin.Post("/api/ds/query", R"({"from": "0", "to": "3000",
      "queries": [{"refId": "A", "datasource": {"uid": "zephrin"}, "queryType": "randomWalk", "intervalMs": 1000},
                  {"refId": "B", "datasource": {"uid": "zephrin"}, "queryType": "list"},
                  {"refId": "C", "datasource": {"uid": "zephrin"}, "queryType": "read", "path": "x"},
                  {"refId": "D", "datasource": {"uid": "zephrin"}, "queryType": "read", "path": "x.csv"},
                  {"refId": "E", "datasource": {"uid": "zephrin"}, "queryType": "search"}]})");
  const json::Value results = answer.Json()["results"];
  EXPECT_EQ(results["A"]["frames"].At(0)["data"]["values"].At(0), MUST(json::Parse("[0, 1000, 2000]")));
  EXPECT_EQ(results["B"]["frames"].At(0)["schema"]["meta"]["type"], json::Value("directory-listing"));
  EXPECT_EQ(results["C"]["error"], json::Value("unsupported file type"));
  EXPECT_EQ(results["D"]["error"], json::Value("file not found: public-static/x.csv"));
  EXPECT_EQ(results["E"]["error"], json::Value("search is not available"));
}

}  // namespace
}  // namespace lumeris::zephrinds
