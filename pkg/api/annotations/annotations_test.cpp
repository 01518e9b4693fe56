/*
 * Drives the annotation routes through a running console, as callers of different roles and
 * organisations, and compares statuses and JSON bodies. Annotations are mostly written through the
 * same routes: Post hands on the id that later requests name, and a list read afterwards shows
 * what was stored or left alone. An expected object names just the fields that matter to the test.
 * The parametrised tests run with and without access control, and hasAccessControl picks the
 * expectation where the two differ. The plain tests start a console of their own, in most cases
 * for special settings, and two of them also write straight to the repository.
 */
#include "pkg/api/annotations/annotations.h"

#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

const std::string Root = "/api/annotations";
// Also the answer for an annotation without a dashboard, in spite of its words.
constexpr const char* Denied = R"({"message":"Access denied to this dashboard"})";

// Goes straight to the dashboard service, as the administrator in the given organisation. The DTO
// points to the local `admin`, so it mustn't outlive this function. The title enters the JSON
// unescaped and so can't hold quotes or backslashes.
models::Dashboard Save(const Console& console, const std::string& title, int64_t orgID = testkit::MainOrgID) {
  const user::SignedInUser admin = console.Identity(console.Admin(), orgID);
  dashboards::SaveDashboardDTO dto{
      .OrgId = orgID,
      .User = &admin,
      .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(text::Format(R"({"title":"%s"})", title))))};
  return MUST(console.Services().Dashboards->SaveDashboard({}, dto, true));
}

// Returns the id for later requests, or 0 if the answer holds no number there. A failed
// expectation doesn't end the test, so the caller then goes on with whatever id came back.
int64_t Post(Caller& caller, const std::string& body) {
  const Answer answer = caller.Post(Root, body);
  EXPECT_THAT(answer, Answered(200, R"({"message":"Annotation added"})"));
  return answer.Json()["id"].AsInt64().value_or(0);
}

// Members are initialised in the order they are declared, so both dashboards exist before the
// callers are made. The outsider is an Admin, but of another organisation, so what is kept from
// him is kept because of the organisation and not for want of a role.
class AnnotationsAPITest : public testkit::BothAccessesTest {
 protected:
  std::string Of(int64_t id) const { return text::Format("%s/%d", Root, id); }

