/*
 * Drives a running server through its HTTP interface to check that dashboards and the library
 * panels in them stay in step, with access control and without. The fixture has an editor to save
 * and a viewer to read back; the tests take the admin for folders and deletions. They go from one
 * panel that changes in several dashboards, to a save that is refused as a whole, to saves and
 * moves that run at the same time.
 */
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/both_accesses.h"

namespace lumeris::librarypanels {
namespace {

using testkit::Answer;
using testkit::Answered;
using testkit::Caller;

class DashboardsWithLibraryPanelsTest : public testkit::BothAccessesTest {
 protected:
  // The panel goes into the folder `shop`, which has to exist by then. The model is pasted in as
  // raw JSON, and the brace that closes the element follows in the request.
  void SaveElement(std::string_view model) {
    const std::string element =
        text::Concat(R"({"name":"Load","uid":"load","kind":1,"folderUid":"shop","model":)", model);
    ASSERT_THAT(editor.Post("/api/library-elements", element + "}"), Answered(200));
  }

  // The uid serves as title too, and `overwrite` lets a test save the same dashboard again.
  // `panels` is the inside of the list: an empty string gives a dashboard without panels.
  void SaveDashboard(const std::string& uid, const std::string& panels) {
    const std::string dashboard =
        text::Format(R"({"dashboard":{"uid":"%s","title":"%s","panels":[%s]},"overwrite":true})", uid, uid, panels);
    ASSERT_THAT(editor.Post("/api/dashboards/db", dashboard), Answered(200));
  }

  Caller editor = console.As(console.NewUser("edna", "Editor"));
  Caller viewer = console.As(console.NewUser("vera"));
};
WITH_AND_WITHOUT_ACCESS_CONTROL(DashboardsWithLibraryPanelsTest);

TEST_P(DashboardsWithLibraryPanelsTest, AChangedPanelShowsInAllThatUseIt) {
  ASSERT_THAT(console.As(console.Admin()).Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));
  SaveElement(R"({"type":"graph","title":"Load"})");
  // The title differs from that of the library panel, so the answer shows whose title wins, while
  // id and position must stay the dashboard's own.
  const std::string panel =
      R"({"id":4,"gridPos":{"x":1},"type":"graph","title":"stale","libraryPanel":{"uid":"load"}})";
  SaveDashboard("a", panel);
  SaveDashboard("b", R"({"type":"row","panels":[)" + panel + "]}");
  SaveDashboard("c", R"({"title":"own"})");
  EXPECT_THAT(viewer.Get("/api/dashboards/uid/a"), Answered(200, R"({"dashboard":{"panels":[
      {"id":4,"gridPos":{"x":1},"title":"Load","libraryPanel":{"uid":"load","name":"Load","version":1}}]}})"));

  ASSERT_THAT(
      editor.Patch("/api/library-elements/load", R"({"kind":1,"version":1,"model":{"title":"Now","type":"stat"}})"),
      Answered(200, R"({"result":{"meta":{"connectedDashboards":2}}})"));
  const std::string changed =
      R"({"id":4,"gridPos":{"x":1},"type":"stat","title":"Now","libraryPanel":{"uid":"load","version":2}})";
  EXPECT_THAT(viewer.Get("/api/dashboards/uid/a"),
              Answered(200, text::Format(R"({"dashboard":{"panels":[%s]}})", changed)));
  EXPECT_THAT(viewer.Get("/api/dashboards/uid/b"),
              Answered(200, text::Format(R"({"dashboard":{"panels":[{"type":"row","panels":[%s]}]}})", changed)));
  EXPECT_THAT(viewer.Get("/api/dashboards/uid/c"), Answered(200, R"({"dashboard":{"panels":[{"title":"own"}]}})"));

  Caller admin = console.As(console.Admin());
  // Without panels, `a` loses its connection, but `b` still has one, and that keeps the folder
  // from being deleted.
  SaveDashboard("a", "");
  EXPECT_THAT(admin.Delete("/api/folders/shop"), Answered(403));
  EXPECT_THAT(admin.Delete("/api/dashboards/uid/b"), Answered(200));
  EXPECT_THAT(viewer.Get("/api/library-elements/load"),
              Answered(200, R"({"result":{"meta":{"connectedDashboards":0}}})"));
  // With no dashboard connected any more, the folder can go, and the panel in it goes along.
  EXPECT_THAT(admin.Delete("/api/folders/shop"), Answered(200));
  EXPECT_THAT(viewer.Get("/api/library-elements/load"), Answered(404));
}

