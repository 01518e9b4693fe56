// What becomes of dashboards whose files change, move and vanish. Their stars, permissions and annotations hang on
// their ids, so these tests look at ids.

#include "pkg/services/provisioning/dashboards/dashboards.h"

#include <sys/stat.h>

#include <filesystem>
#include <set>

#include "base/os/file.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/provisioning/utils/folders.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::provisioning::dashboards {
namespace {

using lumeris::dashboards::ErrDashboardNameIndistinct;
using lumeris::testkit::Console;
using lumeris::testkit::LogCapture;
using lumeris::testkit::MainOrgID;
using lumeris::testkit::TempFolder;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::SizeIs;
using testing::UnorderedElementsAre;

// The columns of the dashboard table that the tests compare. `Version` tells whether a dashboard
// was saved again, even when its content looks the same.
struct Row {
  int64_t Id = 0;
  std::string Uid;
  std::string Title;
  int64_t Version = 0;
  int64_t FolderId = 0;
  int64_t OrgId = 0;
};
DESCRIBE(Row, FIELD(Id), FIELD(Uid), FIELD(Title), FIELD(Version), FIELD(FolderId), FIELD(OrgId));

// Each test writes configuration and dashboard files into `folder`, lets a provisioner walk them,
// and compares the rows in the database with those from before. `provisioner` is the one from the
// last `Restart`; `Walk` uses it as it is, so a changed configuration has no effect until the next
// `Restart`.
class ProvisionedDashboardsTest : public lumeris::testkit::ConsoleTest {
 protected:
  using IDs = std::map<std::string, int64_t>;

  // Replaces the whole of a.yaml, so a provider that is left out is gone after the next `Restart`.
  // Other files that a test puts into config/ stay as they are.
  void Configure(const std::string& providers) {
    folder.Write("config/a.yaml", "apiVersion: 1\nproviders:" + providers);
  }

  // Begins with a line break, so that several results can be joined with `+`. An empty `rest` or
  // `options` leaves a comma before the closing brace, which YAML allows in a flow mapping.
  static std::string Provider(const std::string& name, const std::string& path, const std::string& rest = "",
                              const std::string& options = "") {
    return text::Format("\n  - {name: %s, options: {path: %q, %s}, %s}", name, path, options, rest);
  }

  // `rest` goes in right before the closing brace, so it must bring its own comma: title "A" with
  // `,"uid":"a"` gives `{"title":"A","uid":"a"}`.
  std::string Write(const std::string& name, const std::string& title, const std::string& rest = "") {
    return folder.Write(name, text::Format(R"({"title":%q%s})", title, rest));
  }

  // Takes the server as an argument, so that a test can have two servers read one configuration
  // directory.
  std::unique_ptr<Provisioner> New(Console& server) const {
    wiring::Graph& graph = server.Services();
    return MUST(Provisioner::New(
        ctx, folder / "config",
        {.Store = *graph.SQLStore, .Provisioned = *graph.DashboardProvisioning, .Clock = server.Clock}));
  }

  /// What a start does, and a reload.
  Result<> Restart() {
    // The clean-up comes before the walk, so dashboards of providers that are gone are out of the
    // way when files ask for their titles or uids. `Outcome` comes last, because `Provision` can
    // add to what was passed over.
    provisioner = New(console);
    provisioner->CleanUpOrphanedDashboards(ctx);
    TRY(Walk());
    return provisioner->Outcome();
  }

  // Succeeds even if a provider's directory is missing, and then the providers after it haven't
  // been walked.
  Result<> Walk() const { return provisioner->Provision(ctx); }

  // Sorted by id, so that the first row is the oldest one. It holds the rows of all organisations.
  std::vector<Row> Rows(bool folders = false) {
    return MUST(
        graph.SQLStore->NewSession(ctx).Table("dashboard").Where("is_folder = ?", folders).Asc("id").Find<Row>());
  }

  /// By title.
  IDs Dashboards() {
    // A title that occurs twice, be it in two folders or two organisations, fails the test here.
    // Tests that expect such a thing look at `Rows` instead.
    IDs ids;
    for (const Row& row : Rows()) {
      EXPECT_TRUE(ids.emplace(row.Title, row.Id).second) << row.Title << " is there twice";
    }
    return ids;
  }

  /// The ids of the dashboards that hold what these files say, in their order; 0 where there is none.
  std::vector<int64_t> DashboardsOf(const std::vector<std::string>& names) {
    // Compares title and tags with the file as it is now, so a dashboard that wasn't saved after
    // an edit counts as 0. Two files with one title are told apart by their tags. The named files
    // must hold valid JSON.
    std::vector<int64_t> ids(names.size());
    for (const Row& row : Rows()) {
      const models::Dashboard dashboard = MUST(graph.Dashboards->GetDashboard(ctx, {.Id = row.Id}));
      for (size_t i = 0; i < names.size(); ++i) {
        const auto file = MUST(simplejson::NewJson(MUST(os::ReadFile(folder / names[i]))));
        if (dashboard.Title == file.Get("title").MustString() &&
            dashboard.GetTags() == file.Get("tags").MustStringArray()) {
          ids[i] = row.Id;
        }
      }
    }
    return ids;
  }

  /// As people save a dashboard, with `allowUiUpdates` also one that comes from a file. Returns its id.
  int64_t SaveByHand(models::Dashboard dashboard) {
    // `save` keeps a pointer to the user, so `admin` has to outlive the call.
    const user::SignedInUser admin = console.Identity(console.Admin());
    lumeris::dashboards::SaveDashboardDTO save{.OrgId = MainOrgID, .User = &admin, .Dashboard = std::move(dashboard)};
    return MUST(graph.Dashboards->SaveDashboard(ctx, save, /*allowUiUpdate=*/true)).Id;
  }

  // Changes the stored dashboard alone. Its file still has the old title, and the save raises the
  // version by one.
  void RenameByHand(int64_t id, const std::string& title) {
    models::Dashboard dashboard = MUST(graph.Dashboards->GetDashboard(ctx, {.Id = id}));
    dashboard.SetTitle(title);
    SaveByHand(std::move(dashboard));
  }

  // A symbolic link can't be created over an existing name, so the new one is made beside it and
  // renamed over it. At no moment is the link missing. A relative target counts from the directory
  // of the link, not from the working directory.
  static void Link(const std::string& link, const std::string& target) {
    const std::string next = link + ".next";
    std::filesystem::create_symlink(target, next);
    MUST(os::Rename(next, link));
  }

  wiring::Graph& graph = console.Services();
  const TempFolder folder;
  std::unique_ptr<Provisioner> provisioner;
};
// Runs each test on the supported databases; `GetParam` tells which one it is. They differ in
// which titles they take for equal.
ON_ALL_DATABASES(ProvisionedDashboardsTest);

TEST_P(ProvisionedDashboardsTest, FollowTheirFiles) {
  Configure(Provider("files", folder / "files"));
  // The id and version in the file must not reach the database: below, A has another id than 77,
  // and its version is 1.
  Write("files/a.json", "A", R"(,"uid":"a","id":77,"version":12)");
  Write("files/sub/b.json", "B");
  Write("files/.hidden.json", "Hidden");
  Write("files/.git/c.json", "In a hidden folder");
  Write("files/d.JSON", "Of another kind");
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  // A file whose name begins with a dot is read, a directory with such a name isn't entered, and
  // the ending .JSON doesn't count as .json.
  EXPECT_THAT(ids, UnorderedElementsAre(Pair("A", testing::Ne(77)), Pair("B", testing::_), Pair("Hidden", testing::_)));

  // Neither walks, nor restarts, nor a touched file change anything.
  std::filesystem::last_write_time(folder / "files/a.json", std::filesystem::file_time_type::clock::now() + 1min);
  ASSERT_OK(Walk());
  ASSERT_OK(Restart());
  EXPECT_EQ(Dashboards(), ids);
  for (const Row& row : Rows()) {
    // Version 1 shows that the files weren't even saved again with the same content.
    EXPECT_EQ(row.Version, 1) << row.Title;
  }

  // The first file is recognised by its uid as well as its path, the second by its path alone.
  // Both must keep their dashboards under new titles.
  Write("files/a.json", "New A", R"(,"uid":"a")");
  Write("files/sub/b.json", "New B");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), (IDs{{"New A", ids.at("A")}, {"New B", ids.at("B")}, {"Hidden", ids.at("Hidden")}}));

  MUST(os::RemoveAll(folder / "files/sub"));
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), (IDs{{"New A", ids.at("A")}, {"Hidden", ids.at("Hidden")}}));
  // Gives `providers: []`, a list that can be read and is empty. Unlike a configuration directory
  // that can't be listed, it does make the dashboards orphans.
  Configure(" []");
  ASSERT_OK(Restart());
  EXPECT_THAT(Dashboards(), IsEmpty());
}