  const models::Dashboard open = Save(console, "Open");
  const models::Dashboard closed = Save(console, "Closed");
  Caller admin = console.As(console.Admin());
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller viewer = console.As(console.NewUser("vera"));
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(AnnotationsAPITest);

// The uids of three dashboards have to come from one query; a lookup for each annotation would log
// three.
TEST(AnnotationsAPIOnItsDatabase, AsksForTheDashboardsOfAllAnnotationsAtOnce) {
  Console console("[database]\nlog_queries = true");
  Caller admin = console.As(console.Admin());
  std::string expected;
  for (const char* title : {"c", "b", "a"}) {
    const models::Dashboard dashboard = Save(console, title);
    // The dashboard's id doubles as the time, which gives each annotation a different time and the
    // list a fixed order.
    Post(admin, text::Format(R"({"dashboardId":%d,"text":"x","time":%d})", dashboard.Id, dashboard.Id));
    // Puts each new entry in front, because the list starts with the latest time: dashboards 1, 2
    // and 3 are expected as 3, 2, 1.
    expected = text::Format(R"({"dashboardId":%d,"dashboardUID":"%s"},)", dashboard.Id, dashboard.Uid) + expected;
  }
  // Each entry ends in a comma, so the last character is one to spare and becomes the closing
  // bracket. The opening one is added in the comparison.
  expected.back() = ']';
  // Starts after the writes, so that only the queries of the one read are counted.
  const testkit::LogCapture log;
  EXPECT_THAT(admin.Get(Root), Answered(200, "[" + expected));
  // These two columns side by side mark the dashboard lookup. The match rests on the quoting and
  // column order of the logged SQL, so a change there alters the count even if the number of
  // queries stays the same.
  EXPECT_EQ(log.CountLinesWith("`uid`, `slug`"), 1) << text::Join(log.Lines(), "\n");
}

TEST_P(AnnotationsAPITest, AnAnnotationIsMadeFoundChangedAndDeleted) {
  // The end lies before the start on purpose: 20 and 10 are read back as time 10 and timeEnd 20.
  const int64_t id = Post(editor, text::Format(R"({"dashboardUID":"%s","panelId":4,"time":20,"timeEnd":10,"text":"a",
                                                   "tags":["x:1"],"data":{"k":1}})",
                                               open.Uid));
  // The filter gives only the key `x` and still finds the tag `x:1`. The author shows in login and
  // email, while userId stays 0.
  EXPECT_THAT(viewer.Get(Root + "?tags=x&dashboardUID=" + open.Uid),
              Answered(200, text::Format(R"([{"id":%d,"dashboardId":%d,"dashboardUID":"%s","panelId":4,"userId":0,
                                              "time":10,"timeEnd":20,"text":"a","tags":["x:1"],"login":"edna",
                                              "email":"edna@example.org","data":{"k":1}}])",
                                         id, open.Id, open.Uid)));
  EXPECT_THAT(viewer.Get(Root + "/tags?tag=x"), Answered(200, R"({"result":{"tags":[{"tag":"x:1","count":1}]}})"));

  // Each way pairs a request with the message of its success, so that one table can mix both kinds
  // of change.
  const std::pair<std::function<Answer(std::string)>, const char*> ways[] = {
      {[&](std::string body) { return editor.Put(Of(id), std::move(body)); }, R"({"message":"Annotation updated"})"},
      {[&](std::string body) { return editor.Patch(Of(id), std::move(body)); }, R"({"message":"Annotation patched"})"}};
  const auto& [put, patch] = ways;
  // The rows change the same annotation one after another, so each stored state builds on the row
  // before and the order matters. The patch ignores the foreign id 99 and the time -5 but takes
  // timeEnd 30. The last put does store -5 and empties the text it doesn't mention, yet keeps the
  // tags `y` and the end 30.
  const std::tuple<const std::pair<std::function<Answer(std::string)>, const char*>*, const char*, const char*>
      changes[] = {
          {&patch, R"({"id":99,"time":-5,"timeEnd":30})", R"({"time":10,"timeEnd":30,"text":"a","tags":["x:1"]})"},
          {&patch, R"({"text":"b","tags":[]})", R"({"time":10,"timeEnd":30,"text":"b","tags":[]})"},
          {&put, R"({"text":"c","tags":["y"]})", R"({"time":10,"timeEnd":30,"text":"c","tags":["y"]})"},
          {&put, R"({"time":-5})", R"({"time":-5,"timeEnd":30,"text":"","tags":["y"]})"}};
  for (const auto& [way, body, stored] : changes) {
    EXPECT_THAT(way->first(body), Answered(200, way->second));
    EXPECT_THAT(viewer.Get(Of(id)), Answered(200, stored));
  }
  EXPECT_THAT(editor.Delete(Of(id)), Answered(200, R"({"message":"Annotation deleted"})"));
  EXPECT_THAT(viewer.Get(Root), Answered(200, "[]"));
}

