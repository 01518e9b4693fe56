/*
 * Drives the library element routes on a running test server, each test once with access control
 * and once without. The fixture supplies an open and a closed folder, and callers with different
 * rights. What clients see is checked through HTTP, while connections to dashboards and the
 * clean-up of folders, which have no route here, go straight to the service. Several tests start
 * simultaneous writes to show that versions, connections and folders stay consistent.
 */
#include "base/tasks/group.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/libraryelements/libraryelements.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::libraryelements::api {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

const std::string Root = "/api/library-elements/";

// The members below the methods are initialised in their order: `identity` first, since it creates
// the folders, then the folders and the callers. The constructor's body runs after them all, so
// the closed folder already exists when its permissions are set.
class LibraryElementsAPITest : public testkit::BothAccessesTest {
 protected:
  LibraryElementsAPITest() {
    // Gives the closed folder a list with editors alone. That shuts out the viewer, while the
    // admin still gets in without being listed.
    dashboards::testkit::SetPermissions(graph, Row(closed.Uid),
                                        {{.Role = roletype::RoleEditor, .Permission = models::PermissionType::Edit}});
  }

  models::Dashboard Row(const std::string& uid) {
    // Also fetches folders, which are stored as dashboards; permissions are set on such a row.
    return MUST(graph.Dashboards->GetDashboard(ctx, {.Uid = uid, .OrgId = testkit::MainOrgID}));
  }

  models::Folder NewFolder(const std::string& title, const std::string& uid) {
    return MUST(graph.Folders->CreateFolder(ctx, identity, testkit::MainOrgID, title, uid));
  }

  models::Dashboard NewDashboard(const std::string& title, int64_t folderID = 0) {
    dashboards::SaveDashboardDTO dto{
        .OrgId = testkit::MainOrgID, .User = &identity, .Dashboard = models::NewDashboard(title)};
    // Folder id 0 leaves the dashboard outside all folders.
    dto.Dashboard.FolderId = folderID;
    return MUST(graph.Dashboards->SaveDashboard(ctx, dto, true));
  }

  /// A panel whose uid is its name.
  static Answer New(Caller& caller, const std::string& name, const std::string& folderUID = "",
                    const std::string& more = R"("model":{})") {
    // `more` comes last in the object on purpose: a key repeated there overrides the earlier one.
    // With `"name":"a"` or `"kind":2` in it, a test gets an element whose name isn't its uid or
    // whose kind isn't 1.
    return caller.Post(
        Root, text::Format(R"({"name":"%s","uid":"%s","folderUid":"%s","kind":1,%s})", name, name, folderUID, more));
  }

  /// The names that a search finds, and then the total count.
  static std::vector<std::string> Found(Caller& caller, const std::string& query) {
    const json::Value result = caller.Get(Root + query).Json()["result"];
    std::vector<std::string> names;
    for (const json::Value& element : result["elements"].Items()) {
      names.emplace_back(*element["name"].AsString());
    }
    // The total is counted over all pages, so it can exceed the number of names before it: page 2
    // of two per page gives {"b1", "a2", "4"}.
    names.push_back(result["totalCount"].NumberText());
    return names;
  }

  // Replaces the dashboard's connections with those listed, rather than adding to them.
  Result<> Connect(const std::vector<std::string>& uids, int64_t dashboardID) {
    return graph.LibraryElements->ConnectElementsToDashboard(ctx, identity, uids, dashboardID);
  }