// Whatever can't be read says nothing about its dashboards, so they must neither be deleted nor
// replaced. The test breaks the configuration, then a provider's directory, then single files.
TEST_P(ProvisionedDashboardsTest, SurviveWhateverCannotBeRead) {
  Configure(Provider("files", folder / "files") + Provider("more", folder / "more"));
  Write("files/a.json", "A");
  Write("more/b.json", "B");
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  ASSERT_THAT(ids, SizeIs(2));

  // The configuration of the providers can't be read.
  MUST(os::Rename(folder / "config", folder / "elsewhere"));
  // Without the directory there are no readers, and `CleanUpOrphanedDashboards` returns at once.
  // Treating this as an empty configuration would delete both dashboards.
  ASSERT_OK(Restart());
  EXPECT_EQ(Dashboards(), ids);
  MUST(os::Rename(folder / "elsewhere", folder / "config"));

  // A provider's directory is missing, and comes back.
  MUST(os::Rename(folder / "files", folder / "elsewhere"));
  // "files" comes first and is missing, so the walk of "more" is skipped too. B must survive that
  // as well.
  ASSERT_OK(Restart());
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), ids);
  // A plain file at the path is another error than a missing directory, so `Provision` reports it
  // rather than ending quietly.
  folder.Write("files", "no directory");
  EXPECT_FAILS(Walk(), testing::HasSubstr("failed to provision config files: "));
  EXPECT_EQ(Dashboards(), ids);
  MUST(os::Remove(folder / "files"));
  MUST(os::Rename(folder / "elsewhere", folder / "files"));
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), ids);

  // The file of a dashboard can't be read, and neither can some beside it. Opening the pipe would wait for good.
  folder.Write("files/a.json", "{");
  folder.Write("files/untitled.json", "{}");
  folder.Write("files/directory.json/c.json", R"({"title":"C"})");
  ASSERT_EQ(mkfifo((folder / "files/pipe.json").c_str(), 0600), 0);
  std::filesystem::create_symlink("nowhere", folder / "files/dangling.json");
  // Comes after the broken files by name, and so shows that they don't end the walk.
  Write("files/z.json", "Z");
  const LogCapture log;
  ASSERT_OK(Walk());
  const IDs more = Dashboards();
  EXPECT_THAT(more, UnorderedElementsAre(Pair("A", ids.at("A")), Pair("B", ids.at("B")), Pair("C", testing::_),
                                         Pair("Z", testing::_)));
  // The four are a.json, untitled.json, pipe.json and dangling.json. The directory with the ending
  // .json isn't among them: it is entered, and C is found in it.
  EXPECT_THAT(log.Find("failed to load dashboard from "), SizeIs(4));
}

// A wrong organisation number makes a provider idle. Its dashboard A must wait unchanged, neither
// deleted nor taken over, until the number is put right.
TEST_P(ProvisionedDashboardsTest, SurviveAMistypedOrganisation) {
  const std::string others = Provider("other", folder / "other");
  // The second provider named "files" needs a file of its own, since one configuration file can't
  // have two of one name.
  folder.Write("config/b.yaml", "apiVersion: 1\nproviders:" + Provider("files", folder / "more"));
  Configure(Provider("files", folder / "files") + others + Provider("old", folder / "old"));
  Write("files/a.json", "A", R"(,"uid":"a")");
  Write("more/b.json", "B");
  Write("other/c.json", "C");
  Write("old/d.json", "D");
  ASSERT_OK(Restart());
  IDs ids = Dashboards();
  ASSERT_THAT(ids, SizeIs(4));

  // Neither the other provider of that name takes the dashboard, nor one that has a copy of the file.
  Configure(Provider("files", folder / "files", "orgId: 7") + others);
  Write("files/a.json", "New A", R"(,"uid":"a")");
  Write("other/a.json", "Copy", R"(,"uid":"a")");
  // "old" isn't in the new configuration, so its dashboard D is an orphan and does go.
  ids.erase("D");
  // The second start finds what the first has left, so it would show any harm that the first did
  // to the ties between files and dashboards.
  for (int start = 0; start < 2; ++start) {
    EXPECT_FAILS(Restart(), R"(failed to provision dashboards with "files" reader: organization not found)");
    EXPECT_EQ(Dashboards(), ids);
  }

  MUST(os::Remove(folder / "other/a.json"));
  Configure(Provider("files", folder / "files") + others);
  ASSERT_OK(Restart());
  // The edit made while the provider was idle is caught up on, in the same dashboard.
  EXPECT_EQ(Dashboards().at("New A"), ids.at("A"));
}

TEST_P(ProvisionedDashboardsTest, StayWhenALinkLeadsElsewhere) {
  // As containers see their configuration: each file is a link through "..data", and only that one is swapped.
  Write("files/..1/a.json", "A");
  Link(folder / "files/..data", "..1");
  Link(folder / "files/a.json", "..data/a.json");
  // As releases are switched: the directory is a link. The new release's name begins with a dot.
  Write("v1/x.json", "X", R"(,"uid":"x")");
  Write("v1/sub/x.json", "Lower x");
  Write("v1/other.json", "Other", R"(,"uid":"other")");
  Write("v1/gone.json", "Gone");
  Write("v1/old/y.json", "Old y");
  Write("v1/y.json", "Y");
  Link(folder / "current", "v1");
  Configure(Provider("mounted", folder / "files") + Provider("released", folder / "current"));
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  // These are A from "mounted", and X, Lower x, Other, Gone, Old y and Y from "released".
  ASSERT_THAT(ids, SizeIs(7));

  Write("files/..2/a.json", "New A");
  Link(folder / "files/..data", "..2");
  Write(".v2/x.json", "New X", R"(,"uid":"x")");
  Write(".v2/sub/x.json", "Lower x", R"(,"uid":"new")");
  Write(".v2/other.json", "Another", R"(,"uid":"another")");
  folder.Write(".v2/y.json", "{");
  // For one walk the release is missing. "mounted" comes before it and is still walked, so New A
  // is there already, while X stays as it was.
  Link(folder / "current", "nowhere");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards().at("X"), ids.at("X"));
  EXPECT_EQ(Dashboards().at("New A"), ids.at("A"));
  Link(folder / "current", ".v2");
  ASSERT_OK(Walk());

  IDs after = Dashboards();
  // Neither uid nor title of other.json match, and the same relative path isn't enough: it gets a
  // dashboard of its own, and Other goes.
  EXPECT_NE(after.extract("Another").mapped(), ids.at("Other"));
  // Y stays because a file at its path exists and can't be read. Gone and Old y have no file left
  // and are deleted.
  EXPECT_EQ(after,
            (IDs{{"New A", ids.at("A")}, {"New X", ids.at("X")}, {"Lower x", ids.at("Lower x")}, {"Y", ids.at("Y")}}));
  // The old release may go now.
  MUST(os::RemoveAll(folder / "v1"));
  Write(".v2/y.json", "New y");
  ASSERT_OK(Restart());
  EXPECT_EQ(Dashboards().at("New y"), ids.at("Y"));
  EXPECT_EQ(Dashboards().at("New X"), ids.at("X"));
}

