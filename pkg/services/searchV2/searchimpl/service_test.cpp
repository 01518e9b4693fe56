/*
 * Tests the search from end to end, mostly through the HTTP API, and directly through the service
 * where a login or the waiting matters. The fixture saves a few folders and dashboards as an
 * Admin, and each test changes or searches them as different callers. Answers are compared as the
 * text of one column, so an expected string shows both the hits and their order. The `TEST_P`
 * tests run with and without access control, and `hasAccessControl` tells which where the results
 * differ.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/server/wiring/search.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::searchV2 {
namespace {

using lumeris::testkit::Answered;
using lumeris::testkit::Caller;
using lumeris::testkit::MainOrgID;

/// The dashboard "sales" in the folder "shop", "plan" in "closed", which only Admins see, and "home" at the root.
class SearchServiceTest : public lumeris::testkit::BothAccessesTest {
 protected:
  // `settings` is appended below the toggle, so settings of another section need their own section
  // header.
  explicit SearchServiceTest(const std::string& settings = "")
      : BothAccessesTest("[feature_toggles]\nenable = panelTitleSearch\n" + settings) {
    for (const char* folder : {R"({"uid":"shop","title":"Shop"})", R"({"uid":"closed","title":"Closed"})"}) {
      EXPECT_THAT(admin.Post("/api/folders", folder), Answered(200));
    }
    dashboards::testkit::SetPermissions(
        graph, MUST(graph.Dashboards->GetDashboard(ctx, {.Uid = "closed", .OrgId = MainOrgID})), {});
    // "Returns" contains "turn" in the middle of a word, and both titles in "closed" share words
    // with those in "shop", so a wrong match or a leak shows in the results.
    Save("sales", "Sales", "shop", R"({"id":1,"title":"Turnover","type":"graph"},{"id":2,"title":"Returns"})");
    Save("plan", "Plan of sales", "closed", R"({"id":1,"title":"Turnover next year","type":"stat"})");
    Save("home", "Home", "", "");
    AwaitIndex(99);  // An index that is asked for is built after those of the start.
  }

  // `panels` is pasted between the brackets of the JSON array: objects separated by commas, or
  // nothing. Saving a uid again replaces the dashboard, panels included.
  void Save(std::string_view uid, std::string_view title, std::string_view folder, std::string_view panels) {
    EXPECT_THAT(
        admin.Post(
            "/api/dashboards/db",
            text::Format(R"({"overwrite":true,"folderUid":"%s","dashboard":{"uid":"%s","title":"%s","panels":[%s]}})",
                         folder, uid, title, panels)),
        Answered(200));
  }

  // Calls the service directly, because over HTTP a search before the index is ready is answered
  // with a "Loading" frame instead of waiting. The login has to be a known one, as `Search` waits
  // for the index only after the user was found. The response is dropped, only the wait counts.
  void AwaitIndex(int64_t orgID) {
    graph.Search->Service->DoDashboardQuery(ctx, backend::User{.Login = console.Admin().Login}, orgID, {});
  }

  // The values are stored by column, in the order of the schema's fields, so a field's number is
  // also that of its values.
  static json::Value Column(Caller& caller, std::string_view query, std::string_view name) {
    const json::Value answer = caller.Post("/api/search-v2/", std::string(query)).Json();
    const json::Value& frame = answer["frames"].At(0);
    const json::Value& fields = frame["schema"]["fields"];
    for (size_t number = 0; number < fields.Size(); ++number) {
      if (fields.At(number)["name"].String() == name) {
        return frame["data"]["values"].At(number);
      }
    }
    // Without such a column the whole answer is returned, so that a failed comparison prints what
    // came instead.
    return answer;
  }

  /// The ids, by name.
  static std::string Found(Caller& caller, std::string_view text) {
    return Column(caller, text::Format(R"({"query":"%s","sort":"name_sort"})", text), "uid").String();
  }

  // Initialised before the constructor's body runs, which already posts as `admin`.
  Caller admin = console.As(console.Admin());
  Caller viewer = console.As(console.NewUser("vera"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(SearchServiceTest);

TEST_P(SearchServiceTest, TheNextSearchKnowsWhatHasHappened) {
  // Two folders, three dashboards and three panels, sorted by name: Closed, Home, Plan of sales,
  // Returns, Sales, Shop, Turnover, Turnover next year.
  EXPECT_EQ(Found(admin, ""), "[closed home plan sales#2 sales shop sales#1 plan#1]");
  EXPECT_EQ(Found(admin, "TURN"), "[sales#2 sales#1 plan#1]");

  Save("sales", "Sales", "closed", R"({"id":1,"title":"Turnover","type":"graph"})");  // Moved, and without a panel.
  EXPECT_EQ(Found(admin, "turn"), "[sales#1 plan#1]");
  // A panel's location is the uid of its folder, then that of its dashboard, so this also shows
  // that the panel has moved along.
  EXPECT_EQ(Column(admin, R"({"location":"closed/sales"})", "uid").String(), "[sales#1]");
  EXPECT_THAT(admin.Put("/api/folders/shop", R"({"title":"Bazaar","overwrite":true})"), Answered(200));
  EXPECT_EQ(Found(admin, "baz"), "[shop]");

  EXPECT_THAT(admin.Delete("/api/dashboards/uid/sales"), Answered(200));
  EXPECT_EQ(Found(admin, "turn"), "[plan#1]");
  EXPECT_THAT(admin.Delete("/api/folders/closed"), Answered(200));
  // "plan" went with its folder. "shop" now comes before "home", since it is called Bazaar.
  EXPECT_EQ(Found(admin, ""), "[shop home]");
}

// `saveAndSearch` brings the index up to date with a change of its own while the other save is
// under way. What is committed only after that must still turn up in the next search.
TEST_P(SearchServiceTest, FindsWhatIsCommittedAfterLaterChanges) {
  const user::SignedInUser identity = console.Identity(console.Admin());
  const auto save = [&](const Context& inside) {
    dashboards::SaveDashboardDTO slow{
        .OrgId = MainOrgID, .User = &identity, .Dashboard = models::NewDashboard("Slow sales")};
    slow.Dashboard.SetUid("slow");
    return graph.Dashboards->SaveDashboard(inside, slow, true).Status();
  };
  const auto saveAndSearch = [&]() -> Result<> {
    Save("quick", "Quick sales", "", "");
    EXPECT_THAT(Found(admin, "quick"), "[quick]");
    return {};
  };
  EXPECT_OK(sqlstore::testkit::Race(*graph.SQLStore, save, saveAndSearch));
  EXPECT_EQ(Found(admin, "slow"), "[slow]");
}

TEST_P(SearchServiceTest, FindsTheTitleOfADashboardThatCannotBeReadToItsEnd) {
  // The panel's id is a text instead of a number. The dashboard is found by its title all the
  // same.
  Save("odd", "Curious", "", R"({"id":"one"})");
  EXPECT_EQ(Found(admin, "curi"), "[odd]");
}

TEST_P(SearchServiceTest, DashboardsGoAlongWithTheUIDsOfTheirFolders) {
  const auto rename = [&](std::string_view from, std::string_view to, std::string_view title) {
    EXPECT_THAT(admin.Put(text::Concat("/api/folders/", from),
                          text::Format(R"({"uid":"%s","title":"%s","overwrite":true})", to, title)),
                Answered(200));
  };
  // The two folders swap their uids by way of "spare", with no search in between, so the index has
  // to take in all three steps at once.
  rename("shop", "spare", "Shop");
  rename("closed", "shop", "Closed");
  rename("spare", "closed", "Shop");
  // By id, "plan" comes before "sales". The folder of "plan" now has the uid "shop", and that of
  // "sales" has "closed".
  EXPECT_EQ(Column(admin, R"({"query":"sales","sort":"_id"})", "location").String(), "[shop closed]");
  EXPECT_EQ(Column(admin, R"({"location":"closed/sales","sort":"_id"})", "uid").String(), "[sales#1 sales#2]");

  rename("closed", "closed", "Bazaar");  // Its event comes when nothing has that uid any more.
  rename("closed", "bazaar", "Bazaar");
  EXPECT_EQ(Column(admin, R"({"query":"sales","sort":"_id"})", "location").String(), "[shop bazaar]");

  rename("bazaar", "market", "Bazaar");  // A folder that has its former uid comes and goes.
  EXPECT_THAT(admin.Post("/api/folders", R"({"uid":"bazaar","title":"Short-lived"})"), Answered(200));
  EXPECT_THAT(admin.Delete("/api/folders/bazaar"), Answered(200));
  rename("market", "market", "Market");
  // The last search knew the folder of "sales" as "bazaar". Deleting the new folder of that uid
  // must not take "sales" with it.
  EXPECT_EQ(Column(admin, R"({"query":"sales","sort":"_id"})", "location").String(), "[shop market]");
}

TEST_P(SearchServiceTest, NobodyFindsWhatHeMayNotRead) {
  // Of the eight rows the Admin gets, "closed", "plan" and "plan#1" are missing.
  EXPECT_EQ(Found(viewer, ""), "[home sales#2 sales shop sales#1]");
  EXPECT_EQ(Found(viewer, "turn"), "[sales#2 sales#1]");
  // Asking for the hidden ones by their uids doesn't reveal them either.
  EXPECT_EQ(Column(viewer, R"({"facet":[{"field":"panel_type"}],"uid":["plan","plan#1","closed"]})", "uid").String(),
            "[]");

  const int64_t otherOrgID = console.NewOrg("Other");
  Caller outsider = console.As(console.NewUser("otto", "Admin", otherOrgID));
  // The organisation is newer than the start, so its index isn't there yet and this first request
  // isn't served.
  EXPECT_THAT(outsider.Post("/api/search-v2/", "{}"), Answered(200, R"({"frames":[{"schema":{"name":"Loading"}}]})"));
  AwaitIndex(otherOrgID);
  EXPECT_EQ(Found(outsider, ""), "[]");
  Caller stranger = console.Stranger();
  EXPECT_THAT(stranger.Post("/api/search-v2/", "{}"), Answered(401));

  // Through the console's own data source, by the login.
  const auto countThere = [](Caller& caller) {
    const std::string queries =
        R"({"queries":[{"refId":"A","datasource":{"uid":"zephrin"},"queryType":"search","search":{"query":"plan"}}]})";
    const json::Value answer = caller.Post("/api/ds/query", queries).Json();
    return answer["results"]["A"]["frames"].At(0)["schema"]["meta"]["custom"]["count"];
  };
  EXPECT_EQ(countThere(admin), json::Value(1));
  EXPECT_EQ(countThere(viewer), json::Value(0));
  const auto found = [&](const std::string& login, int64_t orgID) {
    return graph.Search->Service->DoDashboardQuery(ctx, backend::User{.Login = login}, orgID, {.Query = "plan"});
  };
  EXPECT_EQ(found("vera", MainOrgID).Frames->at(0)->Rows(), 0);
  EXPECT_EQ(found(console.Admin().Login, MainOrgID).Frames->at(0)->Rows(), 1);
  // "otto" is an Admin, but only in the other organisation. Here he gets an empty frame and no
  // error.
  EXPECT_EQ(found("otto", MainOrgID).Frames->at(0)->Rows(), 0);
  EXPECT_EQ(found("nobody", MainOrgID).Error->Text(), "auth error");
  // Anonymous access is off here, so an empty login is looked up like any other and fails.
  EXPECT_EQ(found("", MainOrgID).Error->Text(), "auth error");
}

TEST_P(SearchServiceTest, TellsWhatMayBeDoneWithTheHits) {
  const lumeris::testkit::Account edna = console.NewUser("edna");
  accesscontrol::testkit::Grant(
      *graph.SQLStore, {.UserID = edna.ID},
      accesscontrol::Allow({"dashboards:write", "dashboards:delete"}, "dashboards:uid:sales"));
  Caller caller = console.As(edna);
  const json::Value rows =
      Column(caller, R"({"withAllowedActions":true,"uid":["sales","sales#1"]})", "allowed_actions");
  const auto kinds = [&](size_t row) {
    return text::Join(rows.At(row).Items(), " ", [](const json::Value& entity) { return entity["kind"].String(); });
  };
  // The dashboard's row lists the dashboard itself and then its data source; the panel's row lists
  // only the panel.
  EXPECT_EQ(kinds(0), "dashboard datasource");
  EXPECT_EQ(kinds(1), "panel");
  const json::Value& dashboard = rows.At(0).At(0);
  EXPECT_EQ(dashboard["uid"].String(), "sales");
  // Just the two granted actions, sorted. Without access control there are no permissions to list,
  // so the entity stays but its actions are empty.
  EXPECT_EQ(dashboard["actions"].String(), hasAccessControl ? "[dashboards:delete dashboards:write]" : "[]");
  EXPECT_EQ(rows.At(0).At(1)["actions"].Size() > 0, hasAccessControl);
  // What is granted on the dashboard isn't repeated for its panel.
  EXPECT_EQ(rows.At(1).At(0)["actions"].String(), "[]");
}

TEST_P(SearchServiceTest, RefusesWhatIsNoQuery) {
  EXPECT_THAT(admin.Post("/api/search-v2/", "x"), Answered(400, R"({"message":"error parsing body"})"));
  // `2 << 20` makes 2,097,152 blanks, which are refused for their size and not as an unreadable
  // body.
  EXPECT_THAT(admin.Post("/api/search-v2/", std::string(2 << 20, ' ')), Answered(413));
}

// Has a console of its own, as it needs access control off and anonymous access on.
TEST(SearchServiceAnonymousTest, SearchesAsTheAnonymousRole) {
  lumeris::testkit::Console console(
      "[feature_toggles]\nenable = panelTitleSearch\n[auth.anonymous]\nenabled = true\norg_name = Main Org.\n"
      "[rbac]\nenabled = false");
  Caller admin = console.As(console.Admin());
  const int64_t otherOrgID = console.NewOrg("Other");
  EXPECT_THAT(admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"home","title":"Home"}})"), Answered(200));
  SearchService& search = *console.Services().Search->Service;
  // Neither a user nor a login is given, so the search runs as the anonymous user of "Main Org."
  // and finds the one dashboard saved there.
  EXPECT_EQ(search.DoDashboardQuery({}, {}, MainOrgID, {}).Frames->at(0)->Rows(), 1);
  EXPECT_EQ(search.DoDashboardQuery({}, {}, otherOrgID, {}).Frames->at(0)->Rows(), 0);
}

}  // namespace
}  // namespace lumeris::searchV2