  // The admin as the service sees him, for direct calls; `admin` below is the same user as an HTTP
  // client.
  const user::SignedInUser identity = console.Identity(console.Admin());
  const models::Folder open = NewFolder("Open", "open");
  const models::Folder closed = NewFolder("Closed", "closed");
  Caller admin = console.As(console.Admin());
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller viewer = console.As(console.NewUser("vera"));
  // An admin too, but of another organisation, so his role must not help him here.
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(LibraryElementsAPITest);

TEST_P(LibraryElementsAPITest, KeepsElementsInLineWithTheirModels) {
  // The folder is given by id here, and the answer must still name its uid and title. Type and
  // description aren't sent as fields of their own: the service takes them from the model.
  const Answer made = editor.Post(Root, text::Format(R"({"name":"Load","kind":1,"folderId":%d,"uid":"load","model":
      {"type":"graph","z":1.50,"a":"<","panels":[null]}})",
                                                     open.Id));
  EXPECT_THAT(made, Answered(200, R"({"result":{"name":"Load","kind":1,"type":"graph","description":"","version":1,
      "folderUid":"open","meta":{"folderName":"Open","folderUid":"open","connectedDashboards":0,
      "createdBy":{"name":"edna"},"updatedBy":{"name":"edna"}}}})"));
  // The raw text is checked because the form of the stored model matters: keys are sorted, 1.50
  // becomes 1.5, "<" is escaped, the null in the array survives, and the missing description is
  // added as "".
  EXPECT_THAT(made.Body, testing::HasSubstr(R"("model":{"a":"\u003c","description":"","panels":[null],"type":"graph",)"
                                            R"("z":1.5},"version":1)"));

  console.Clock.Advance(1min);
  // No name and no folder are sent, so both stay. The new model brings its type and description
  // with it, and the version goes from 1 to 2. The creator remains edna although the admin made
  // the change.
  EXPECT_THAT(admin.Patch(Root + "load", R"({"kind":1,"version":1,"model":{"type":"stat","description":"Now"}})"),
              Answered(200, R"({"result":{"name":"Load","type":"stat","description":"Now","version":2,
                  "folderUid":"open","meta":{"createdBy":{"name":"edna"},"updatedBy":{"name":"admin"}}}})"));
  // Renames, changes the uid and moves the element out of its folder in one patch. It must send
  // version 2, which the patch before has produced.
  EXPECT_THAT(editor.Patch(Root + "load", R"({"kind":1,"version":2,"name":"Use","uid":"use","folderId":0})"),
              Answered(200, R"({"result":{"uid":"use","folderId":0,"folderUid":"","meta":{"folderName":""}}})"));
  EXPECT_THAT(editor.Get(Root + "load"), Answered(404, R"({"message":"library element could not be found"})"));
  // The patch without a model kept the old one. For an element outside all folders a read says
  // "General", while the answer to the write above has an empty folder name, as Changed looks up
  // no folder for id 0.
  EXPECT_THAT(viewer.Get(Root + "use"), Answered(200, R"({"result":{"name":"Use","type":"stat","description":"Now",
      "version":3,"folderUid":"","model":{"type":"stat","description":"Now"},"meta":{"folderName":"General"}}})"));

  // For kind 2 the element's name overrules the one in the model: "town" becomes "city".
  EXPECT_THAT(editor.Post(Root, R"({"name":"city","kind":2,"model":{"name":"town","type":"query"}})"),
              Answered(200, R"({"result":{"kind":2,"model":{"name":"city","type":"query"}}})"));
  EXPECT_THAT(viewer.Get(Root + "name/city"), Answered(200, R"({"result":[{"name":"city","type":"query"}]})"));
}

