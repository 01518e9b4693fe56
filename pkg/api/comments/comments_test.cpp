/*
 * Runs the comment routes against a test server, with and without access control, and checks
 * paging, who may read or write, and what subscribers receive. The fixture saves two dashboards
 * and signs in an editor and a viewer, and the tests send JSON bodies built by On. One test builds
 * the comments service by hand to listen to what it publishes, and the last starts a server
 * without the feature toggles.
 */
#include "pkg/api/comments/comments.h"

#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/annotations/annotations.h"
#include "pkg/services/comments/commentsimpl/permissions.h"
#include "pkg/services/comments/commentsimpl/service.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/live/publisher.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testkit::Account;
using testkit::Answered;
using testkit::Caller;

constexpr const char* Denied = R"({"message":"permission denied"})";

class CommentsAPITest : public testkit::BothAccessesTest {
 protected:
  CommentsAPITest() : BothAccessesTest("[feature_toggles]\nenable = dashboardComments annotationComments") {}

  // The title is pasted into the JSON unescaped, so it must hold no quotes or backslashes. The DTO
  // points at admin, which therefore has to live until the save returns.
  models::Dashboard Save(const std::string& title) {
    const user::SignedInUser admin = console.Identity(console.Admin());
    dashboards::SaveDashboardDTO dto{
        .OrgId = 1,
        .User = &admin,
        .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(text::Format(R"({"title":"%s"})", title))))};
    return MUST(graph.Dashboards->SaveDashboard(ctx, dto, true));
  }

  // A dashboardID of 0 gives an annotation that belongs to no dashboard. The ID is returned as
  // text because objectId is a JSON string.
  std::string Annotate(int64_t dashboardID) {
    return std::to_string(MUST(graph.Annotations->Save(ctx, {.OrgId = 1, .DashboardId = dashboardID, .Text = "a"})).Id);
  }

  // The last argument is a raw piece of JSON that replaces the default content, for example
  // "limit":2. It must not be empty, or the body would end in a stray comma.
  static std::string On(const std::string& type, const std::string& id, const std::string& more = R"("content":"hi")") {
    return text::Format(R"({"objectType":"%s","objectId":"%s",%s})", type, id, more);
  }

  const models::Dashboard open = Save("Open");
  const models::Dashboard closed = Save("Closed");
  // Members are initialised in this order, so the account has to come before the caller that signs
  // in with it. Tests also need its ID.
  const Account edna = console.NewUser("edna", "Editor");
  Caller editor = console.As(edna);
  Caller viewer = console.As(console.NewUser("vera"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(CommentsAPITest);

// Three comments are written and pages of two are read. The first page holds the newest two,
// oldest first: 2 and 3. Asking for those before ID 2 then leaves comment 1.
TEST_P(CommentsAPITest, PagesLeadBackInTime) {
  const std::string read = On("dashboard", open.Uid, R"("limit":2)");
  EXPECT_THAT(viewer.Post("/api/comments/get", read), Answered(200, R"({"comments":[]})"));
  for (int i = 1; i <= 3; ++i) {
    const std::string content = text::Format(R"("content":"%d")", i);
    EXPECT_THAT(editor.Post("/api/comments/create", On("dashboard", open.Uid, content)),
                Answered(200, text::Format(R"({"comment":{"id":%d,"userId":%d,"content":"%d","created":%d,
                                                          "user":{"id":%d,"login":"edna"}}})",
                                           i, edna.ID, i, console.Clock.Now().Unix(), edna.ID)));
  }
  EXPECT_THAT(console.As(console.Admin()).Post("/api/comments/get", read),
              Answered(200, R"({"comments":[{"content":"2","user":{"login":"edna"}},{"content":"3"}]})"));
  // With access control a Viewer sees no other users.
  EXPECT_THAT(viewer.Post("/api/comments/get", On("dashboard", open.Uid, R"("limit":2,"beforeId":2)")),
              Answered(200, text::Format(R"({"comments":[{"content":"1","user":{"id":%d,"login":"%s"}}]})", edna.ID,
                                         hasAccessControl ? "" : "edna")));
}