TEST_P(DashboardsWithLibraryPanelsTest, ADashboardIsSavedWithItsPanelsOrNotAtAll) {
  Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/folders", R"({"uid":"vault","title":"Vault"})"), Answered(200));
  ASSERT_THAT(admin.Post("/api/folders/vault/permissions", R"({"items":[]})"), Answered(200));
  ASSERT_THAT(admin.Post("/api/library-elements",
                         R"({"name":"Load","uid":"load","kind":1,"folderUid":"vault","model":{"type":"graph"}})"),
              Answered(200));
  const auto save = [](Caller& caller, const std::string& uid, const std::string& title) {
    return caller.Post("/api/dashboards/db",
                       text::Format(R"({"dashboard":{"uid":"%s","title":"%s","panels":[{"libraryPanel":{"uid":"load"}},
                           {"libraryPanel":{"uid":"gone"}}]},"overwrite":true})",
                                    uid, title));
  };
  const auto count = [&](int dashboards) {
    return Answered(200, text::Format(R"({"result":{"meta":{"connectedDashboards":%d}}})", dashboards));
  };
  ASSERT_THAT(save(admin, "a", "A"), Answered(200));

  // `b` would be a new user of the panel, so it is refused, and neither the dashboard nor a
  // connection may be left behind: the count stays 1.
  EXPECT_THAT(save(editor, "b", "B"), Answered(403, R"({"message":"access denied to folder"})"));
  EXPECT_THAT(editor.Get("/api/dashboards/uid/b"), Answered(404));
  EXPECT_THAT(admin.Get("/api/library-elements/load"), count(1));
  // A library panel that is in the dashboard already keeps nobody from saving it.
  EXPECT_THAT(save(editor, "a", "New"), Answered(200));
  EXPECT_THAT(admin.Get("/api/library-elements/load"), count(1));
  // The editor gets the panel's content although its folder is closed to him, as the dashboard has
  // it already.
  EXPECT_THAT(editor.Get("/api/dashboards/uid/a"),
              Answered(200, R"({"dashboard":{"title":"New","panels":[{"type":"graph"},{}]}})"));
}

TEST_P(DashboardsWithLibraryPanelsTest, PanelsAndDashboardsMoveAtTheSameTime) {
  ASSERT_THAT(console.As(console.Admin()).Post("/api/folders", R"({"uid":"shop","title":"Shop"})"), Answered(200));
  SaveElement("{}");
  const auto folder = [](int round) { return round % 2 == 0 ? "" : "shop"; };
  constexpr int Rounds = 8;
  tasks::Group changes;
  const auto change = [&](const std::function<Answer(Caller&, int)>& work) {
    // The task takes its own copies of the caller and of `work`, which is a temporary at the call
    // and may be gone before the task runs.
    changes.Start([=, caller = editor](const Context&) mutable -> Result<> {
      for (int round = 1; round <= Rounds; ++round) {
        const Answer answer = work(caller, round);
        if (answer.Status != 200) {
          return errors::New(answer.Body);
        }
      }
      return {};
    });
  };
  for (const std::string uid : {"a", "b", "c", "d", "e", "f"}) {
    change([=](Caller& caller, int round) {
      return caller.Post(
          "/api/dashboards/db",
          text::Format(R"({"dashboard":{"uid":"%s","title":"%s","panels":[{"libraryPanel":{"uid":"load"}}]},
                             "folderUid":"%s","overwrite":true})",
                       uid, uid, folder(round)));
    });
  }
  // Moves the panel against the dashboards: round 1 sends version 1 and no folder, round 2 version
  // 2 and `shop`. A patch raises the version by one, and no other task patches, so the round is
  // also the current version.
  change([=](Caller& caller, int round) {
    return caller.Patch("/api/library-elements/load",
                        text::Format(R"({"kind":1,"version":%d,"folderUid":"%s"})", round, folder(round + 1)));
  });
  MUST(changes.Wait());
}

}  // namespace
}  // namespace lumeris::librarypanels