TEST_P(LibraryElementsAPITest, RefusesWhatCanNotBeKept) {
  ASSERT_THAT(New(editor, "a"), Answered(200));
  ASSERT_THAT(New(editor, "b"), Answered(200));
  // The name "a" is accepted a second time because this element lies in another folder; its uid
  // has to differ all the same.
  ASSERT_THAT(New(editor, "a2", "open", R"("name":"a","model":{})"), Answered(200));
  // The requests fail at different stages. Those that can't be bound, for example without kind or
  // version, give 400. A bad kind or model is refused by the service with an error that has no
  // status of its own, hence 500. The uid of 41 letters is one past the limit. An unknown folder
  // gives 404 by id but 400 by uid, because the uid is looked up before the service is called.
  const struct {
    std::string method;
    std::string path;
    std::string body;
    int status;
    std::string message;
  } cases[] = {
      {"POST", "", "[]", 400, "bad request data"},
      {"POST", "", R"({"name":"x","model":{}})", 400, "bad request data"},
      {"POST", "", R"({"name":"x","kind":3,"model":{}})", 500, "Failed to create library element"},
      {"POST", "", R"({"name":"x","kind":1})", 500, "Failed to create library element"},
      {"POST", "", R"({"name":"x","kind":1,"model":null})", 500, "Failed to create library element"},
      {"POST", "", R"({"name":"x","kind":1,"model":[]})", 500, "Failed to create library element"},
      {"POST", "", R"({"name":"x","kind":1,"model":{"type":null}})", 500, "Failed to create library element"},
      {"POST", "", R"({"name":"x","kind":1,"model":{"description":1}})", 500, "Failed to create library element"},
      {"POST", "", R"({"name":"x","kind":1,"model":{},"uid":"a.b"})", 400, "uid contains illegal characters"},
      {"POST", "", text::Format(R"({"name":"x","kind":1,"model":{},"uid":"%s"})", std::string(41, 'x')), 400,
       "uid too long, max 40 characters"},
      {"POST", "", R"({"name":"x","kind":1,"model":{},"folderId":999})", 404, "folder not found"},
      {"POST", "", R"({"name":"x","kind":1,"model":{},"folderUid":"none"})", 400, "failed to get folder"},
      {"POST", "", R"({"name":"a","kind":1,"model":{}})", 400, "library element with that name or UID already exists"},
      {"POST", "", R"({"name":"x","kind":1,"model":{},"uid":"a"})", 400,
       "library element with that name or UID already exists"},
      {"PATCH", "a", R"({"kind":1})", 400, "bad request data"},
      {"PATCH", "a", R"({"kind":1,"version":2})", 412, "the library element has been changed by someone else"},
      {"PATCH", "a", R"({"kind":1,"version":1,"uid":"b"})", 400,
       "library element with that name or UID already exists"},
      {"PATCH", "a", R"({"kind":1,"version":1,"name":"b"})", 400,
       "library element with that name or UID already exists"},
      {"PATCH", "a", R"({"kind":1,"version":1,"uid":"a/b"})", 400, "uid contains illegal characters"},
      {"PATCH", "a", R"({"kind":1,"version":1,"model":null})", 500, "Failed to update library element"},
      {"PATCH", "none", R"({"kind":1,"version":1})", 404, "library element could not be found"},
      {"DELETE", "none", "", 404, "library element could not be found"},
      {"GET", "none/connections/", "", 404, "library element could not be found"},
      {"GET", "name/none", "", 404, "library element could not be found"},
      {"GET", "?folderFilter=0,x", "", 500, "Failed to get library elements"},
  };
  for (const auto& request : cases) {
    EXPECT_THAT(editor.Do(request.method, Root + request.path, request.body),
                Answered(request.status, text::Format(R"({"message":"%s"})", request.message)))
        << request.method << " " << request.path << " " << request.body;
  }
  // None of the refused requests has left a trace: the version is still 1 and there are still
  // three elements.
  EXPECT_THAT(editor.Get(Root + "a"), Answered(200, R"({"result":{"name":"a","version":1}})"));
  EXPECT_THAT(Found(editor, ""), ElementsAre("a", "a", "b", "3"));
}