// With `allowUiUpdates` a person's change stays as long as the content of the file does. A new
// release changes each path, which alone must not count as a change of the file.
TEST_P(ProvisionedDashboardsTest, KeepWhatPeopleHaveSavedUntilANewReleaseChangesTheirFiles) {
  Configure(Provider("released", folder / "current", "allowUiUpdates: true"));
  // x.json has a uid and y.json has none, so both ways to recognise a file are tried. The link is
  // switched last, so that a walk sees a whole release.
  const auto release = [&](const std::string& name, const std::string& tagOfX, const std::string& tagOfY) {
    Write(name + "/x.json", "X", text::Format(R"(,"uid":"x","tags":[%q])", tagOfX));
    Write(name + "/y.json", "Y", text::Format(R"(,"tags":[%q])", tagOfY));
    Link(folder / "current", name);
  };
  release("v1", "old", "old");
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  RenameByHand(ids.at("X"), "Mine");
  const auto versions = [&] {
    std::map<std::string, int64_t> versions;
    for (const Row& row : Rows()) {
      versions[row.Title] = row.Version;
    }
    return versions;
  };

  release("v2", "old", "new");
  ASSERT_OK(Walk());
  // Version 2 of "Mine" is the save by hand; the walk has added none, since x.json says the same
  // as before. Y is at 2 because its tag changed.
  EXPECT_THAT(versions(), ElementsAre(Pair("Mine", 2), Pair("Y", 2)));
  EXPECT_THAT(DashboardsOf({"v2/y.json"}), ElementsAre(ids.at("Y")));

  // A duplicate keeps the provider from saving, but the unchanged file has nothing to save.
  Write("v2/copy.json", "Y");
  ASSERT_OK(Walk());
  Write("v3/copy.json", "Y");
  release("v3", "old", "newer");
  const LogCapture log;
  ASSERT_OK(Walk());
  EXPECT_THAT(log.Find("Not saving new dashboard due to restricted database access"), SizeIs(1));
  MUST(os::Remove(folder / "v3/copy.json"));
  // The first walk still runs under the restriction and lifts it at its end; the second one saves
  // Y, which brings it to version 3.
  ASSERT_OK(Walk());
  ASSERT_OK(Walk());
  EXPECT_THAT(versions(), ElementsAre(Pair("Mine", 2), Pair("Y", 3)));

  // Now x.json itself changes, so the file wins: the title goes back from "Mine" to "X" in the
  // same dashboard, as its version 3.
  release("v4", "new", "newer");
  ASSERT_OK(Walk());
  EXPECT_THAT(versions(), ElementsAre(Pair("X", 3), Pair("Y", 3)));
  EXPECT_EQ(Dashboards(), ids);

  // Y has a title that is in no file, and its file gets a uid that the dashboard doesn't have.
  // What ties them is the place of the file in the release before.
  RenameByHand(ids.at("Y"), "Mine");
  Write("v5/x.json", "X", R"(,"uid":"x")");
  Write("v5/y.json", "Y", R"(,"uid":"y")");
  Link(folder / "current", "v5");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), ids);
}

// Names aren't unique across configuration files, so a name alone doesn't tell whose dashboard one
// is. Three providers are called "files", one of them in another organisation, and a fourth
// differs in case only.
TEST_P(ProvisionedDashboardsTest, OfProvidersWithOneNameAreKeptApart) {
  const int64_t otherOrg = console.NewOrg("Other");
  Write("a/a.json", "A");
  Write("b/b.json", "B");
  Configure(Provider("files", folder / "a"));
  folder.Write("config/b.yaml", "apiVersion: 1\nproviders:" + Provider("files", folder / "b"));
  folder.Write("config/c.yaml",
               "apiVersion: 1\nproviders:" + Provider("files", folder / "a", text::Format("orgId: %d", otherOrg)));
  folder.Write("config/d.yaml", "apiVersion: 1\nproviders:" + Provider("Files", folder / "c"));
  Write("c/c.json", "C");
  ASSERT_OK(Restart());
  // `Dashboards` is of no use here, since the title A is in both organisations. These texts hold
  // id, organisation and title.
  const auto stored = [&] {
    std::vector<std::string> rows;
    for (const Row& row : Rows()) {
      rows.push_back(text::Format("%d %d %s", row.Id, row.OrgId, row.Title));
    }
    return rows;
  };
  const std::vector<std::string> rows = stored();
  // A in both organisations, B and C. A provider that took the dashboards of a namesake for its
  // own would delete them, and the rows would change with each walk.
  ASSERT_THAT(rows, SizeIs(4));
  ASSERT_OK(Walk());
  ASSERT_OK(Restart());
  EXPECT_EQ(stored(), rows);

  // While directory b can't be found, its dashboards aren't taken for those of files that directory a has lost.
  MUST(os::Rename(folder / "b", folder / "elsewhere"));
  ASSERT_OK(Walk());
  EXPECT_EQ(stored(), rows);
  MUST(os::Rename(folder / "elsewhere", folder / "b"));
  // Now the directory is there and the file isn't, so B goes, and nothing else.
  MUST(os::Remove(folder / "b/b.json"));
  ASSERT_OK(Walk());
  EXPECT_THAT(stored(), SizeIs(3));
}

// A file must not take over a dashboard that belongs to a file of another provider, whichever of
// the two is walked first. Here the intruder comes first, so order alone would let it win.
TEST_P(ProvisionedDashboardsTest, AreNotReplacedByTheFilesOfOtherProviders) {
  Configure(Provider("read first", folder / "b") + Provider("read last", folder / "a"));
  Write("a/0.json", "A", R"(,"uid":"a","tags":["a"])");
  Write("b/0.json", "B");
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  const std::string refusal = "A dashboard with the same uid, or the same name in the folder, comes from " +
                              folder / "a/0.json" + ". It keeps its uid until that file has another one";
  // A new file with a title in use, a new file with a uid in use, and a file with a dashboard of
  // its own that changes to a title in use.
  const std::tuple<const char*, const char*, const char*> mistakes[] = {
      {"b/1.json", "A", ""}, {"b/1.json", "Other", R"(,"uid":"a")"}, {"b/0.json", "A", ""}};
  for (const auto& [name, title, rest] : mistakes) {
    const LogCapture log;
    Write(name, title, rest);
    ASSERT_OK(Walk());
    EXPECT_THAT(log.Find("failed to save dashboard"), ElementsAre(testing::Contains(Pair("error", refusal)))) << title;
    EXPECT_THAT(DashboardsOf({"a/0.json"}), ElementsAre(ids.at("A")));
    MUST(os::Remove(folder / name));
    // Needed after the third mistake, where b/0.json itself was changed and then removed. It is
    // back before the next walk, so B is never seen without its file.
    Write("b/0.json", "B");
    ASSERT_OK(Walk());  // Its end lifts the restriction on saves, for the duplicate is gone.
    ASSERT_OK(Walk());
    EXPECT_EQ(Dashboards(), ids);
  }

  // A new file has the old title of one that is read later, and then that one moves to the same provider.
  Write("a/0.json", "New A", R"(,"uid":"a")");
  Write("b/1.json", "A");
  // Provider "read first" meets the title A while a/0.json still holds it, and is refused. Only
  // then does the other reader rename its dashboard, so b/1.json succeeds one walk later.
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), (IDs{{"New A", ids.at("A")}, {"B", ids.at("B")}}));
  ASSERT_OK(Walk());
  EXPECT_THAT(Dashboards(),
              UnorderedElementsAre(Pair("New A", ids.at("A")), Pair("A", testing::_), Pair("B", ids.at("B"))));
  MUST(os::Rename(folder / "a/0.json", folder / "b/2.json"));
  // The walk of b comes first and finds the uid still held by the other provider. Directory a is
  // still there, so its reader then deletes the dashboard, which leaves two. The next walk makes a
  // new one for b/2.json.
  ASSERT_OK(Walk());
  EXPECT_THAT(Dashboards(), SizeIs(2));
  ASSERT_OK(Walk());
  EXPECT_THAT(Dashboards(), SizeIs(3));
}

