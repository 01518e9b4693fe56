/*
 * Calls the library panel service directly, with no HTTP between, on the databases that the
 * fixture runs on. The dashboards are built in memory by `With` and never stored; their id, 7, is
 * just the key under which the library elements service keeps connections, which `Used` reads
 * back. The odd cases of `Panels` go through loading and cleaning, so the two expected results can
 * be compared entry by entry. The other tests cover bad headers, imports, names at the length
 * limit and imports that race.
 */
#include "pkg/services/librarypanels/librarypanelsimpl/service.h"

#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/libraryelements/libraryelements.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::librarypanels {
namespace {

using testing::ElementsAre;

simplejson::Json Parsed(std::string_view text) {
  return MUST(simplejson::NewJson(text));
}

class LibraryPanelsTest : public testkit::ConsoleTest {
 protected:
  static models::Dashboard With(const std::string& panels, int64_t id = 7) {
    return {.Id = id, .Data = Parsed(R"({"panels":)" + panels + "}")};
  }

  // The name is derived from the uid, `The load` for `load`, and no folder is given, so the
  // element lies in `General`.
  void Add(const std::string& uid, int64_t kind, const std::string& model) {
    MUST(elements.CreateElement(ctx, admin, {.Name = "The " + uid, .Model = {model}, .Kind = kind, .UID = uid}));
  }

  std::vector<std::string> Used(int64_t dashboardID = 7) {
    std::vector<std::string> uids;
    for (const auto& [uid, element] : MUST(elements.GetElementsForDashboard(ctx, dashboardID))) {
      uids.push_back(uid);
    }
    return uids;
  }

  libraryelements::Service& elements = *console.Services().LibraryElements;
  Service& panels = *console.Services().LibraryPanels;
  const user::SignedInUser admin = console.Identity(console.Admin());
};
ON_ALL_DATABASES(LibraryPanelsTest);

// By index: 0 has no library panel, 1 isn't even an object, 2 is complete, 3 lacks id and
// position, 4 is a row whose own empty header must not count, 5 has an id and a position of the
// wrong type, and 6 points to a variable.
constexpr std::string_view Panels = R"([
    {"title":"own","libraryPanel":null}, 3,
    {"id":4,"gridPos":{"x":1},"title":"old","libraryPanel":{"uid":"load","name":"old"}},
    {"libraryPanel":{"uid":"load"}},
    {"type":"row","libraryPanel":{},"panels":[{"id":5,"libraryPanel":{"uid":"load"}}]},
    {"id":"6","gridPos":7,"title":"kept","libraryPanel":{"uid":"lone","name":"old"}},
    {"title":"kept","libraryPanel":{"uid":"city","name":"old"}}])";

TEST_P(LibraryPanelsTest, ADashboardIsStoredWithReferencesAndReadWithPanels) {
  Add("load", libraryelements::PanelElement, R"({"type":"graph","id":99,"gridPos":{"x":99}})");
  Add("city", libraryelements::VariableElement, R"({"type":"query"})");
  Add("lone", libraryelements::PanelElement, "{}");
  // `lone` exists but isn't connected, so loading has to treat it like a missing one.
  MUST(elements.ConnectElementsToDashboard(ctx, admin, {"load", "city"}, 7));

  models::Dashboard read = With(std::string(Panels));
  MUST(panels.LoadLibraryPanelsForDashboard(ctx, read));
  const json::Value loaded = read.Data.Interface()["panels"];
  const json::Value header = loaded.At(2)["libraryPanel"];
  EXPECT_EQ(header["name"], json::Value("The load"));
  EXPECT_EQ(header["version"], json::Value(1));
  EXPECT_EQ(header["meta"]["folderName"], json::Value("General"));
  EXPECT_EQ(header["meta"]["createdBy"]["name"], json::Value("admin"));
  // `loaded` shares its data with `read`, so this takes the metadata, checked in part above, out
  // of the comparison below.
  for (const json::Value& panel : {loaded.At(2), loaded.At(3), loaded.At(4)["panels"].At(0)}) {
    panel.Get("libraryPanel").Erase("meta");
  }
  const auto load = [](const std::string& place) {
    return R"({"description":"","type":"graph","libraryPanel":{"uid":"load","name":"The load","type":"graph",
        "description":"","version":1},)" +
           place + "}";
  };
  // The panel without id gets 0, and so does `lone`, whose "6" isn't an integer and whose position
  // 7 is dropped.
  EXPECT_EQ(read.Data, With(R"([{"title":"own","libraryPanel":null}, 3,)" + load(R"("id":4,"gridPos":{"x":1})") + "," +
                            load(R"("id":0)") + R"(,{"type":"row","libraryPanel":{},"panels":[)" + load(R"("id":5)") +
                            R"(]},{"id":0,"title":"kept","libraryPanel":{"uid":"lone"}},
                               {"title":"kept","libraryPanel":{"uid":"city","name":"old"}}])")
                           .Data);

  models::Dashboard saved = With(std::string(Panels));
  MUST(panels.CleanLibraryPanelsForDashboard(saved));
  // Where there is no integer id the index takes its place: 3 for the second `load`, 5 for `lone`,
  // 6 for `city`.
  EXPECT_EQ(saved.Data, With(R"([{"title":"own","libraryPanel":null}, 3,
      {"id":4,"gridPos":{"x":1},"libraryPanel":{"uid":"load"}}, {"id":3,"gridPos":null,"libraryPanel":{"uid":"load"}},
      {"type":"row","libraryPanel":{},"panels":[{"id":5,"gridPos":null,"libraryPanel":{"uid":"load"}}]},
      {"id":5,"gridPos":null,"libraryPanel":{"uid":"lone"}}, {"id":6,"gridPos":null,"libraryPanel":{"uid":"city"}}])")
                            .Data);

  MUST(panels.ConnectLibraryPanelsForDashboard(ctx, admin, saved));
  EXPECT_THAT(Used(), ElementsAre("city", "load", "lone"));
}