TEST_P(LibraryElementsAPITest, FoldersDecideWhoSeesAndChangesWhat) {
  ASSERT_THAT(New(editor, "general"), Answered(200));
  ASSERT_THAT(New(editor, "shown", "open"), Answered(200));
  ASSERT_THAT(New(editor, "hidden", "closed"), Answered(200));
  ASSERT_THAT(New(outsider, "foreign"), Answered(200));

  // The statuses stand in the order of the loop below: general, shown, hidden, foreign. The order
  // of the cases matters as well: the editor's patches raise the three elements to version 2, so
  // the admin, who still sends version 1, gets 412 instead of 200. That proves he passed the check
  // of his rights.
  const struct {
    Caller& caller;
    std::vector<std::string> found;
    std::vector<int> read;  ///< The statuses for each of the four elements.
    std::vector<int> patched;
  } cases[] = {
      {viewer, {"general", "shown", "3"}, {200, 200, 404, 404}, {403, 403, 403, 404}},
      {outsider, {"foreign", "1"}, {404, 404, 404, 200}, {404, 404, 404, 200}},
      {editor, {"general", "hidden", "shown", "3"}, {200, 200, 200, 404}, {200, 200, 200, 404}},
      {admin, {"general", "hidden", "shown", "3"}, {200, 200, 200, 404}, {412, 412, 412, 404}},
  };
  for (const auto& its : cases) {
    EXPECT_EQ(Found(its.caller, ""), its.found);
    // Not alphabetical, unlike the names in `found`; `i` picks the status that belongs to the uid.
    for (size_t i = 0; const std::string uid : {"general", "shown", "hidden", "foreign"}) {
      EXPECT_EQ(its.caller.Get(Root + uid).Status, its.read[i]) << uid;
      EXPECT_EQ(its.caller.Get(Root + "name/" + uid).Status, its.read[i]) << uid;
      EXPECT_EQ(its.caller.Patch(Root + uid, R"({"kind":1,"version":1})").Status, its.patched[i]) << uid;
      // Deletion is tried only where the patch was refused with 403 or 404, and must be refused in
      // the same way. After a 200 or 412 the user has the right to delete, and the element would
      // be missing for the cases that follow.
      if (its.patched[i] > 400 && its.patched[i] != 412) {
        EXPECT_EQ(its.caller.Delete(Root + uid).Status, its.patched[i]) << uid;
      }
      ++i;
    }
  }
  // The viewer may see the general and the open folder but not write there, which gives 403. The
  // closed one is hidden from him, so the lookup of its uid already fails, with 400.
  EXPECT_THAT(New(viewer, "x"), Answered(403, R"({"message":"access denied to folder"})"));
  EXPECT_THAT(New(viewer, "x", "open"), Answered(403, R"({"message":"access denied to folder"})"));
  EXPECT_THAT(New(viewer, "x", "closed"), Answered(400, R"({"message":"failed to get folder"})"));
  // Not signed in, so the guard of the routes answers before any handler.
  Caller stranger = console.Stranger();
  EXPECT_THAT(stranger.Get(Root), Answered(401));

  // A move needs the right on both folders.
  dashboards::testkit::SetPermissions(graph, Row(closed.Uid), {});
  console.Clock.Advance(1min);  // Permissions are remembered for a while.
  // The editor may still change the open folder, where the element lies, but no longer the closed
  // one, where it should go. Version 2 is current since his patch in the loop, so the refusal
  // isn't about the version.
  EXPECT_THAT(editor.Patch(Root + "shown", text::Format(R"({"kind":1,"version":2,"folderId":%d})", closed.Id)),
              Answered(403));
  // The other direction: the target is fine, but the folder that the element would leave is now
  // closed to him.
  EXPECT_THAT(editor.Patch(Root + "hidden", R"({"kind":1,"version":2,"folderUid":""})"), Answered(403));
  // The admin can make the move although the folder's list is empty.
  EXPECT_THAT(admin.Patch(Root + "hidden", R"({"kind":1,"version":2,"folderUid":"open"})"),
              Answered(200, R"({"result":{"folderUid":"open"}})"));
}

TEST_P(LibraryElementsAPITest, Searches) {
  ASSERT_THAT(New(editor, "b1", "", R"("model":{"type":"graph","description":"Load of all"})"), Answered(200));
  ASSERT_THAT(New(editor, "a2", "open", R"("model":{"type":"stat"})"), Answered(200));
  ASSERT_THAT(New(editor, "c3", "closed", R"("model":{"type":"text"})"), Answered(200));
  // The only element of kind 2, through the repeated key.
  ASSERT_THAT(New(editor, "d4", "open", R"("kind":2,"model":{"type":"query"})"), Answered(200));
  const auto folders = [](const std::string& ids) { return "?folderFilter=" + ids; };
  const std::string openID = std::to_string(open.Id);
  // Unknown kinds and sort directions are ignored, which leaves all four in ascending order.
  // Descending they are d4, c3, b1, a2, so the second page of two holds b1 and a2. The highest
  // possible page must yield no names, and no error from computing its offset. A search looks at
  // names and descriptions regardless of case: "load of" finds b1 by its description, "2" finds a2
  // by its name. Type filters aren't trimmed, so " text" after the comma matches nothing. Folder 0
  // selects the elements outside all folders.
  const struct {
    std::string query;
    std::vector<std::string> found;
  } cases[] = {
      {"?kind=7&sortDirection=x", {"a2", "b1", "c3", "d4", "4"}},
      {"?sortDirection=alpha-desc&perPage=2&page=2", {"b1", "a2", "4"}},
      {"?page=9223372036854775807", {"4"}},
      {"?kind=2", {"d4", "1"}},
      {"?searchString=load%20of", {"b1", "1"}},
      {"?searchString=2", {"a2", "1"}},
      {"?typeFilter=stat,text", {"a2", "c3", "2"}},
      {"?typeFilter=stat,%20text", {"a2", "1"}},
      {"?excludeUid=a2", {"b1", "c3", "d4", "3"}},
      {folders("0"), {"b1", "1"}},
      {folders(openID), {"a2", "d4", "2"}},
      {folders(openID + ",0"), {"a2", "b1", "d4", "3"}},
      {folders("999"), {"0"}},
  };
  for (const auto& search : cases) {
    EXPECT_EQ(Found(editor, search.query), search.found) << search.query;
  }
  // Without a match the list is an empty array, not null, and the answer states the defaults for
  // page and page size.
  EXPECT_THAT(editor.Get(Root + "?searchString=none"),
              Answered(200, R"({"result":{"elements":[],"page":1,"perPage":100}})"));
}