// While directory a is missing, its provider can't delete anything, and the dashboard would be
// held for good. A file that has moved to another provider may therefore take it over, with its
// id.
TEST_P(ProvisionedDashboardsTest, AreFreeWhileTheirProviderCannotLetThemGo) {
  Configure(Provider("b", folder / "b") + Provider("a", folder / "a"));
  // The directory of a second provider with the name is always there, and has no dashboards.
  folder.Write("config/b.yaml", "apiVersion: 1\nproviders:" + Provider("a", folder / "config"));
  Write("a/0.json", "A");
  Write("b/0.json", "B");
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  // Git keeps no empty directory.
  MUST(os::Rename(folder / "a/0.json", folder / "b/1.json"));
  // With the whole directory gone, the walk of "a" ends in an error instead of finding that the
  // file is missing.
  MUST(os::Remove(folder / "a"));
  ASSERT_OK(Walk());
  ASSERT_OK(Restart());
  Write("b/1.json", "New A");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), (IDs{{"New A", ids.at("A")}, {"B", ids.at("B")}}));

  // Files of both providers have the dashboard now, so it is saved from either.
  for (const auto& [name, title] : {std::pair("a/0.json", "1"), {"b/1.json", "2"}, {"a/0.json", "3"}}) {
    Write(name, title);
    ASSERT_OK(Walk());
    EXPECT_EQ(Dashboards(), (IDs{{title, ids.at("A")}, {"B", ids.at("B")}}));
  }
}

// Files with uids are followed by uid, not by path. After the exchange 0.json holds C, and the
// dashboard C must come with it rather than the dashboard A be renamed.
TEST_P(ProvisionedDashboardsTest, FollowFilesThatExchangeTheirNames) {
  Configure(Provider("files", folder / "files"));
  const auto write = [&](const std::vector<std::string>& titles) {
    for (size_t i = 0; i < titles.size(); ++i) {
      Write(text::Format("files/%d.json", i), titles[i], text::Format(R"(,"uid":%q)", titles[i]));
    }
  };
  write({"A", "B", "C", "D"});
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  write({"C", "A", "B", "D"});
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), ids);
  // The path must by now be tied to A, which this file took over in the walk before.
  Write("files/1.json", "New A", R"(,"uid":"A")");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards().at("New A"), ids.at("A"));

  // A new one comes first, and all others move on.
  write({"New", "C", "A", "B", "D"});
  ASSERT_OK(Walk());
  IDs after = Dashboards();
  EXPECT_TRUE(after.erase("New"));
  EXPECT_EQ(after, ids);
}

// Without uids, only the title tells that content has moved to another path. If it didn't count,
// the dashboards would be renamed in place and their ids would change hands.
TEST_P(ProvisionedDashboardsTest, FollowFilesWithoutUIDsThatExchangeTheirNames) {
  Configure(Provider("files", folder / "files"));
  const auto write = [&](const std::vector<std::string>& titles) {
    for (size_t i = 0; i < titles.size(); ++i) {
      Write(text::Format("files/%d.json", i), titles[i]);
    }
  };
  write({"A", "B", "C", "D"});
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  // First a swap of two, then two rings of three, each starting from the order before it. A
  // shorter list leaves the files after it as they are, so D stays in 3.json.
  for (const std::vector<std::string>& titles :
       std::vector<std::vector<std::string>>{{"B", "A"}, {"C", "B", "A"}, {"A", "C", "B"}}) {
    write(titles);
    ASSERT_OK(Walk());
    EXPECT_EQ(Dashboards(), ids);
  }
  // After the last round 2.json holds B, so an edit with a new title must reach that dashboard.
  Write("files/2.json", "New B");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards().at("New B"), ids.at("B"));

  // A copy from a browser has the uid.
  const IDs before = Dashboards();
  // "+" sorts before the digits, so the copy is read before the file it was copied from. It has
  // that dashboard's uid and title, yet must not take the dashboard along when it is removed.
  Write("files/+.json", "A", text::Format(R"(,"uid":%q)", Rows()[0].Uid));
  ASSERT_OK(Walk());
  MUST(os::Remove(folder / "files/+.json"));
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), before);
}

// The files change place and content at once, so uid, title and path point to different
// dashboards. The uid counts most, and the walk has to find an order in which every save is
// possible.
TEST_P(ProvisionedDashboardsTest, FollowFilesThatAreAlsoEditedWhenTheyExchangeTheirNames) {
  Configure(Provider("files", folder / "files"));
  const auto write = [&](const std::vector<std::string>& contents) {
    for (size_t i = 0; i < contents.size(); ++i) {
      folder.Write(text::Format("files/%d.json", i), contents[i]);
    }
  };
  // Three files with uids and one without, which can be recognised by title and path only.
  write({R"({"title":"A","uid":"a"})", R"({"title":"B","uid":"b"})", R"({"title":"C","uid":"c"})", R"({"title":"D"})"});
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  const LogCapture log;
  // The first waits for the title of the third, which is to get the dashboard of the second.
  write({R"({"title":"C","uid":"a"})", R"({"title":"A","uid":"c"})", R"({"title":"B","uid":"b"})"});
  ASSERT_OK(Walk());
  // Dashboards a and c have exchanged titles, following their uids. B has moved from 1.json to
  // 2.json unchanged, and D wasn't touched.
  EXPECT_EQ(Dashboards(), (IDs{{"C", ids.at("A")}, {"A", ids.at("C")}, {"B", ids.at("B")}, {"D", ids.at("D")}}));
  // The first has no uid now, and would keep the dashboard that the last one needs.
  write({R"({"title":"New D"})", R"({"title":"A","uid":"c"})", R"({"title":"B","uid":"b"})",
         R"({"title":"C","uid":"a"})"});
  ASSERT_OK(Walk());
  // The uid a is in 3.json now, so that file gets the dashboard which 0.json had. What is left for
  // 0.json is D, whose file has gone over to the other.
  EXPECT_EQ(Dashboards(), (IDs{{"C", ids.at("A")}, {"A", ids.at("C")}, {"B", ids.at("B")}, {"New D", ids.at("D")}}));
  // Waiting for another file isn't a failure, so a walk that settles in the end must not log one.
  EXPECT_THAT(log.Find("failed to save dashboard"), IsEmpty());
}

// Here titles go round while the files stay, the reverse of exchanging names. No two dashboards in
// a folder can have one title, so no single save of an exchange can simply come first.
TEST_P(ProvisionedDashboardsTest, StayWithTheirFilesThatExchangeTitles) {
  Configure(Provider("files", folder / "files"));
  std::vector<std::string> names;
  for (int i = 0; i < 8; ++i) {
    names.push_back(text::Format("files/%d.json", i));
  }
  const auto write = [&](size_t i, const std::string& title) {
    // The second half has no uids.
    const std::string uid = i < 4 ? text::Format(R"("uid":"u%d",)", i) : "";
    // The tag names the file and stays the same through all steps, so `DashboardsOf` can tell
    // whose content a dashboard holds, whatever its title.
    Write(names[i], i < 4 ? title : "Other " + title, text::Format(R"(,%s"tags":["of file %d"])", uid, i));
  };
  // Titles go round in pairs, then in a ring of four; then each file but one takes the title of another. MariaDB takes
  // the two that end in "hàng" for equal, so that the last step is an exchange there.
  const std::vector<std::vector<std::string>> steps{{"A", "B", "C", "D"},        {"B", "A", "D", "C"},
                                                    {"A", "D", "C", "B"},        {"D", "C", "X", "A"},
                                                    {"D", "Bán hàng", "X", "A"}, {"D", "X", "Bản hàng", "A"}};
  std::vector<int64_t> ids;
  for (size_t step = 0; step < steps.size(); ++step) {
    for (size_t i = 0; i < names.size(); ++i) {
      // Both halves go through the same titles, the second with "Other " before them, so that
      // files with and without uids are tried alike.
      write(i, steps[step][i % 4]);
    }
    ASSERT_OK(step == 0 ? Restart() : Walk());
    // The ids of the first step are kept as the measure for all later ones.
    ids = step == 0 ? DashboardsOf(names) : ids;
    EXPECT_EQ(DashboardsOf(names), ids) << "step " << step;
    EXPECT_THAT(Rows(), SizeIs(names.size()));
  }
  for (const Row& row : Rows()) {
    // At most one version for each step: six steps, so at most version 6. An exchange must not
    // show up as additional versions under passing titles.
    EXPECT_LE(row.Version, steps.size()) << row.Title;
  }
  // The uids too must be as the files have them after all the exchanges.
  EXPECT_EQ(Rows()[0].Uid, "u0");

  // A walk comes between the two edits.
  write(0, "A");
  const LogCapture log;
  ASSERT_OK(Walk());
  EXPECT_THAT(log.Find("dashboard title is not unique in folder"), SizeIs(1));
  // The title stays with the dashboard that has it, as the file that wants it can't be saved yet.
  EXPECT_EQ(Dashboards().at("A"), ids[3]);
  write(3, "D");
  // The first walk finds no duplicate any more and lifts the restriction at its end, and the
  // second carries out the exchange.
  ASSERT_OK(Walk());
  ASSERT_OK(Walk());
  EXPECT_EQ(DashboardsOf(names), ids);
}