TEST_P(AnnotationsAPITest, ViewersReadWhatIsOpenToThemAndWriteNothing) {
  // Leaves the closed dashboard to editors, which hides it from the viewer where access control is
  // on.
  dashboards::testkit::SetPermissions(graph, closed,
                                      {{.Role = roletype::RoleEditor, .Permission = models::PermissionType::Edit}});
  const auto on = [](const models::Dashboard& dashboard) {
    return text::Format(R"({"dashboardId":%d,"text":"%s"})", dashboard.Id, dashboard.Title);
  };
  const int64_t ofOpen = Post(editor, on(open));
  const int64_t ofClosed = Post(editor, on(closed));
  // Time 1 puts it at the end of the lists below, as the two annotations without a time count as
  // newer.
  const int64_t ofOrg = Post(editor, R"({"text":"Org","time":1})");

  // Without access control, reading asks for no right on the dashboard.
  EXPECT_THAT(viewer.Get(Root), hasAccessControl
                                    ? Answered(200, R"([{"text":"Open"},{"text":"Org"}])")
                                    : Answered(200, R"([{"text":"Closed"},{"text":"Open"},{"text":"Org"}])"));
  // What the viewer may not read is answered like something that doesn't exist, not with a 403.
  EXPECT_THAT(viewer.Get(Of(ofClosed)), Answered(hasAccessControl ? 404 : 200));
  EXPECT_THAT(viewer.Get(Of(ofOpen)), Answered(200));

  EXPECT_THAT(viewer.Post(Root, on(open)), Answered(403, Denied));
  // Has no text either; the 403 shows that the right is checked before the content.
  EXPECT_THAT(viewer.Post(Root, text::Format(R"({"dashboardId":%d})", open.Id)), Answered(403, Denied));
  EXPECT_THAT(viewer.Post(Root, R"({"text":"a"})"), Answered(403, Denied));
  EXPECT_THAT(viewer.Post(Root + "/graphite", R"({"what":"a","tags":""})"), Answered(403));
  EXPECT_THAT(viewer.Post(Root + "/mass-delete", R"({"dashboardId":1,"panelId":1})"), Answered(403));
  for (const int64_t id : {ofOpen, ofClosed, ofOrg}) {
    // A write follows the same rule as a read: 404 for what is hidden from the viewer, 403 for
    // what can be read but not changed.
    const int refusal = id == ofClosed && hasAccessControl ? 404 : 403;
    EXPECT_THAT(viewer.Put(Of(id), R"({"text":"x"})"), Answered(refusal));
    EXPECT_THAT(viewer.Patch(Of(id), R"({"text":"x"})"), Answered(refusal));
    EXPECT_THAT(viewer.Delete(Of(id)), Answered(refusal));
  }
  // The texts are still the first ones, so none of the refused requests had an effect.
  EXPECT_THAT(editor.Get(Root), Answered(200, R"([{"text":"Closed"},{"text":"Open"},{"text":"Org"}])"));
}

// The answer is the same 404 for each method, so a foreign id can't be told from one that was
// never given out.
TEST_P(AnnotationsAPITest, AnotherOrganisationsIdsReadAndChangeNothing) {
  const int64_t ofOpen = Post(editor, text::Format(R"({"dashboardId":%d,"panelId":4,"text":"a"})", open.Id));
  const int64_t ofOrg = Post(editor, R"({"text":"b","time":1})");
  for (const int64_t id : {ofOpen, ofOrg}) {
    for (const char* method : {"GET", "PUT", "PATCH", "DELETE"}) {
      EXPECT_THAT(outsider.Do(method, Of(id), R"({"text":"x"})"),
                  Answered(404, R"({"message":"Annotation not found"})"));
    }
  }
  // A foreign dashboard id only filters and finds nothing, whereas a uid has to be translated
  // within the caller's organisation first, which fails with a 400.
  EXPECT_THAT(outsider.Get(text::Format("%s?dashboardId=%d", Root, open.Id)), Answered(200, "[]"));
  EXPECT_THAT(outsider.Get(Root + "?dashboardUID=" + open.Uid), Answered(400));
  EXPECT_THAT(outsider.Get(Root + "/tags"), Answered(200, R"({"result":{"tags":[]}})"));
  for (const std::string& body : {text::Format(R"({"annotationId":%d})", ofOpen), std::string("{}"),
                                  text::Format(R"({"dashboardId":%d,"panelId":4})", open.Id)}) {
    // The answer is not compared; what counts is the editor's list afterwards.
    outsider.Post(Root + "/mass-delete", body);
  }
  EXPECT_THAT(editor.Get(Root), Answered(200, R"([{"text":"a"},{"text":"b"}])"));
}

// One annotation has a dashboard and one has none, so an id 0 that was taken for a missing filter
// would reach one of them and show in the answers or in the final list.
TEST_P(AnnotationsAPITest, TheIdZeroNamesNoAnnotation) {
  Post(editor, text::Format(R"({"dashboardId":%d,"text":"board","time":2})", open.Id));
  Post(editor, R"({"text":"org","time":1})");
  for (const char* method : {"GET", "PUT", "PATCH", "DELETE"}) {
    EXPECT_THAT(editor.Do(method, Of(0), R"({"text":"x"})"), Answered(404, R"({"message":"Annotation not found"})"))
        << method;
  }
  EXPECT_THAT(editor.Get(Root), Answered(200, R"([{"text":"board"},{"text":"org"}])"));
}