TEST_P(LibraryElementsAPITest, OfSimultaneousPatchesOneWins) {
  // Eight patches all start from version 1. The first to be written raises it to 2, which makes
  // the other seven stale.
  ASSERT_THAT(New(editor, "a"), Answered(200));
  std::atomic<int> won = 0;
  std::atomic<int> lost = 0;
  tasks::Group patches;
  for (int i = 0; i < 8; ++i) {
    // Each task gets its own copy of the caller, so that the requests share no client; `mutable`
    // is needed to use the copy.
    patches.Start([&, caller = editor](const Context&) mutable -> Result<> {
      const int status = caller.Patch(Root + "a", R"({"kind":1,"version":1,"name":"b"})").Status;
      (status == 200 ? won : lost) += 1;
      // A status other than 200 or 412 is no legal outcome of the race. It becomes an error of the
      // task, which Wait passes on.
      return status == 200 || status == 412 ? Result<>() : errors::Format("answered %d", status);
    });
  }
  MUST(patches.Wait());
  EXPECT_EQ(won, 1);
  EXPECT_EQ(lost, 7);
  // Version 2, not more, confirms that a single patch was written.
  EXPECT_THAT(editor.Get(Root + "a"), Answered(200, R"({"result":{"version":2}})"));
}

TEST_P(LibraryElementsAPITest, RemembersWhichDashboardsUseThem) {
  for (const std::string name : {"a", "b", "c"}) {
    ASSERT_THAT(New(editor, name), Answered(200));
  }
  const models::Dashboard home = NewDashboard("Home");
  const models::Dashboard secret = NewDashboard("Secret", closed.Id);
  const models::Dashboard gone = NewDashboard("Gone");
  // The uids of the elements that a dashboard uses, in the order in which the service returns
  // them.
  const auto used = [&](int64_t dashboardID) {
    std::vector<std::string> uids;
    for (const auto& [uid, element] : MUST(graph.LibraryElements->GetElementsForDashboard(ctx, dashboardID))) {
      uids.push_back(uid);
    }
    return uids;
  };
  MUST(Connect({"c"}, home.Id));
  // Takes the place of the connection to c. The repeated b counts once, and the result is sorted
  // by uid, not in the order given.
  MUST(Connect({"b", "a", "b"}, home.Id));
  EXPECT_THAT(used(home.Id), ElementsAre("a", "b"));
  // A uid without an element is passed over and doesn't fail the save.
  MUST(Connect({"c", "none"}, home.Id));
  EXPECT_THAT(used(home.Id), ElementsAre("c"));
  // From here a is used by three dashboards, b by Home alone and c by Gone alone. Gone is then
  // deleted, so that the checks below can tell a used element from one whose dashboard no longer
  // exists.
  MUST(Connect({"a", "b"}, home.Id));
  MUST(Connect({"a"}, secret.Id));
  MUST(Connect({"a", "c"}, gone.Id));
  MUST(graph.Dashboards->DeleteDashboard(ctx, gone.Id, gone.OrgId));

  // The count is 3, Gone included, while the list that follows names just the two dashboards that
  // still exist.
  EXPECT_THAT(admin.Get(Root + "a"), Answered(200, R"({"result":{"meta":{"connectedDashboards":3}}})"));
  EXPECT_THAT(admin.Get(Root + "a/connections/"),
              Answered(200, text::Format(R"({"result":[{"kind":1,"connectionId":%d,"connectionUid":"%s",
                  "createdBy":{"name":"admin"}},{"connectionUid":"%s"}]})",
                                         home.Id, home.Uid, secret.Uid)));
  // The Secret dashboard lies in the closed folder, so the viewer learns only of Home.
  EXPECT_THAT(viewer.Get(Root + "a/connections/"),
              Answered(200, text::Format(R"({"result":[{"connectionUid":"%s"}]})", home.Uid)));

  const std::string isUsed = R"({"message":"the library element has connections"})";
  EXPECT_THAT(editor.Delete(Root + "a"), Answered(403, isUsed));
  // Refused like a deletion: under a new uid the dashboards that use the element would no longer
  // find it.
  EXPECT_THAT(editor.Patch(Root + "a", R"({"kind":1,"version":1,"uid":"z"})"), Answered(403, isUsed));
  // Sending the present uid along is no change of it, so the new name goes through although the
  // element is in use.
  EXPECT_THAT(editor.Patch(Root + "a", R"({"kind":1,"version":1,"uid":"a","name":"A"})"), Answered(200));
  // The only dashboard that c was still connected to has been deleted, so its uid may change, and
  // under the new one it can be deleted.
  EXPECT_THAT(editor.Patch(Root + "c", R"({"kind":1,"version":1,"uid":"z"})"), Answered(200));
  EXPECT_THAT(editor.Delete(Root + "z"), Answered(200, R"({"message":"Library element deleted"})"));
  // Clears Home alone: Secret keeps a, while b loses its last user and can be deleted.
  MUST(graph.LibraryElements->DisconnectElementsFromDashboard(ctx, home.Id));
  EXPECT_THAT(used(home.Id), IsEmpty());
  EXPECT_THAT(used(secret.Id), ElementsAre("a"));
  EXPECT_THAT(editor.Delete(Root + "b"), Answered(200));
}