// A title counts as free only once the dashboard that has it has really been saved under another.
// What its file merely asks for isn't enough.
TEST_P(ProvisionedDashboardsTest, TakeOnlyTitlesThatOtherFilesReallyGiveUp) {
  Configure(Provider("files", folder / "files"));
  const std::vector<std::string> names{"files/a.json", "files/b.json", "files/c.json"};
  Write(names[0], "A", R"(,"tags":["a"])");
  Write(names[1], "B", R"(,"tags":["b"])");
  Write(names[2], "C", R"(,"uid":"c","tags":["c"])");
  ASSERT_OK(Restart());
  // The folder Ops lies where the dashboards do, and so blocks that title for them.
  MUST(utils::GetOrCreateFolder(ctx, *graph.DashboardProvisioning, MainOrgID, "Ops"));
  const IDs ids = Dashboards();

  // No dashboard can be named like a folder, so B stays what it is, and its title is not free.
  Write(names[0], "B", R"(,"tags":["a"])");
  Write(names[1], "Ops", R"(,"tags":["b"])");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), ids);
  // Both zeros mean that the stored dashboards differ from their files: neither edit was saved,
  // the first because it depends on the second.
  EXPECT_THAT(DashboardsOf(names), ElementsAre(0, 0, ids.at("C")));
  // Nor is the title free of a dashboard whose file can't be read.
  folder.Write(names[1], "{");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), ids);
  Write(names[1], "New B", R"(,"tags":["b"])");
  ASSERT_OK(Walk());
  // B gets a new title that nothing blocks, and a.json takes the old one in the same walk, though
  // it comes first by name.
  EXPECT_THAT(DashboardsOf(names), ElementsAre(ids.at("A"), ids.at("B"), ids.at("C")));

  // What comes from no file is replaced.
  const int64_t mine = SaveByHand(models::NewDashboard("Mine"));
  // The first round replaces the person's dashboard, the second edits the file once more. The file
  // must stay with the dashboard it has taken, although its uid "c" belongs to the one it had
  // before.
  for (const char* tag : {"c", "edited"}) {
    Write(names[2], "Mine", text::Format(R"(,"uid":"c","tags":[%q])", tag));
    ASSERT_OK(Walk());
    EXPECT_THAT(DashboardsOf(names), ElementsAre(ids.at("A"), ids.at("B"), mine));
  }

  // A new file takes no title of another one, be that new, too.
  const size_t count = Rows().size();
  // Comes before a.json by name and wants the title that a.json has held since the last walk.
  // Being read first gives it no right to it.
  Write("files/0.json", "B", R"(,"tags":["0"])");
  Write("files/new.json", "New", R"(,"tags":["new"])");
  Write("files/newer.json", "New", R"(,"tags":["newer"])");
  ASSERT_OK(Walk());
  EXPECT_EQ(DashboardsOf(names)[0], ids.at("A"));
  // Of the two new files with one title, one gets a dashboard and the other none. Together with
  // the refused 0.json, that makes one more row.
  EXPECT_THAT(DashboardsOf({"files/0.json", "files/new.json", "files/newer.json"}), ElementsAre(0, testing::Gt(0), 0));
  EXPECT_THAT(Rows(), SizeIs(count + 1));
}

// A person's renaming doesn't change which dashboard a file has. When a file is edited, or its
// title is wanted by another, the titles in the files are to win again.
TEST_P(ProvisionedDashboardsTest, StayWithTheirFilesWhenPeopleRenameThem) {
  Configure(Provider("files", folder / "files", "allowUiUpdates: true"));
  const std::vector<std::string> names{"files/0.json", "files/1.json", "files/2.json", "files/3.json"};
  const auto write = [&](size_t i, const std::string& title, const std::string& tag) {
    // The first two files have uids, the last two have none.
    const std::string uid = i < 2 ? text::Format(R"("uid":"u%d",)", i) : "";
    Write(names[i], title, text::Format(R"(,%s"tags":[%q])", uid, tag));
  };
  const std::vector<std::string> titles{"A", "B", "C", "D"};
  for (size_t i = 0; i < names.size(); ++i) {
    write(i, titles[i], "old");
  }
  ASSERT_OK(Restart());
  std::vector<int64_t> ids = DashboardsOf(names);

  // Two dashboards exchange their titles, and the file of one is edited.
  for (const size_t i : {0, 2}) {
    // The step through "Between" is needed because two dashboards can't have one title at any
    // moment.
    RenameByHand(ids[i], "Between");
    RenameByHand(ids[i + 1], titles[i]);
    RenameByHand(ids[i], titles[i + 1]);
    write(i, titles[i], "new");
    ASSERT_OK(Walk());
  }
  ASSERT_OK(Walk());
  // The file of the second dashboard in each pair wasn't edited, yet that dashboard has its title
  // back too: it had to give up the one that the edited file wanted.
  EXPECT_EQ(DashboardsOf(names), ids);

  // New files want the titles that people have given to the dashboards of two other files. One of these two has
  // replaced a person's dashboard, which has another uid.
  ids[1] = SaveByHand(models::NewDashboard("Mine"));
  write(1, "Mine", "new");
  ASSERT_OK(Walk());
  const size_t count = Rows().size();
  for (const size_t i : {1, 3}) {
    RenameByHand(ids[i], text::Format("By hand %d", i));
    Write(text::Format("files/new%d.json", i), text::Format("By hand %d", i));
  }
  ASSERT_OK(Walk());
  EXPECT_EQ(DashboardsOf(names), ids);
  // Two rows more: the new files get dashboards of their own, and the renamed ones return to the
  // titles of their files.
  EXPECT_THAT(Rows(), SizeIs(count + 2));

  // People give the title of file 1 to its former dashboard, and a new file wants the title of its present one.
  const int64_t former = Dashboards().at("B");
  RenameByHand(ids[1], "Wanted");
  RenameByHand(former, "Mine");
  Write("files/new.json", "Wanted");
  ASSERT_OK(Walk());
  // The present dashboard can't go back to "Mine", since the former one has that title now. So
  // "Wanted" isn't free either, and both stay as people have named them.
  EXPECT_THAT(Dashboards(), testing::IsSupersetOf({Pair("Mine", former), Pair("Wanted", ids[1])}));
}

// Each file wants the title of the next, and the last one wants that of a folder, so that none can
// be saved. Trying all of them again after each failure would take up to 20 + 19 + ... + 1 = 210
// attempts.
TEST_P(ProvisionedDashboardsTest, TryFewTimesWhenOneFileHoldsUpAllOthers) {
  Configure(Provider("files", folder / "files"));
  constexpr int Count = 20;
  const auto write = [&](int number, const std::string& title) {
    // Adding 100 gives all numbers three digits, so that the order of the names is that of the
    // numbers, and the blocked file comes last.
    Write(text::Format("files/%d.json", 100 + number), title, text::Format(R"(,"uid":"uid%d")", number));
  };
  for (int number = 0; number < Count; ++number) {
    write(number, text::Format("Rack %d", number));
  }
  ASSERT_OK(Restart());
  MUST(utils::GetOrCreateFolder(ctx, *graph.DashboardProvisioning, MainOrgID, "Ops"));
  const IDs ids = Dashboards();
  for (int number = 0; number < Count; ++number) {
    write(number, number + 1 < Count ? text::Format("Rack %d", number + 1) : "Ops");
  }
  const LogCapture log;
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), ids);
  // Each file reports its failure once, however often it was tried.
  EXPECT_THAT(log.Find("failed to save dashboard"), SizeIs(Count));
  // At least one attempt for each file and at most two, so between 20 and 40. The effort grows
  // with the number of files and not with its square.
  EXPECT_THAT(log.Find("saving new dashboard"), SizeIs(testing::AllOf(testing::Ge(Count), testing::Le(2 * Count))));
}

