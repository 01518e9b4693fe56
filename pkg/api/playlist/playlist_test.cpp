#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/testkit/permissions.h"

namespace lumeris::api {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

const std::string Root = "/api/playlists/";

class PlaylistAPITest : public testkit::BothAccessesTest {
 protected:
  /// Returns the uid.
  static std::string New(Caller& caller, const std::string& items = "[]") {
    const Answer made = caller.Post(Root, text::Format(R"({"name":"Day","interval":"5m","items":%s})", items));
    EXPECT_THAT(made, Answered(200, R"({"name":"Day","interval":"5m"})"));
    return std::string(*made.Json()["uid"].AsString());
  }

  models::Dashboard Save(const std::string& title, int64_t orgID = testkit::MainOrgID) {
    const auto admin = console.Identity(console.Admin(), orgID);
    const std::string model = text::Format(R"({"title":"%s","tags":["ops"]})", title);
    dashboards::SaveDashboardDTO dto{
        .OrgId = orgID, .User = &admin, .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(model)))};
    return MUST(graph.Dashboards->SaveDashboard(ctx, dto, true));
  }

  /// "title#order" of what a playlist plays.
  static std::vector<std::string> Played(Caller& caller, const std::string& uid) {
    std::vector<std::string> played;
    const json::Value list = caller.Get(Root + uid + "/dashboards").Json();
    for (const json::Value& entry : list.Items()) {
      played.push_back(text::Format("%s#%s", *entry["title"].AsString(), entry["order"].NumberText()));
    }
    return played;
  }

  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller viewer = console.As(console.NewUser("vera"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(PlaylistAPITest);

TEST_P(PlaylistAPITest, EditorsKeepPlaylistsThatAllMayRead) {
  const std::string uid = New(editor, R"([{"type":"dashboard_by_tag","value":"a","title":"A","order":10}])");
  EXPECT_THAT(viewer.Get(Root + "?query=a&limit=0"), Answered(200, R"([{"name":"Day"}])"));
  EXPECT_THAT(viewer.Get(Root + "?query=x"), Answered(200, "[]"));
  EXPECT_THAT(viewer.Get(Root + uid),
              Answered(200, R"({"name":"Day","items":[{"type":"dashboard_by_tag","value":"a","order":10}]})"));

  const std::string change =
      R"({"uid":"other","name":"Night","items":[{"type":"b","value":"2","order":10},{"type":"b","value":"1"}]})";
  EXPECT_THAT(editor.Put(Root + uid, change),
              Answered(200, R"({"name":"Night","items":[{"value":"2","order":1},{"value":"1","order":2}]})"));
  EXPECT_THAT(viewer.Get(Root + uid + "/items"), Answered(200, R"([{"value":"2"},{"value":"1"}])"));

  EXPECT_THAT(editor.Post(Root, R"({"interval":"5m"})"), Answered(400, R"({"message":"bad request data"})"));
  EXPECT_THAT(editor.Put(Root + uid, "[]"), Answered(400, R"({"message":"bad request data"})"));
  const Answer deleted = editor.Delete(Root + uid);
  EXPECT_EQ(deleted.Status, 200);
  EXPECT_EQ(deleted.Body, R"("")");
  EXPECT_THAT(editor.Delete(Root + uid), Answered(404, R"({"message":"Playlist not found"})"));
}

TEST_P(PlaylistAPITest, OthersAreRefused) {
  const std::string uid = New(editor);
  Caller stranger = console.Stranger();
  Caller outsider = console.As(console.NewUser("otto", "Editor", console.NewOrg("Other")));
  const struct {
    const char* method;
    const char* rest;
    bool changes = false;
  } routes[] = {{"GET", ""}, {"GET", "/items"}, {"GET", "/dashboards"}, {"PUT", "", true}, {"DELETE", "", true}};
  for (const auto& route : routes) {
    const std::string path = Root + uid + route.rest;
    EXPECT_THAT(stranger.Do(route.method, path, R"({"name":"x"})"), Answered(401));
    EXPECT_THAT(outsider.Do(route.method, path, R"({"name":"x"})"),
                Answered(404, R"({"message":"Playlist not found"})"));
    if (route.changes) {
      EXPECT_THAT(viewer.Do(route.method, path, R"({"name":"x"})"), Answered(403));
    }
  }
  EXPECT_THAT(viewer.Post(Root, "junk"), Answered(403));
  EXPECT_THAT(outsider.Get(Root), Answered(200, "[]"));
  EXPECT_THAT(viewer.Get(Root + uid), Answered(200, R"({"name":"Day"})"));
}

TEST_P(PlaylistAPITest, PlaysWhatTheViewerMaySee) {
  const models::Dashboard home = Save("Home");
  const models::Dashboard secret = Save("Secret");
  const models::Dashboard foreign = Save("Foreign", console.NewOrg("Other"));
  dashboards::testkit::SetPermissions(graph, secret,
                                      {{.Role = roletype::RoleEditor, .Permission = models::PermissionType::View}});

  const auto byID = [](const std::string& id, int order) {
    return text::Format(R"({"type":"dashboard_by_id","value":"%s","order":%d})", id, order);
  };
  const std::string uid =
      New(editor, text::Format(R"([{"type":"dashboard_by_tag","value":"ops","order":3},%s,%s,%s,%s,%s])",
                               byID(std::to_string(home.Id), 2), byID(std::to_string(secret.Id), 1),
                               byID(std::to_string(foreign.Id), 1), byID("999", 1), byID("home", 1)));
  EXPECT_THAT(Played(viewer, uid), ElementsAre("Home#2", "Home#3"));
  EXPECT_THAT(Played(editor, uid), testing::UnorderedElementsAre("Secret#1", "Home#2", "Home#3", "Secret#3"));
  EXPECT_THAT(viewer.Get(Root + uid + "/dashboards"),
              Answered(200, text::Format(R"([{"id":%d,"slug":"home","uri":"db/home","url":"/d/%s/home"},{}])", home.Id,
                                         home.Uid)));
  EXPECT_THAT(Played(viewer, New(editor)), IsEmpty());
}

}  // namespace
}  // namespace lumeris::api