TEST_P(LibraryElementsAPITest, SimultaneousSavesOfDashboardsAllConnect) {
  for (const std::string name : {"a", "b", "c"}) {
    ASSERT_THAT(New(editor, name), Answered(200));
  }
  const int64_t dashboardIDs[] = {NewDashboard("Home").Id, NewDashboard("Sales").Id};
  tasks::Group saves;
  // Twelve saves alternate between the two dashboards. Every third names the elements in another
  // order and leaves out b, so simultaneous saves reach for the same rows in different sequences.
  // None may fail, be it by a deadlock or by a connection that exists twice.
  for (int i = 0; i < 12; ++i) {
    saves.Start([&, i](const Context&) {
      return Connect(i % 3 == 0 ? std::vector<std::string>{"c", "a"} : std::vector<std::string>{"a", "b", "c"},
                     dashboardIDs[i % 2]);
    });
  }
  // Passes on the error of a failed save, which is the real check of this test.
  MUST(saves.Wait());
  for (const int64_t id : dashboardIDs) {
    // A later save must still replace the whole set: exactly two connections remain, whatever the
    // race left behind.
    MUST(Connect({"b", "a"}, id));
    EXPECT_EQ(MUST(graph.LibraryElements->GetElementsForDashboard(ctx, id)).size(), 2);
  }
}