TEST_P(AnnotationsAPITest, MassDeletesOnlyWhatIsMeant) {
  const int64_t single = Post(admin, text::Format(R"({"dashboardId":%d,"panelId":4,"text":"single"})", open.Id));
  Post(admin, text::Format(R"({"dashboardId":%d,"panelId":4,"text":"panel","time":3})", open.Id));
  Post(admin, text::Format(R"({"dashboardId":%d,"text":"board","time":2})", open.Id));
  Post(admin, R"({"text":"org","time":1})");

  // The rows run in order on the same four annotations, and the last field is what remains after
  // each. A dashboard without a panel is refused. An annotation id is enough by itself, so the
  // unknown uid next to it does no harm. Panel 4 takes `panel` with it but leaves `board`, which
  // belongs to the dashboard and to no panel.
  const std::tuple<std::string, int, std::string> cases[] = {
      {R"({"dashboardUID":"gone"})", 400, R"([{"text":"single"},{"text":"panel"},{"text":"board"},{"text":"org"}])"},
      {text::Format(R"({"dashboardId":%d})", open.Id), 400,
       R"([{"text":"single"},{"text":"panel"},{"text":"board"},{"text":"org"}])"},
      {text::Format(R"({"dashboardUID":"gone","annotationId":%d})", single), 200,
       R"([{"text":"panel"},{"text":"board"},{"text":"org"}])"},
      {text::Format(R"({"dashboardUID":"%s","panelId":4})", open.Uid), 200, R"([{"text":"board"},{"text":"org"}])"},
      {"{}", 400, R"([{"text":"board"},{"text":"org"}])"},
  };
  for (const auto& [body, status, left] : cases) {
    EXPECT_THAT(
        admin.Post(Root + "/mass-delete", body),
        Answered(status, status == 200 ? R"({"message":"Annotations deleted"})" : R"({"message":"bad request data"})"));
    EXPECT_THAT(admin.Get(Root), Answered(200, left));
  }
}

TEST_P(AnnotationsAPITest, RefusesWhatMakesNoSense) {
  // 9223372036854775808 is one more than an int64 can hold. The Graphite `when` fits, but it is in
  // seconds, and times 1000 it gives 9223372036854776000, which is too large. Graphite tags may be
  // an empty string, but not absent, nor a list with a number in it.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"", "[]", "bad request data"},
      {"", R"({"time":"1"})", "bad request data"},
      {"", R"({"time":9223372036854775808,"text":"a"})", "bad request data"},
      {"", R"({"text":""})", "Failed to save annotation"},
      {"", R"({"text":"a","dashboardUID":"gone"})", "Invalid dashboard UID in annotation request"},
      {"/graphite", R"({"what":"a","tags":"","when":9223372036854776})", "bad request data"},
      {"/graphite", R"({"tags":""})", "Failed to save Graphite annotation"},
      {"/graphite", R"({"what":"a"})", "Failed to save Graphite annotation"},
      {"/graphite", R"({"what":"a","tags":["a",1]})", "Failed to save Graphite annotation"},
  };
  for (const auto& [path, body, message] : cases) {
    EXPECT_THAT(admin.Post(Root + path, body), Answered(400, text::Format(R"({"message":"%s"})", message))) << body;
  }
  // A single tag of 500 letters, so it is the length and not the count that is refused.
  const std::string manyTags = text::Format(R"({"text":"a","tags":["%s"]})", std::string(500, 'x'));
  EXPECT_THAT(admin.Post(Root, manyTags), Answered(400, R"({"messageId":"annotations.tag-limit-exceeded",
                                "message":"Tags length exceeds the maximum allowed."})"));
  // An id that is no number is a bad request, unlike a number that names nothing, which gives 404.
  EXPECT_THAT(admin.Get(Root + "/x1"), Answered(400, R"({"message":"annotationId is invalid"})"));
  EXPECT_THAT(admin.Get(Root), Answered(200, "[]"));
}