TEST_P(CommentsAPITest, WhoMayReadAndWrite) {
  dashboards::testkit::SetPermissions(graph, closed,
                                      {{.Role = roletype::RoleEditor, .Permission = models::PermissionType::Edit}});
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  // A dashboard that is unknown, or that belongs to another organisation, gives 500, while an
  // annotation that can't be reached gives 403. Annotations on a dashboard follow that dashboard's
  // permissions for the editor and the viewer. One with no dashboard is closed to everybody here,
  // as are a malformed ID and an unsupported object type.
  const struct {
    std::string object;
    int viewerReads;
    int viewerWrites;
    int editorWrites;
    int outsiderReads;
  } cases[] = {
      {On("dashboard", open.Uid), 200, 403, 200, 500},
      {On("dashboard", closed.Uid), 403, 403, 200, 500},
      {On("dashboard", "gone"), 500, 500, 500, 500},
      {On("annotation", Annotate(open.Id)), 200, 403, 200, 403},
      {On("annotation", Annotate(closed.Id)), 403, 403, 200, 403},
      {On("annotation", Annotate(0)), 403, 403, 403, 403},
      {On("annotation", "x"), 403, 403, 403, 403},
      {On("org", "1"), 403, 403, 403, 403},
  };
  for (const auto& [object, viewerReads, viewerWrites, editorWrites, outsiderReads] : cases) {
    SCOPED_TRACE(object);
    EXPECT_THAT(editor.Post("/api/comments/create", object), Answered(editorWrites));
    EXPECT_THAT(viewer.Post("/api/comments/get", object), Answered(viewerReads));
    EXPECT_THAT(viewer.Post("/api/comments/create", object), Answered(viewerWrites, viewerWrites == 403 ? Denied : ""));
    EXPECT_THAT(outsider.Post("/api/comments/get", object), Answered(outsiderReads));
  }
  // Empty content is turned down by the service, and since that is not a permission error it comes
  // out as 500. A body that can't be parsed fails earlier, while binding, and gives 400.
  EXPECT_THAT(editor.Post("/api/comments/create", On("dashboard", open.Uid, R"("content":"")")),
              Answered(500, R"({"message":"internal error"})"));
  EXPECT_THAT(editor.Post("/api/comments/get", "junk"), Answered(400, R"({"message":"bad request data"})"));
}

TEST_P(CommentsAPITest, SubscribersHearOfANewComment) {
  // Keeps the last message and then reports a failure. Create must still succeed, so a comment
  // doesn't depend on its announcement being delivered.
  struct Recorder final : live::Publisher {
    Result<> Publish(int64_t orgID, std::string_view channel, std::string_view data) override {
      Heard = text::Format("%d %s %s", orgID, channel, data);
      return errors::New("nobody listens");
    }
    std::string Heard;
  } live;
  const auto permissions = comments::NewPermissionChecker({.Features = *graph.Toggles,
                                                           .AccessControl = *graph.AccessControl,
                                                           .Guardians = *graph.Guardians,
                                                           .Dashboards = *graph.Dashboards,
                                                           .Annotations = *graph.Annotations});
  const auto service = comments::ProvideService({.DB = *graph.SQLStore,
                                                 .Cfg = *graph.Cfg,
                                                 .Clock = console.Clock,
                                                 .Permissions = *permissions,
                                                 .Users = *graph.Users,
                                                 .Live = &live});
  user::SignedInUser key = console.Identity(edna);
  // Clearing the ID makes this an identity with the editor's rights but no user behind it. The
  // published comment then has userId 0 and no user object, which the exact string comparison
  // below would reveal.
  key.UserID = 0;
  EXPECT_OK(service->Create(ctx, 1, key, {"dashboard", open.Uid, "hi"}));
  EXPECT_EQ(live.Heard, text::Format(R"(1 zephrin/comment/dashboard/%s {"event":"commentCreated","commentCreated":)"
                                     R"({"id":1,"userId":0,"content":"hi","created":%d}})",
                                     open.Uid, console.Clock.Now().Unix()));
}

// Even an admin is refused while the toggles are off. No dashboard is saved here, yet the answer
// is 403 and not the 500 that an unknown dashboard gets when they are on.
TEST(CommentsAPI, AreClosedWithoutTheirToggles) {
  testkit::Console console;
  Caller admin = console.As(console.Admin());
  for (const char* type : {"dashboard", "annotation"}) {
    const std::string object = text::Format(R"({"objectType":"%s","objectId":"1","content":"a"})", type);
    EXPECT_THAT(admin.Post("/api/comments/get", object), Answered(403, Denied));
    EXPECT_THAT(admin.Post("/api/comments/create", object), Answered(403, Denied));
  }
}

}  // namespace
}  // namespace lumeris::api