// In a new release all paths are new at once, so the exchange has to be recognised by uids, with
// files that aren't the ones the dashboards came from.
TEST_P(ProvisionedDashboardsTest, StayWithTheirFilesWhenANewReleaseExchangesTitles) {
  Write("v1/a.json", "A", R"(,"uid":"a")");
  Write("v1/b.json", "B", R"(,"uid":"b")");
  Write("v2/a.json", "B", R"(,"uid":"a")");
  Write("v2/b.json", "A", R"(,"uid":"b")");
  Link(folder / "current", "v1");
  Configure(Provider("released", folder / "current"));
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  Link(folder / "current", "v2");
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), (IDs{{"A", ids.at("B")}, {"B", ids.at("A")}}));

  // Each file has the name that follows its old one, and a new file has the first name.
  Write("v3/a.json", "New", R"(,"uid":"new")");
  Write("v3/b.json", "B", R"(,"uid":"a")");
  Write("v3/c.json", "A", R"(,"uid":"b")");
  Link(folder / "current", "v3");
  ASSERT_OK(Walk());
  IDs after = Dashboards();
  EXPECT_TRUE(after.erase("New"));
  // The release shifts names without changing contents. The dashboards keep the titles they had
  // after v2, although b.json now holds what a.json did.
  EXPECT_EQ(after, (IDs{{"A", ids.at("B")}, {"B", ids.at("A")}}));
}

// No file of the new release has the title A, but b.json can't be saved while it shares the title
// C. Its dashboard must be kept for it, not deleted as one without a file.
TEST_P(ProvisionedDashboardsTest, WaitForTheirFilesThatCannotBeSavedInANewRelease) {
  Write("v1/a.json", "A");
  Write("v1/b.json", "B");
  Write("v1/c.json", "C");
  Link(folder / "current", "v1");
  Configure(Provider("released", folder / "current"));
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();

  // The second file's content is in the first one now, and the second has the title of the third.
  Write("v2/a.json", "B");
  Write("v2/b.json", "C", R"(,"tags":["new"])");
  Write("v2/c.json", "C");
  Link(folder / "current", "v2");
  ASSERT_OK(Walk());
  // The content of B is found in a.json and needs no save, and C is unchanged. A still waits for a
  // file.
  EXPECT_EQ(Dashboards(), ids);
  Write("v2/b.json", "New A");
  // The first walk sees that the title C isn't there twice any more; after the second, b.json has
  // the dashboard that waited.
  ASSERT_OK(Walk());
  ASSERT_OK(Walk());
  EXPECT_EQ(Dashboards(), (IDs{{"New A", ids.at("A")}, {"B", ids.at("B")}, {"C", ids.at("C")}}));
}

// When a provider changes its organisation, its files get dashboards in the new one. What is left
// in the old one goes or stays according to `disableDeletion`.
TEST_P(ProvisionedDashboardsTest, GoAlongToAnotherOrganisation) {
  const std::string toOther = text::Format("orgId: %d", console.NewOrg("Other"));
  Write("a/a.json", "A");
  Write("b/b.json", "B");
  Configure(Provider("moves", folder / "a") + Provider("leaves copies", folder / "b", "disableDeletion: true"));
  ASSERT_OK(Restart());
  const int64_t copy = Dashboards().at("B");
  Configure(Provider("moves", folder / "a", toOther) +
            Provider("leaves copies", folder / "b", "disableDeletion: true, " + toOther));
  ASSERT_OK(Restart());
  // A and B in the other organisation, and the B that stays behind in the main one.
  EXPECT_THAT(Rows(), SizeIs(3));
  EXPECT_EQ(std::ranges::count(Rows(), 1, &Row::OrgId), 1);
  // The copy isn't tied to a file any more, so it is an ordinary dashboard and no later clean-up
  // will count it as provisioned.
  EXPECT_EQ(MUST(graph.DashboardProvisioning->GetProvisionedDashboardDataByDashboardID(ctx, copy)), std::nullopt);
}

// With `disableDeletion` a dashboard outlives its file, but loses the tie to it. A new file with
// the same uid can take it up again.
TEST_P(ProvisionedDashboardsTest, StayAsOrdinaryOnesIfSoConfigured) {
  Configure(Provider("files", folder / "files", "disableDeletion: true"));
  Write("files/a.json", "A", R"(,"uid":"a")");
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  const auto isProvisioned = [&] {
    return MUST(graph.DashboardProvisioning->GetProvisionedDashboardDataByDashboardID(ctx, ids.at("A"))).has_value();
  };
  EXPECT_TRUE(isProvisioned());
  MUST(os::Remove(folder / "files/a.json"));
  ASSERT_OK(Walk());
  EXPECT_FALSE(isProvisioned());
  Write("files/b.json", "B", R"(,"uid":"a")");
  ASSERT_OK(Walk());
  EXPECT_TRUE(isProvisioned());
  // The same id under the new title shows that the dashboard was taken up and not made anew.
  EXPECT_EQ(Dashboards(), (IDs{{"B", ids.at("A")}}));
}

// A file takes over a dashboard that a person has made under the same title, and whose uid is
// another. The id must last through all releases, and the uid of the file must be there at the
// end.
TEST_P(ProvisionedDashboardsTest, GetTheUIDsOfTheirFilesWithANewReleaseIfTheyWereAPersons) {
  const int64_t id = SaveByHand(models::NewDashboard("A"));
  Configure(Provider("files", folder / "current"));
  // The first release finds the dashboard by title, the second changes only the path, and the
  // third changes the title too, so that it can't be found by that any more.
  for (const auto& [release, title] : {std::pair("v1", "A"), {"v2", "A"}, {"v3", "New A"}}) {
    Write(text::Format("%s/a.json", release), title, R"(,"uid":"a")");
    Link(folder / "current", release);
    ASSERT_OK(Restart());
    EXPECT_EQ(Dashboards(), (IDs{{title, id}}));
  }
  EXPECT_EQ(Rows()[0].Uid, "a");
}

// The dashboard that the file has replaced keeps a uid that the file doesn't know. A new release
// must still find it, whether or not dashboards may be deleted.
TEST_P(ProvisionedDashboardsTest, FollowFilesThatHaveReplacedAPersonsDashboardToANewRelease) {
  for (const char* disableDeletion : {"false", "true"}) {
    const std::string name = text::Format("Mine %s", disableDeletion);
    // The uid differs in each round, so that the second doesn't meet the dashboards of the first
    // by uid.
    const std::string rest = text::Format(R"(,"uid":%q)", disableDeletion);
    Write("v1/a.json", "A", rest);
    Link(folder / "current", "v1");
    Configure(Provider("files", folder / "current", text::Format("disableDeletion: %s", disableDeletion)));
    ASSERT_OK(Restart());
    SaveByHand(models::NewDashboard(name));
    // Now the file wants the title of the person's dashboard, and goes over to it from the one it
    // had.
    Write("v1/a.json", name, rest);
    ASSERT_OK(Walk());

    // The same content at a new path: the tie must pass to the new file without a save, so that
    // the edit after it reaches the right dashboard.
    Write("v2/a.json", name, rest);
    Link(folder / "current", "v2");
    const LogCapture log;
    ASSERT_OK(Walk());
    Write("v2/a.json", name, rest + R"(,"tags":["new"])");
    ASSERT_OK(Walk());
    EXPECT_THAT(log.Find("failed to save dashboard"), IsEmpty()) << disableDeletion;
    EXPECT_THAT(DashboardsOf({"v2/a.json"}), ElementsAre(Dashboards().at(name))) << disableDeletion;
  }
}