TEST_P(AnnotationsAPITest, TakesTheGraphiteForm) {
  // `when` is in seconds and stored in milliseconds, so 1000 becomes 1000000, for the end as well.
  // `data` follows the text on a new line. A string of tags is split at spaces, with no empty tag
  // from the double one, while a tag in a list keeps its space.
  const std::tuple<const char*, const char*> cases[] = {
      {R"({"what":"a","when":1000,"data":"more","tags":"x  y"})",
       R"([{"text":"a\nmore","time":1000000,"timeEnd":1000000,"tags":["x","y"],"dashboardUID":null}])"},
      {R"({"what":"b","when":2000,"tags":["x y"]})", R"([{"text":"b","tags":["x y"]}])"},
      {R"({"what":"c","when":3000,"tags":""})", R"([{"text":"c","tags":[]}])"}};
  for (const auto& [body, found] : cases) {
    EXPECT_THAT(editor.Post(Root + "/graphite", body), Answered(200, R"({"message":"Graphite annotation added"})"));
    // The times rise from row to row, so a limit of 1 returns the annotation just added.
    EXPECT_THAT(viewer.Get(Root + "?limit=1"), Answered(200, found));
  }
}

TEST(AnnotationsAPI, OnlyAuthorsHaveAPicture) {
  Console console("[security]\ndisable_gravatar = true");
  Caller admin = console.As(console.Admin());
  Post(admin, R"({"text":"written","time":2})");
  // Saved past the API and without a user, so it has no author to show a picture of.
  const int64_t id = MUST(console.Services().Annotations->Save({}, {.OrgId = 1, .Text = "found", .Epoch = 1})).Id;
  EXPECT_THAT(admin.Get(Root), Answered(200, R"([{"text":"written","avatarUrl":"/public/img/user_profile.png"},
                                                 {"text":"found","avatarUrl":""}])"));
  EXPECT_THAT(admin.Get(text::Format("%s/%d", Root, id)), Answered(200, R"({"text":"found","avatarUrl":""})"));
}

// With this toggle a uid that no saved dashboard has is accepted and can be used as a filter,
// where it is otherwise refused with a 400. The mass delete by that uid alone is still refused and
// removes nothing.
TEST(AnnotationsAPI, DashboardsFromStorageHaveNoRow) {
  Console console("app_mode = development\n[feature_toggles]\nenable = dashboardsFromStorage");
  Caller admin = console.As(console.Admin());
  Post(admin, R"({"text":"a","dashboardUID":"file"})");
  EXPECT_THAT(admin.Get(Root + "?dashboardUID=file"), Answered(200, R"([{"text":"a"}])"));
  EXPECT_THAT(admin.Post(Root + "/mass-delete", R"({"dashboardUID":"file"})"), Answered(400));
  EXPECT_THAT(admin.Get(Root), Answered(200, R"([{"text":"a"}])"));
}

TEST(AnnotationsAPI, TheScopeOfAnAnnotationLeadsToItsType) {
  Console console;
  annotations::Repository& repository = *console.Services().Annotations;
  const models::Dashboard dashboard = Save(console, "Open");
  const auto resolver = AnnotationTypeScopeResolver(repository);
  const auto scopeOf = [](int64_t id) { return text::Format("annotations:id:%d", id); };
  // A dashboard id of 0 stands for an annotation of the whole organisation. The first pair spells
  // out its type, which the braces of the second then take on.
  for (const auto& [dashboardID, type] : {std::pair(dashboard.Id, "dashboard"), {0, "organization"}}) {
    const int64_t id = MUST(repository.Save({}, {.OrgId = 1, .DashboardId = dashboardID, .Text = "a"})).Id;
    EXPECT_THAT(MUST(resolver({}, 1, scopeOf(id))), testing::ElementsAre(std::string("annotations:type:") + type));
    // The id exists, but the resolver looks only within the organisation it is given.
    EXPECT_FAILS(resolver({}, 2, scopeOf(id)), "could not resolve annotation type");
  }
  EXPECT_FAILS(resolver({}, 1, "annotations:id:x"), accesscontrol::ErrInvalidScope);
}

}  // namespace
}  // namespace lumeris::api
