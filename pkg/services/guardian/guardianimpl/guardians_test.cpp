/*
 * Runs the same scenarios with access control on and off, and checks where the two kinds of
 * guardian agree and where they differ. The fixture sets up a console with users and a team. Tests
 * make folders and dashboards with `NewRow`, replace their permissions with `Permit` and question
 * a guardian from `Guard`. `Entries` turns short texts into permission lists, and `Allowed` turns
 * a guardian's answers into a text that is easy to compare.
 */
#include "pkg/services/guardian/guardianimpl/guardians.h"

#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/models/dashboard.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::guardian {
namespace {

using models::PermissionType;
using testkit::MainOrgID;

const std::map<std::string, PermissionType> Levels{
    {"View", PermissionType::View}, {"Edit", PermissionType::Edit}, {"Admin", PermissionType::Admin}};

/// The folder "Shop" with the dashboard "Sales", made by the first administrator, and under either kind of guardian
/// people named after their roles. Bob is a Viewer too, and in the team "crew".
class GuardiansTest : public ::testing::TestWithParam<bool> {
 protected:
  // `settings` comes last and so lands in the [users] section, where viewers_can_edit belongs.
  // `GetParam()` works this early because GoogleTest sets the parameter before it constructs the
  // fixture.
  explicit GuardiansTest(std::string_view settings = "")
      : console(text::Format("[rbac]\nenabled = %t\n[users]\nhidden_users = vera\n%s", GetParam(), settings)) {
    MUST(graph.RoleRegistry->RegisterFixedRoles(ctx));
    MUST(graph.Teams->AddTeamMember(people.at("bob").ID, MainOrgID, crew, false, PermissionType::None));
  }

  // Without a parent this makes a folder, otherwise a dashboard: `NewRow("Shop")` is a folder at
  // the root, `NewRow("Sales", folder.Id)` a dashboard in it.
  models::Dashboard NewRow(std::string_view title, int64_t folderID = 0) {
    // Kept in a variable because `dto` holds its address until the save is done.
    const user::SignedInUser admin = console.Identity(console.Admin());
    dashboards::SaveDashboardDTO dto{.OrgId = MainOrgID, .User = &admin, .Dashboard = models::NewDashboard(title)};
    dto.Dashboard.FolderId = folderID;
    dto.Dashboard.IsFolder = folderID == 0;
    return MUST(graph.Dashboards->SaveDashboard(ctx, dto, true));
  }

  /// Of texts such as "Viewer View, bob Edit, crew Admin".
  std::vector<models::DashboardACL> Entries(std::string_view texts) const {
    std::vector<models::DashboardACL> entries;
    for (const std::string& entry : text::FieldsBy(texts, ",")) {
      const std::vector<std::string> words = text::Fields(entry);
      // A level that isn't in `Levels` throws here. An unknown holder doesn't: whatever is neither
      // a person nor "crew" is taken for a role, as in "Viewer View".
      models::DashboardACL& made = entries.emplace_back(models::DashboardACL{.Permission = Levels.at(words[1])});
      if (const auto person = people.find(words[0]); person != people.end()) {
        made.UserID = person->second.ID;
      } else if (words[0] == "crew") {
        made.TeamID = crew;
      } else {
        made.Role = roletype::RoleType(words[0]);
      }
    }
    return entries;
  }

  // Replaces the whole list, so what the row granted when it was created is gone unless the texts
  // repeat it.
  void Permit(const models::Dashboard& row, std::string_view texts) {
    dashboards::testkit::SetPermissions(graph, row, Entries(texts));
  }

  // Give it a variable that lives as long as the guardian, which may refer to it rather than copy
  // it.
  std::unique_ptr<DashboardGuardian> Guard(int64_t id, const user::SignedInUser& user) {
    return graph.Guardians->New(ctx, id, MainOrgID, user);
  }

  std::string Allowed(const models::Dashboard& row, const std::string& person) {
    const user::SignedInUser user = console.Identity(people.at(person));
    const auto guardian = Guard(row.Id, user);
    // One guardian answers all of these in this order, and the result keeps the order, so expected
    // texts must too. Viewing is the first question and the only one that may have permissions
    // read anew. "fill" means creating a dashboard inside the row, so it isn't asked for a
    // dashboard.
    const std::pair<std::string_view, bool> answers[] = {
        {"view", MUST(guardian->CanView())},   {"edit", MUST(guardian->CanEdit())},
        {"save", MUST(guardian->CanSave())},   {"delete", MUST(guardian->CanDelete())},
        {"admin", MUST(guardian->CanAdmin())}, {"fill", row.IsFolder && MUST(guardian->CanCreate(row.Id, false))}};
    std::vector<std::string_view> allowed;
    for (const auto& [action, isAllowed] : answers) {
      if (isAllowed) {
        allowed.push_back(action);
      }
    }
    return text::Join(allowed, " ");
  }