// Shows when a dashboard follows its provider's folder: if the folder is found by uid, its title
// doesn't matter; if it isn't, a new one is made, and the dashboard moves when its file changes.
TEST_P(ProvisionedDashboardsTest, GoIntoTheirFolders) {
  const auto folderOf = [&](const std::string& title) {
    const std::vector<Row> rows = Rows();
    const auto row = std::ranges::find(rows, title, &Row::Title);
    // -1 stands for a title that isn't there, so that it can't be mistaken for the 0 of the root.
    return row != rows.end() ? row->FolderId : -1;
  };
  // A dashboard with the folder's name is no obstacle while it lies in another folder.
  const std::string other = Provider("other", folder / "other", "folder: Elsewhere");
  Write("other/ops.json", "Ops");
  Write("files/a.json", "A");
  Configure(other + Provider("files", folder / "files", "folder: Ops, folderUid: ops"));
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  const int64_t ops = MUST(graph.DashboardProvisioning->GetFolderNamedLike(ctx, MainOrgID, "Ops")).Id;
  EXPECT_EQ(folderOf("A"), ops);

  // The folder is still found, and keeps the title that people have given it.
  Configure(other + Provider("files", folder / "files", "folder: Ops (EU), folderUid: ops"));
  ASSERT_OK(Restart());
  lumeris::dashboards::SaveDashboardDTO renamed{
      .OrgId = MainOrgID, .Overwrite = true, .Dashboard = models::NewDashboardFolder("Ops EU")};
  // The uid makes this a renaming of the existing folder, and `Overwrite` lets it go ahead.
  renamed.Dashboard.SetUid("ops");
  MUST(graph.DashboardProvisioning->SaveFolderForProvisionedDashboards(ctx, renamed));
  Write("files/a.json", "A", R"(,"tags":["old"])");
  ASSERT_OK(Restart());
  EXPECT_EQ(folderOf("A"), ops);
  EXPECT_THAT(Rows(/*folders=*/true), testing::Contains(testing::Field(&Row::Title, "Ops EU")));

  // When the folder gets quite another title, the dashboard stays in it until its file changes.
  Configure(other + Provider("files", folder / "files", "folder: Ops"));
  // Without `folderUid` the folder can be found by title only. The title is changed in the
  // database directly, so that no folder resembles "Ops" any more.
  MUST(graph.SQLStore->NewSession(ctx).Exec("UPDATE dashboard SET title='Mine', slug='mine' WHERE uid='ops'"));
  ASSERT_OK(Restart());
  EXPECT_EQ(folderOf("A"), ops);
  Write("files/a.json", "A", R"(,"tags":["new"])");
  ASSERT_OK(Walk());
  EXPECT_EQ(folderOf("A"), MUST(graph.DashboardProvisioning->GetFolderNamedLike(ctx, MainOrgID, "Ops")).Id);
  // All the moving between folders has kept the ids.
  EXPECT_EQ(Dashboards(), ids);
}

// Dashboards that can't be moved at once must stay in the old folder, and follow as soon as their
// files can be saved.
TEST_P(ProvisionedDashboardsTest, GoIntoANewFolderWithANewReleaseThatCannotBeSavedAtFirst) {
  // Writes the configuration as well, since the folder changes with the release. It has no effect
  // before the next `Restart`.
  const auto release = [&](const std::string& name, const std::string& title) {
    Write(name + "/a.json", "A");
    Write(name + "/b.json", "B");
    Write(name + "/c.json", "C");
    Link(folder / "current", name);
    Configure(Provider("other", folder / "other", "folder: First") +
              Provider("released", folder / "current", "folder: " + title));
  };
  const auto foldersOf = [&](const IDs& ids) {
    std::set<int64_t> folders;
    for (const auto& [title, id] : ids) {
      folders.insert(MUST(graph.Dashboards->GetDashboard(ctx, {.Id = id})).FolderId);
    }
    return folders;
  };
  const auto idOf = [&](const std::string& title) {
    return MUST(graph.DashboardProvisioning->GetFolderNamedLike(ctx, MainOrgID, title)).Id;
  };
  // Makes the directory of the first provider exist. Were it missing, `Provision` would stop there
  // and never reach "released".
  folder.Write("other/empty", "");
  release("v1", "Old");
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();

  // One file is half written, and the title of another one is taken in the new folder.
  Write("other/b.json", "B");
  release("v2", "First");
  folder.Write("v2/a.json", "{");
  ASSERT_OK(Restart());
  // Only C has moved to First. A waits because its file is broken, and B because the other
  // provider has a dashboard of that title there.
  EXPECT_THAT(foldersOf(ids), UnorderedElementsAre(idOf("Old"), idOf("First")));
  Write("v2/a.json", "A");
  MUST(os::Remove(folder / "other/b.json"));
  ASSERT_OK(Walk());
  ASSERT_OK(Walk());
  EXPECT_THAT(foldersOf(ids), ElementsAre(idOf("First")));

  // The new folder can't be made while a dashboard has its title.
  const int64_t obstacle = SaveByHand(models::NewDashboard("Second"));
  release("v3", "Second");
  // The start reports the folder that couldn't be made, but it still has a provisioner, which the
  // walk below goes on with.
  EXPECT_FAILS(Restart(), testing::HasSubstr("expected folder, found dashboard"));
  MUST(graph.Dashboards->DeleteDashboard(ctx, obstacle, MainOrgID));
  // A walk is enough once the obstacle is gone; the folder is looked for again without a restart.
  ASSERT_OK(Walk());
  EXPECT_THAT(foldersOf(ids), ElementsAre(idOf("Second")));
  EXPECT_EQ(Dashboards(), ids);
}

// With `foldersFromFilesStructure` the directory that directly holds a file names its folder.
// Files in the top directory go to the root.
TEST_P(ProvisionedDashboardsTest, TakeTheirFoldersFromTheFileTree) {
  Write("tree/root.json", "Root");
  Write("tree/one/b.json", "B");
  Write("tree/two/sub/one/c.json", "C");
  Write("tree/two/d.json", "D");
  const std::string tree =
      Provider("tree", folder / "tree", "folderUid: same", /*options=*/"foldersFromFilesStructure: true");
  Configure(tree);
  ASSERT_OK(Restart());
  ASSERT_OK(Walk());
  // The root has no row of its own, so it is entered here under id 0.
  std::map<int64_t, std::string> folders{{0, ""}};
  for (const Row& row : Rows(/*folders=*/true)) {
    folders[row.Id] = row.Title;
  }
  std::map<std::string, std::string> places;
  for (const Row& row : Rows()) {
    places[row.Title] = folders.at(row.FolderId);
  }
  // B and C share the folder "one", though their directories lie at different depths; "sub" holds
  // no file itself and gives no folder. The one configured uid doesn't throw the folders together.
  EXPECT_THAT(places, ElementsAre(Pair("B", "one"), Pair("C", "one"), Pair("D", "two"), Pair("Root", "")));

  // The first meets the dashboard Root, whose title differs from "root" in case only. The second
  // asks for a uid that isn't allowed for a folder.
  const std::pair<const char*, const char*> refusals[] = {
      {"folder: root", "got invalid response. expected folder, found dashboard"},
      {"folder: New, folderUid: general", "invalid uid for folder provided"}};
  for (const auto& [provider, failure] : refusals) {
    Configure(tree + Provider("files", folder / "tree", provider));
    EXPECT_FAILS(Restart(), testing::HasSubstr(failure));
  }
}

// Titles such as "C" and "C++" give the same slug, and it must not decide whether two dashboards
// are one. The same holds for folders, which is why each title also names a directory.
TEST_P(ProvisionedDashboardsTest, OfDifferentTitlesAreApartThoughTheirSlugsAreNot) {
  // MariaDB takes the last two for one title.
  const std::vector<std::string> titles{"C", "C++", "実験環境", "試験環境", "Bán hàng", "Bản hàng"};
  // Where the last two count as one title, five of the six remain, both for files and for
  // directories.
  const size_t count = GetParam() == migrator::MySQL ? titles.size() - 1 : titles.size();
  for (size_t i = 0; i < titles.size(); ++i) {
    Write(text::Format("files/%d.json", i), titles[i], text::Format(R"(,"uid":"uid%d")", i));
    Write(text::Format("tree/%s/a.json", titles[i]), "In " + titles[i]);
  }
  Configure(Provider("files", folder / "files", "folder: Files") +
            Provider("tree", folder / "tree", "", /*options=*/"foldersFromFilesStructure: true"));
  const LogCapture log;
  ASSERT_OK(Restart());
  const IDs ids = Dashboards();
  ASSERT_OK(Walk());
  ASSERT_OK(Restart());
  EXPECT_EQ(Dashboards(), ids);
  // Once `count` from the files and once from the tree. The folders below are one for "Files" and
  // one for each distinct directory title.
  EXPECT_THAT(ids, SizeIs(2 * count));
  EXPECT_THAT(Rows(/*folders=*/true), SizeIs(1 + count));
  for (const Row& row : Rows()) {
    // Still version 1 after a further walk and a restart: no file has written over the dashboard
    // of another.
    EXPECT_EQ(row.Version, 1) << row.Title;
  }
  // The reader doesn't wait for the dashboard with the other title to go.
  for (const auto& failure : log.Find("failed to save dashboard")) {
    // On databases that tell all six titles apart the log has no such entry, and the loop does
    // nothing.
    EXPECT_THAT(failure, testing::Contains(Pair("error", ErrDashboardNameIndistinct.Text())));
  }
}