TEST_P(LibraryElementsAPITest, GoWithTheirFolderUnlessTheyAreUsed) {
  ASSERT_THAT(New(editor, "a", "open"), Answered(200));
  ASSERT_THAT(New(editor, "b", "open"), Answered(200));
  ASSERT_THAT(New(editor, "c", "closed"), Answered(200));
  const models::Dashboard home = NewDashboard("Home");
  const models::Dashboard gone = NewDashboard("Gone");
  // Gone is deleted below, so a counts as unused in spite of this connection. That leaves b as the
  // one element in the open folder that blocks its clean-up.
  MUST(Connect({"a"}, gone.Id));
  MUST(Connect({"b", "c"}, home.Id));
  MUST(graph.Dashboards->DeleteDashboard(ctx, gone.Id, gone.OrgId));
  const auto clear = [&](const user::SignedInUser& user, const std::string& uid) {
    return graph.LibraryElements->DeleteLibraryElementsInFolder(ctx, user, uid);
  };
  // A second viewer, for direct calls to the service; the name "vera" is already taken by the
  // fixture.
  const user::SignedInUser vera = console.Identity(console.NewUser("vanda"));

  // One element in use keeps the whole folder: a isn't deleted either, as the search below
  // confirms.
  EXPECT_FAILS(clear(identity, "open"), ErrFolderHasElementsInUse);
  // A dashboard's uid must not pass for that of a folder, although both are stored alike.
  EXPECT_FAILS(clear(identity, home.Uid), dashboards::ErrFolderNotFound);
  EXPECT_FAILS(clear(vera, "open"), dashboards::ErrAccessDeniedToFolder);
  EXPECT_THAT(Found(editor, ""), ElementsAre("a", "b", "c", "3"));
  // Frees b. The connection of c remains, but c lies in the other folder and must not matter.
  MUST(Connect({"c"}, home.Id));
  // The clean-up succeeds inside a transaction that fails afterwards. It must join that
  // transaction through the context it is given; with one of its own the elements would be gone in
  // spite of the rollback.
  const auto clearAndFail = [&](const Context& transaction) -> Result<> {
    TRY(graph.LibraryElements->DeleteLibraryElementsInFolder(transaction, identity, "open"));
    return errors::New("after the clean-up");
  };
  EXPECT_FAILS(graph.SQLStore->InTransaction(ctx, clearAndFail), std::string("after the clean-up"));
  EXPECT_THAT(Found(editor, ""), ElementsAre("a", "b", "c", "3"));
  MUST(clear(identity, "open"));
  // Without the failure a and b go, while c stays with its own folder.
  EXPECT_THAT(Found(editor, ""), ElementsAre("c", "1"));
}

TEST_P(LibraryElementsAPITest, OfSimultaneousSavesOfADashboardTheLastConnects) {
  for (const std::string name : {"a", "b"}) {
    ASSERT_THAT(New(editor, name, "open"), Answered(200));
  }
  const models::Dashboard home = NewDashboard("Home");
  // Takes the context as a parameter, so the same save can run on the one that Race supplies or on
  // the fixture's own.
  const auto connect = [&](const Context& inside, const std::vector<std::string>& uids) {
    return graph.LibraryElements->ConnectElementsToDashboard(inside, identity, uids, home.Id);
  };
  EXPECT_OK(sqlstore::testkit::Race(
      *graph.SQLStore, [&](const Context& inside) { return connect(inside, {"b"}); },
      [&] { return connect(ctx, {"a", "b"}); }));
  // The save of a and b counts: had the one that names only b prevailed, there would be a single
  // connection.
  EXPECT_EQ(MUST(graph.LibraryElements->GetElementsForDashboard(ctx, home.Id)).size(), 2);
}

TEST_P(LibraryElementsAPITest, NeitherLoseNorOutliveTheirFolderBySimultaneousChanges) {
  using sqlstore::testkit::Race;
  ASSERT_THAT(New(editor, "a", "open"), Answered(200));
  const models::Dashboard home = NewDashboard("Home");
  const auto use = [&](const Context& inside) {
    return graph.LibraryElements->ConnectElementsToDashboard(inside, identity, {"a"}, home.Id);
  };
  const auto clear = [&] { return graph.LibraryElements->DeleteLibraryElementsInFolder(ctx, identity, "open"); };
  // The clean-up must notice the connection made at the same time and refuse. Otherwise it would
  // delete an element that the dashboard has just begun to use.
  EXPECT_FAILS(Race(*graph.SQLStore, use, clear), ErrFolderHasElementsInUse);

  // The opposite danger: the folder is deleted while an element is being added to it.
  const auto remove = [&](const Context& inside) {
    return graph.Folders->DeleteFolder(inside, identity, testkit::MainOrgID, "closed", false).Status();
  };
  const auto add = [&] {
    // Names the folder by the id it already knows, so no lookup by uid stands in the way and the
    // service itself has to find that the folder is gone.
    return graph.LibraryElements
        ->CreateElement(ctx, identity, {.FolderID = closed.Id, .Name = "b", .Model = {"{}"}, .Kind = PanelElement})
        .Status();
  };
  // If the creation succeeded, the element would belong to a folder that no longer exists.
  EXPECT_FAILS(Race(*graph.SQLStore, remove, add), dashboards::ErrFolderNotFound);
}

}  // namespace
}  // namespace lumeris::libraryelements::api