  // The order of these members matters, since they are initialised from top to bottom: `graph`
  // comes from `console`, `people` are made through it, and `crew` needs both `graph` and `ctx`.
  const Context ctx;
  testkit::Console console;
  wiring::Graph& graph = console.Services();
  const std::map<std::string, testkit::Account> people{{"adam", console.NewUser("adam", "Admin")},
                                                       {"edna", console.NewUser("edna", "Editor")},
                                                       {"vera", console.NewUser("vera", "Viewer")},
                                                       {"bob", console.NewUser("bob", "Viewer")}};
  const int64_t crew = MUST(graph.Teams->CreateTeam(ctx, "crew", "", MainOrgID)).Id;
};

// A fixture of its own, because the settings are fixed once the console is constructed.
class GuardiansWhereViewersEditTest : public GuardiansTest {
 protected:
  GuardiansWhereViewersEditTest() : GuardiansTest("viewers_can_edit = true") {}
};

// Becomes part of the test's name, for which GoogleTest allows only letters, digits and
// underscores.
std::string KindName(const ::testing::TestParamInfo<bool>& kind) {
  return kind.param ? "access_control" : "legacy";
}
INSTANTIATE_TEST_SUITE_P(, GuardiansTest, ::testing::Bool(), KindName);
INSTANTIATE_TEST_SUITE_P(, GuardiansWhereViewersEditTest, ::testing::Bool(), KindName);

TEST_P(GuardiansTest, AUserMayDoWhatTheDashboardOrItsFolderGrants) {
  // Marks a row for which `Permit` isn't called, so that it keeps the list from its creation.
  constexpr std::string_view Untouched = "as created";
  const std::string editor = "view edit save delete";
  // With bob Edit on the folder and vera View on the dashboard, vera sees the dashboard but not
  // the folder, whose new list no longer names the Viewer role. For the same reason edna loses
  // everything when the folder's list is only crew View, while adam keeps everything as an Admin.
  // Bob gets his rights there through the team.
  const struct {
    std::string_view OnFolder;
    std::string_view OnDashboard;
    std::string Person;
    std::string InFolder;
    std::string InDashboard;
  } cases[] = {
      {Untouched, Untouched, "adam", editor + " admin fill", editor + " admin"},
      {Untouched, Untouched, "edna", editor + " fill", editor},
      {Untouched, Untouched, "vera", "view", "view"},
      {Untouched, "bob Edit", "bob", "view", editor},
      {Untouched, "crew Admin", "bob", "view", editor + " admin"},
      {Untouched, "crew Admin", "vera", "view", "view"},
      {"bob Edit", Untouched, "bob", editor + " fill", editor},
      {"bob Edit", "vera View", "vera", "", "view"},
      {"crew View", Untouched, "bob", "view", "view"},
      {"crew View", Untouched, "edna", "", ""},
      {"crew View", Untouched, "adam", editor + " admin fill", editor + " admin"},
  };
  int number = 0;
  for (const auto& test : cases) {
    // Each case gets a new folder, so no permissions carry over from the one before. The number
    // counts from 1 and is printed when a case fails.
    const models::Dashboard folder = NewRow(text::Format("Folder %d", ++number));
    const models::Dashboard dashboard = NewRow("Sales", folder.Id);
    if (test.OnFolder != Untouched) {
      Permit(folder, test.OnFolder);
    }
    if (test.OnDashboard != Untouched) {
      Permit(dashboard, test.OnDashboard);
    }
    EXPECT_EQ(Allowed(folder, test.Person), test.InFolder) << number;
    EXPECT_EQ(Allowed(dashboard, test.Person), test.InDashboard) << number;
  }
}

TEST_P(GuardiansWhereViewersEditTest, ViewersEditWithoutSaving) {
  const models::Dashboard folder = NewRow("Shop");
  // "save" is missing because the setting only lowers what `CanEdit` asks for. The dashboard below
  // answers alike, through what its folder grants.
  EXPECT_EQ(Allowed(folder, "vera"), "view edit");
  EXPECT_EQ(Allowed(NewRow("Sales", folder.Id), "vera"), "view edit");
}

TEST_P(GuardiansTest, AtTheRootEditorsCreate) {
  for (const auto& [person, isEditor] : {std::pair("edna", true), std::pair("vera", false)}) {
    const user::SignedInUser user = console.Identity(people.at(person));
    EXPECT_EQ(MUST(Guard(0, user)->CanCreate(0, false)), isEditor);
    EXPECT_EQ(MUST(Guard(0, user)->CanCreate(0, true)), isEditor);
    // Creating at the root works without a row, but viewing needs one for its scope. Id 0 has
    // none, so with access control even edna's question fails, while the legacy kind finds entries
    // for the root that let both roles view.
    if (GetParam()) {
      EXPECT_FAILS(Guard(0, user)->CanView(), dashboards::ErrDashboardIdentifierMissing);
    } else {
      EXPECT_TRUE(MUST(Guard(0, user)->CanView()));
    }
  }
}

TEST_P(GuardiansTest, OnlyTheFirstQuestionHasPermissionsReadAnew) {
  // This identity is older than the folder, so the first question may need permissions read anew.
  // The second has to manage with what the first left in the guardian.
  const user::SignedInUser edna = console.Identity(people.at("edna"));
  const models::Dashboard folder = NewRow("Shop");
  const auto guardian = Guard(folder.Id, edna);
  EXPECT_TRUE(MUST(guardian->CanDelete()));
  EXPECT_TRUE(MUST(guardian->CanSave()));

  const user::SignedInUser vera = console.Identity(people.at("vera"));
  const auto countReadings = [&] { return graph.Metrics->AccessPermissionsDuration.Read().Count; };
  // Taken after vera's identity is made, so readings for that don't count. Viewing is allowed and
  // uses up the first question, and the two refusals after it must then cause no reading.
  const uint64_t before = countReadings();
  const auto forViewer = Guard(folder.Id, vera);
  EXPECT_TRUE(MUST(forViewer->CanView()));
  EXPECT_FALSE(MUST(forViewer->CanSave()));
  EXPECT_FALSE(MUST(forViewer->CanAdmin()));
  EXPECT_EQ(countReadings(), before);
}

TEST_P(GuardiansTest, ADashboardOfAnotherOrganisationIsClosed) {
  const models::Dashboard folder = NewRow("Shop");
  const int64_t otherOrg = console.NewOrg("Other");
  // An Editor, because the legacy guardian lets an Admin of the organisation pass without reading
  // anything.
  const user::SignedInUser stranger = console.Identity(console.NewUser("sam", "Editor", otherOrg), otherOrg);
  const auto guardian = graph.Guardians->New(ctx, folder.Id, otherOrg, stranger);
  // A failure counts as closed just like a refusal. With access control the folder can't be read
  // in the other organisation, so the question fails instead of answering false.
  EXPECT_FALSE(guardian->CanView().Or(false));
  EXPECT_FALSE(guardian->CanSave().Or(false));
}

TEST_P(GuardiansTest, ANewListMustNeitherRepeatNorLowerWhatIsGranted) {
  const models::Dashboard folder = NewRow("Shop");
  const models::Dashboard dashboard = NewRow("Sales", folder.Id);
  Permit(folder, "bob Edit, crew Admin");
  // Each list is proposed for the dashboard, whose folder grants bob Edit and crew Admin, and must
  // leave the person with Admin. For bob, View and Edit aren't higher than the inherited Edit, but
  // Admin is. The last list is valid and leaves vera with Edit, so the answer is false and not an
  // error.
  const struct {
    std::string Person;
    std::string_view List;
    Result<bool> Answer;
  } cases[] = {
      {"adam", "", true},
      {"adam", "Admin Admin", ErrPermissionAlreadyExists},
      {"adam", "vera View, vera Edit", ErrPermissionAlreadyExists},
      {"adam", "bob View", ErrOverrideNotHigher},
      {"adam", "bob Edit", ErrOverrideNotHigher},
      {"adam", "bob Admin", true},
      {"bob", "vera View", true},  // As a member of the crew.
      {"vera", "vera Admin", true},
      {"vera", "vera Edit, Viewer View", false},
  };
  for (const auto& test : cases) {
    const user::SignedInUser user = console.Identity(people.at(test.Person));
    const Result<bool> answer =
        Guard(dashboard.Id, user)->CheckPermissionBeforeUpdate(PermissionType::Admin, Entries(test.List));
    // With access control the answer is true whatever the case expects. The conditional gives a
    // temporary, which lives on as long as this reference.
    const Result<bool>& expected = GetParam() ? Result<bool>(true) : test.Answer;
    // Stops the test on a mismatch, because the lines below read a value or an error that only the
    // expected state has.
    ASSERT_EQ(answer.Ok(), expected.Ok()) << test.List;
    if (expected.Ok()) {
      EXPECT_EQ(*answer, *expected) << test.List;
    } else {
      EXPECT_FAILS(answer, expected.Err());
    }
  }
}

TEST_P(GuardiansTest, AListShowsWhatIsGranted) {
  const models::Dashboard folder = NewRow("Shop");
  const models::Dashboard dashboard = NewRow("Sales", folder.Id);
  Permit(folder, "bob Edit, Viewer View");
  Permit(dashboard, "bob View, edna Admin, crew Edit");
  const user::SignedInUser adam = console.Identity(people.at("adam"));
  const auto listed = [](const std::vector<models::DashboardACLInfoDTO>& acl) {
    std::set<std::string> entries;
    for (const models::DashboardACLInfoDTO& entry : acl) {
      const std::string role = entry.Role ? entry.Role->String() : "";
      // Each entry has one holder, so two of the three names are empty and add nothing. This gives
      // texts such as "inherited bob Edit" or "crew Edit".
      entries.insert(text::Concat(entry.Inherited ? "inherited " : "", entry.UserLogin, entry.Team, role, " ",
                                  entry.PermissionName));
    }
    return entries;
  };
  using testing::UnorderedElementsAre;
  const auto guardian = Guard(dashboard.Id, adam);
  if (GetParam()) {
    // With access control the folder's entries aren't listed. Nothing covers bob View then, and
    // both lists are the same.
    const auto own = UnorderedElementsAre("bob View", "edna Admin", "crew Edit");
    EXPECT_THAT(listed(MUST(guardian->GetACL())), own);
    EXPECT_THAT(listed(MUST(guardian->GetACLWithoutDuplicates())), own);
    EXPECT_EQ(MUST(guardian->GetACL())[0].Url, dashboard.GetUrl());
  } else {
    EXPECT_THAT(listed(MUST(guardian->GetACL())), UnorderedElementsAre("inherited bob Edit", "inherited Viewer View",
                                                                       "bob View", "edna Admin", "crew Edit"));
    // Bob View is dropped because the inherited bob Edit allows more. Crew Edit stays although bob
    // is in the crew, since entries are compared by holder and not by who profits from them.
    EXPECT_THAT(listed(MUST(guardian->GetACLWithoutDuplicates())),
                UnorderedElementsAre("inherited bob Edit", "inherited Viewer View", "edna Admin", "crew Edit"));
  }
}

TEST_P(GuardiansTest, OnlyOthersThanTheHiddenUserAndServerAdministratorsAreKeptFromHerEntries) {
  const models::Dashboard folder = NewRow("Shop");
  const models::Dashboard dashboard = NewRow("Sales", folder.Id);
  // Has another level than vera's entry on the dashboard, so the inherited one would be noticed if
  // it were returned.
  Permit(folder, "vera Edit");
  Permit(dashboard, "vera Admin, bob View");
  const auto hiddenFrom = [&](const testkit::Account& account) {
    const user::SignedInUser user = console.Identity(account);
    std::vector<std::pair<int64_t, PermissionType>> hidden;
    for (const models::DashboardACL& entry : MUST(Guard(dashboard.Id, user)->GetHiddenACL(*graph.Cfg))) {
      EXPECT_EQ(entry.DashboardID, dashboard.Id);
      hidden.emplace_back(entry.UserID, entry.Permission);
    }
    return hidden;
  };
  const int64_t vera = people.at("vera").ID;
  // Administering the organisation isn't enough to see hidden users, so adam gets vera's entry to
  // keep. Bob's isn't returned, as he isn't in hidden_users.
  EXPECT_THAT(hiddenFrom(people.at("adam")), testing::ElementsAre(std::pair(vera, PermissionType::Admin)));
  EXPECT_THAT(hiddenFrom(people.at("vera")), testing::IsEmpty());
  EXPECT_THAT(hiddenFrom(console.Admin()), testing::IsEmpty());
}

}  // namespace
}  // namespace lumeris::guardian