// Two files lay claim to one dashboard, b.json by its tie and title, a.json by the uid. In the end
// each must have its own.
TEST_P(ProvisionedDashboardsTest, GetTheirOwnAfterTwoFilesHaveSharedOne) {
  // Files of one slug have once replaced each other's dashboard, which kept the uid of the first.
  Configure(Provider("files", folder / "files"));
  Write("files/b.json", "C++", R"(,"uid":"b")");
  ASSERT_OK(Restart());
  // Brings about that state directly: the dashboard of b.json now has the uid that a.json is about
  // to ask for.
  MUST(graph.SQLStore->NewSession(ctx).Exec("UPDATE dashboard SET uid = 'a'"));
  Write("files/a.json", "C", R"(,"uid":"a")");
  ASSERT_OK(Walk());
  ASSERT_OK(Walk());
  // The rows are sorted by id, so the older one has gone to a.json, whose uid it had, and b.json
  // has a new one.
  EXPECT_THAT(Rows(), ElementsAre(testing::Field(&Row::Title, "C"), testing::Field(&Row::Title, "C++")));
}

// A byte order mark is skipped. Bytes that aren't UTF-8 are replaced, and the rest of the
// dashboard is kept with a warning that tells where they are.
TEST_P(ProvisionedDashboardsTest, KeepWhatTheirEncodingAllows) {
  Configure(Provider("files", folder / "files"));
  folder.Write("files/mark.json", "\xEF\xBB\xBF{\"title\":\"Überblick\"}");
  // The escape is split into two, since \xB0C would be read as a single longer one. The "ü" in the
  // first line is valid UTF-8 and must not be what the warning points to.
  const std::string latin1 = folder.Write("files/latin1.json", "{\"unit\":\"ü\",\n\"title\":\"20 \xB0\x43\"}");
  const LogCapture log;
  ASSERT_OK(Restart());
  ASSERT_OK(Walk());
  EXPECT_THAT(Dashboards(), UnorderedElementsAre(Pair("Überblick", testing::_), Pair("20 \uFFFDC", testing::_)));
  const auto warnings = [&] { return log.Find("Dashboard file is not in UTF-8, so characters of it are lost"); };
  EXPECT_THAT(warnings(),
              ElementsAre(testing::AllOf(testing::Contains(Pair("file", latin1)), testing::Contains(Pair("line", "2")),
                                         testing::Contains(Pair("column", "13")))));
  folder.Write("files/latin1.json", "{\"title\":\"21 \xB0\x43\"}");
  ASSERT_OK(Walk());
  // The edited file is reported anew, which makes two warnings in all.
  EXPECT_THAT(warnings(), SizeIs(2));
}

// Providers that share a uid or a title may not save until the duplicate is gone. Otherwise the
// files would overwrite each other's dashboard with each walk.
TEST_P(ProvisionedDashboardsTest, AreNotOverwrittenByDuplicates) {
  Configure(Provider("a", folder / "a") + Provider("b", folder / "b") + Provider("c", folder / "c"));
  Write("a/a.json", "A", R"(,"uid":"same")");
  Write("b/b.json", "B", R"(,"uid":"same")");
  Write("c/c.json", "C");
  for (int number = 0; number < 256; ++number) {  // As many as an overflowing counter would take for none.
    // The two spellings differ only in case and a space at the end, and count as one title.
    Write(text::Format("c/same%d.json", number), number % 2 == 0 ? "Same" : "SAME ");
  }
  const LogCapture log;
  ASSERT_OK(Restart());
  EXPECT_THAT(
      log.Find("the same UID is used more than once"),
      ElementsAre(testing::AllOf(testing::Contains(Pair("times", "2")), testing::Contains(Pair("providers", "a, b")))));
  // One entry for all 256 files, not one for each, and it gives the title in the spelling of the
  // even numbers.
  EXPECT_THAT(
      log.Find("dashboard title is not unique in folder"),
      ElementsAre(testing::AllOf(testing::Contains(Pair("times", "256")), testing::Contains(Pair("title", "Same")))));

  const IDs ids = Dashboards();
  Write("a/a.json", "New A", R"(,"uid":"same")");
  Write("c/c.json", "New C");
  ASSERT_OK(Walk());
  // Neither edit is saved, not even that of c.json, which is no duplicate itself: the restriction
  // is on the provider.
  EXPECT_EQ(Dashboards(), ids);

  MUST(os::Remove(folder / "b/b.json"));
  ASSERT_OK(Walk());  // Only its end tells that the duplicate is gone.
  ASSERT_OK(Walk());
  EXPECT_THAT(Dashboards(), testing::Contains(testing::Key("New A")));
  // Provider "c" still has its duplicates, so its edit keeps waiting, while "a" is free again.
  EXPECT_THAT(Dashboards(), testing::Contains(Pair("C", ids.at("C"))));
}

// Two servers with one database walk the same files at the same time. Each must cope with the
// other having just made a dashboard or the folder, without making it twice.
TEST_P(ProvisionedDashboardsTest, OfServersThatStartTogetherAreMadeOnce) {
  Configure(Provider("files", folder / "files", "folder: Ops"));
  for (int number = 0; number < 20; ++number) {
    Write(text::Format("files/%d.json", number), text::Format("Dashboard %d", number),
          number % 2 == 0 ? text::Format(R"(,"uid":"uid%d")", number) : "");
  }
  // The second console works on the database of the first, with services of its own.
  Console second({.Beside = &console});
  const std::unique_ptr<Provisioner> ours = New(console);
  const std::unique_ptr<Provisioner> theirs = New(second);
  const LogCapture log;
  tasks::Group servers;
  for (Provisioner* server : {ours.get(), theirs.get()}) {
    servers.Start([server](const Context& running) { return server->Provision(running); });
  }
  ASSERT_OK(servers.Wait());
  const IDs ids = Dashboards();
  EXPECT_THAT(ids, SizeIs(20));
  EXPECT_THAT(Rows(/*folders=*/true), SizeIs(1));
  // Losing the race to the other server must not be reported as a failure either.
  EXPECT_THAT(log.Find("failed to save dashboard"), IsEmpty());

  // Pairs exchange their titles.
  for (int number = 0; number < 20; ++number) {
    // `number ^ 1` swaps the numbers in pairs: 0 with 1, 2 with 3. In each pair the even file has
    // a uid and the odd one has none.
    Write(text::Format("files/%d.json", number), text::Format("Dashboard %d", number ^ 1),
          number % 2 == 0 ? text::Format(R"(,"uid":"uid%d")", number) : "");
  }
  for (Provisioner* server : {ours.get(), theirs.get()}) {
    servers.Start([server](const Context& running) { return server->Provision(running); });
  }
  ASSERT_OK(servers.Wait());
  // One more walk by a single server completes whatever the two have left undone by getting in
  // each other's way.
  ASSERT_OK(ours->Provision(ctx));
  for (const auto& [title, id] : Dashboards()) {
    const int number = std::stoi(title.substr(title.find(' ')));
    // The title "Dashboard 1" is in 0.json now, so the dashboard that has it must be the one that
    // was "Dashboard 0" before.
    EXPECT_EQ(id, ids.at(text::Format("Dashboard %d", number ^ 1)));
  }
}

}  // namespace
}  // namespace lumeris::provisioning::dashboards