TEST_P(LibraryPanelsTest, PanelsWithoutAUIDAreRefused) {
  Add("load", libraryelements::PanelElement, "{}");
  // Were the header accepted, loading would find an element. The connection is also there to show
  // that a refused connect leaves it alone.
  MUST(elements.ConnectElementsToDashboard(ctx, admin, {"load"}, 7));
  for (const std::string header : {"{}", R"({"uid":""})", R"({"uid":5})", "[]", R"("load")", "1"}) {
    models::Dashboard dashboard = With(R"([{"type":"row","panels":[{"libraryPanel":)" + header + "}]}]");
    EXPECT_FAILS(panels.LoadLibraryPanelsForDashboard(ctx, dashboard), ErrPanelHeaderNoUID) << header;
    EXPECT_FAILS(panels.CleanLibraryPanelsForDashboard(dashboard), ErrPanelHeaderNoUID) << header;
    EXPECT_FAILS(panels.ConnectLibraryPanelsForDashboard(ctx, admin, dashboard), ErrPanelHeaderNoUID) << header;
    EXPECT_FAILS(panels.ImportLibraryPanelsForDashboard(ctx, admin, {}, dashboard), ErrPanelHeaderNoUID) << header;
  }
  EXPECT_THAT(Used(), ElementsAre("load"));
  // Whatever isn't a list counts as an empty one and is left unchanged.
  for (const std::string list : {"null", "{}", "5", R"("x")", "[]"}) {
    models::Dashboard dashboard = With(list);
    MUST(panels.CleanLibraryPanelsForDashboard(dashboard));
    EXPECT_EQ(dashboard.Data, With(list).Data);
  }
}

TEST_P(LibraryPanelsTest, AnImportMakesOnlyWhatIsMissing) {
  Add("load", libraryelements::PanelElement, R"({"type":"graph"})");
  // `load` exists already and must keep its type, `disk` is new, and `none` has a definition
  // without a model.
  const simplejson::Json definitions =
      Parsed(R"({"load":{"model":{"type":"other"}},"disk":{"model":{"type":"stat"}},"none":{}})");
  const auto import = [&](const std::string& list) {
    return panels.ImportLibraryPanelsForDashboard(ctx, admin, definitions, With(list));
  };
  // The second `disk` needs no name, as the first one has created the element by then.
  MUST(import(R"([{"libraryPanel":{"uid":"load"}},
      {"type":"row","panels":[{"libraryPanel":{"uid":"disk","name":"Disk"}}, {"libraryPanel":{"uid":"disk"}}]}])"));
  EXPECT_EQ(MUST(elements.GetElement(ctx, admin, "load")).Type, "graph");
  const libraryelements::LibraryElementDTO disk = MUST(elements.GetElement(ctx, admin, "disk"));
  EXPECT_EQ(disk.Name, "Disk");
  EXPECT_EQ(disk.Model.Text, R"({"description":"","libraryPanel":{"uid":"disk"},"type":"stat"})");
  EXPECT_FAILS(import(R"([{"libraryPanel":{"uid":"none"}}])"), ErrPanelHeaderNoName);
  EXPECT_FAILS(import(R"([{"libraryPanel":{"uid":"none","name":"None"}}])"), testing::HasSubstr("must be an object"));
  // Without a definition a uid is passed over, with a name or not.
  MUST(import(R"([{"libraryPanel":{"uid":"gone"}},{"libraryPanel":{"uid":"gone","name":"Didn't come along"}}])"));
  EXPECT_FAILS(elements.GetElement(ctx, admin, "gone"), libraryelements::ErrElementNotFound);
}

TEST_P(LibraryPanelsTest, ANameFitsItsColumn) {
  // The letter takes two bytes in UTF-8, so a limit of 150 has to count characters: the name has
  // 300 bytes.
  const std::string longest = text::Repeat("щ", 150);
  const auto add = [&](const std::string& name) {
    return elements.CreateElement(ctx, admin, {.Name = name, .Model = {"{}"}, .Kind = libraryelements::PanelElement});
  };
  const libraryelements::LibraryElementDTO made = MUST(add(longest));
  const auto rename = [&](const std::string& name) {
    return elements.PatchLibraryElement(ctx, admin, {.Name = name, .Kind = made.Kind, .Version = 1}, made.UID);
  };
  // SQLite doesn't enforce the length of a text column. The endings 1 and 2 keep the two names
  // apart, so that neither fails as a duplicate.
  if (GetParam() == migrator::SQLite) {
    EXPECT_OK(add(longest + "1"));
    EXPECT_OK(rename(longest + "2"));
  } else {
    EXPECT_FAILS(add(longest + "1"), libraryelements::ErrElementNameTooLong);
    EXPECT_FAILS(rename(longest + "2"), libraryelements::ErrElementNameTooLong);
  }
}

TEST_P(LibraryPanelsTest, SimultaneousImportsShareWhatTheyBring) {
  // Two imports may both find `disk` missing and try to create it; the one that comes second must
  // not fail for that.
  const auto import = [&](const Context& transaction) {
    return panels.ImportLibraryPanelsForDashboard(transaction, admin, Parsed(R"({"disk":{"model":{}}})"),
                                                  With(R"([{"libraryPanel":{"uid":"disk","name":"Disk"}}])"));
  };
  db::DB& db = *console.Services().SQLStore;
  EXPECT_OK(sqlstore::testkit::Race(db, import, [&] { return db.InTransaction(ctx, import); }));
}

}  // namespace
}  // namespace lumeris::librarypanels
