#include "pkg/models/user.h"

#include "base/text/strings.h"
#include "pkg/events/events.h"
#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/util/encoding.h"

namespace lumeris::sqlstore::testkit {
namespace {

using testing::ElementsAre;

class UserStoreTest : public AccountsTest {};
ON_ALL_DATABASES(UserStoreTest);

TEST_P(UserStoreTest, CreatesAUserWithOrganisationAndMembershipOrNothing) {
  around.Cfg.AutoAssignOrg = false;
  const auto created = Listen<events::UserCreated>();
  const user::User ann = StoredUser(MUST(store.CreateUser(ctx, {.Login = "ann", .Password = "secret"})).ID);
  EXPECT_EQ(ann.Email, "ann");
  EXPECT_EQ(ann.Password, util::EncodePassword("secret", ann.Salt));
  EXPECT_EQ(ann.LastSeenAt, around.Clock.Now().AddDate(-10, 0, 0));
  const auto orgs = MUST(store.GetUserOrgList(ctx, {ann.ID}));
  ASSERT_EQ(orgs.size(), 1);
  EXPECT_EQ(std::tie(orgs[0].OrgId, orgs[0].Name, orgs[0].Role), std::tuple(ann.OrgID, "ann", roletype::RoleAdmin));

  EXPECT_FAILS(store.CreateUser(ctx, {.Login = "ann", .OrgName = "Second"}), user::ErrUserAlreadyExists);
  EXPECT_FAILS(store.GetOrgByName("Second"), models::ErrOrganizationNotFound);
  EXPECT_THAT(Pluck(*created, &events::UserCreated::Id), ElementsAre(ann.ID));
}

TEST_P(UserStoreTest, OfTwoWhoTakeALoginAtOnceOneIsToldSo) {
  const auto first = [&](const Context& inside) { return store.CreateUser(inside, {.Login = "ann"}).Status(); };
  // The last time, there is an organisation "ann", which the deleted user has left.
  for (const bool assigns : {true, false, false}) {
    around.Cfg.AutoAssignOrg = assigns;
    EXPECT_FAILS(Race(first, [&] { return store.CreateUser(ctx, {.Login = "ann"}).Status(); }),
                 user::ErrUserAlreadyExists);
    MUST(store.DeleteUser(ctx, {MUST(store.GetUserByLogin(ctx, {"ann"})).ID}));
  }
}

TEST_P(UserStoreTest, AssignsTheOrganisationAndRoleThatAreAskedFor) {
  const int64_t other = NewOrg("Other");
  const int64_t ann = NewUser("ann", {.OrgID = other, .DefaultOrgRole = "Editor"});
  EXPECT_EQ(CountRows(store, "org_user", "user_id = ? AND org_id = ? AND role = 'Editor'", {ann, other}), 1);
  EXPECT_EQ(StoredUser(NewUser("bob", {.SkipOrgSetup = true})).OrgID, -1);

  EXPECT_FAILS(store.CreateUser(ctx, {.Login = "cy", .OrgID = 99}), models::ErrOrganizationNotFound);
  around.Cfg.AutoAssignOrgId = 5;
  EXPECT_FAILS(store.CreateUser(ctx, {.Login = "cy"}), "could not create user: organization ID 5 does not exist");
}

TEST_P(UserStoreTest, LooksUpByAddressBeforeLogin) {
  const int64_t odd = NewUser("ann@example.org", {.Email = "odd@example.org"});
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"ann@example.org"})).ID, odd);
  EXPECT_FAILS(store.GetUserByEmail(ctx, {"ann@example.org"}), user::ErrUserNotFound);

  const int64_t ann = NewUser("ann");
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"ann@example.org"})).ID, ann);
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"ann"})).ID, ann);
  EXPECT_EQ(MUST(store.GetUserByEmail(ctx, {"odd@example.org"})).ID, odd);
  EXPECT_EQ(MUST(store.GetUserById(ctx, {ann})).Login, "ann");
}

TEST_P(UserStoreTest, ALoginOfOnesOwnTakesNobodysAddress) {
  const int64_t eva = NewUser("eva", {.Email = "Έύα@example.org"});
  const int64_t eve = NewUser("eve");
  for (const bool ignoreCase : {false, true}) {
    around.Cfg.CaseInsensitiveLogin = ignoreCase;
    EXPECT_OK(store.UpdateUser(ctx, {.Login = "έύα@example.org", .UserId = eve}));
    EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"Έύα@example.org"})).ID, eva);
    // Only these databases ever found Eva by her address in small letters.
    if (GetParam() == "mysql" || (ignoreCase && GetParam() == "postgres")) {
      EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"έύα@example.org"})).ID, eva);
    }
  }
}

TEST_P(UserStoreTest, NobodyMakesAnothersLoginHisOwnAddress) {
  const int64_t carl = NewUser("carl@example.org", {.Email = "carl.b@example.org"});
  const int64_t ed = NewUser("ed");
  for (const bool ignoreCase : {true, false}) {
    around.Cfg.CaseInsensitiveLogin = ignoreCase;
    for (const std::string email : {"carl@example.org", "Carl@Example.org"}) {
      // Where case counts, the second is another address, but not to MySQL.
      const bool isTaken = ignoreCase || email == "carl@example.org" || GetParam() == "mysql";
      const Result<> changed = store.UpdateUser(ctx, {.Email = email, .UserId = ed, .IsOwnChange = true});
      EXPECT_EQ(changed.Is(user::ErrCaseInsensitive), isTaken) << email;
      EXPECT_OK(store.UpdateUser(ctx, {.Email = "ed@example.org", .UserId = ed}));
      const auto signedUp = store.CreateUser(ctx, {.Email = email, .Login = "eve", .IsSelfNamed = true});
      EXPECT_EQ(signedUp.Is(user::ErrUserAlreadyExists), isTaken) << email;
      EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"carl@example.org"})).ID, carl);
    }
  }
  // Only a collation takes this address for Carl's login.
  EXPECT_OK(store.CreateUser(ctx, {.Email = "cárl@example.org", .Login = "cárl", .IsSelfNamed = true}));

  const int64_t dee = NewUser("dee@example.org", {.Email = "dee.b@example.org"});
  EXPECT_OK(store.UpdateUser(ctx, {.Email = "dee@example.org", .UserId = dee, .IsOwnChange = true}));
}

TEST_P(UserStoreTest, WhoGetsAnothersLoginAsHisAddressKeepsIt) {
  NewUser("carl@example.org", {.Email = "carl.b@example.org"});
  NewUser("dee@example.org", {.Email = "dee.b@example.org"});
  const int64_t ed = NewUser("ed");
  EXPECT_OK(store.UpdateUser(ctx, {.Email = "carl@example.org", .UserId = ed}));
  EXPECT_OK(store.UpdateUser(ctx, {.Name = "Ed", .Email = "carl@example.org", .UserId = ed, .IsOwnChange = true}));
  EXPECT_EQ(StoredUser(ed).Name, "Ed");
  EXPECT_OK(store.CreateUser(ctx, {.Email = "dee@example.org", .Login = "from a directory"}));
}

TEST_P(UserStoreTest, AnEmptyKeyIsNobody) {
  EXPECT_FAILS(store.GetUserById(ctx, {0}), user::ErrUserNotFound);
  EXPECT_FAILS(store.GetUserByLogin(ctx, {""}), user::ErrUserNotFound);
  EXPECT_FAILS(store.GetUserByEmail(ctx, {""}), user::ErrUserNotFound);
  EXPECT_FAILS(store.DeleteUser(ctx, {0}), user::ErrUserNotFound);

  EXPECT_OK(store.ChangeUserPassword(ctx, {.NewPassword = "everybody's"}));
  EXPECT_OK(store.UpdateUserPermissions(0, false));
  EXPECT_NE(StoredUser(AdminID).Password, "everybody's");
}

TEST_P(UserStoreTest, LeavesServiceAccountsAlone) {
  const int64_t robot = NewUser("robot", {.IsServiceAccount = true});
  EXPECT_FAILS(store.GetUserById(ctx, {robot}), user::ErrUserNotFound);
  EXPECT_FAILS(store.GetUserByLogin(ctx, {"robot"}), user::ErrUserNotFound);
  EXPECT_FAILS(store.GetUserByEmail(ctx, {"robot@example.org"}), user::ErrUserNotFound);
  EXPECT_FAILS(store.GetUserProfile(ctx, {robot}), user::ErrUserNotFound);
  EXPECT_FAILS(store.DisableUser(ctx, {robot, true}), user::ErrUserNotFound);
  EXPECT_FAILS(store.DeleteUser(ctx, {robot}), user::ErrUserNotFound);
  EXPECT_FAILS(store.CreateUser(ctx, {.Login = "robot"}), user::ErrUserAlreadyExists);
  EXPECT_TRUE(MUST(store.GetUserOrgList(ctx, {robot})).empty());

  EXPECT_OK(store.UpdateUser(ctx, {.Name = "Person", .UserId = robot}));
  EXPECT_OK(store.ChangeUserPassword(ctx, {.NewPassword = "hash", .UserId = robot}));
  EXPECT_OK(store.UpdateUserPermissions(robot, true));
  EXPECT_OK(store.BatchDisableUsers(ctx, {{robot}, true}));
  EXPECT_OK(store.UpdateUserLastSeenAt(ctx, {robot}));
  const user::User stored = StoredUser(robot);
  EXPECT_EQ(std::tie(stored.Name, stored.Password, stored.IsAdmin, stored.IsDisabled),
            std::tuple("", "", false, false));
  EXPECT_EQ(stored.LastSeenAt, around.Clock.Now());
}

TEST_P(UserStoreTest, ANameThatOnlyACollationTakesForAnotherIsNobodys) {
  NewUser("bob");
  for (const bool ignoreCase : {false, true}) {
    around.Cfg.CaseInsensitiveLogin = ignoreCase;
    for (const std::string& login : {std::string("\0bob", 4), std::string("bo\0b", 4), std::string("bob\0", 4),
                                     std::string("böb"), std::string("bob ")}) {
      const std::string email = login + "@example.org";
      EXPECT_FAILS(store.GetUserByLogin(ctx, {login}), user::ErrUserNotFound);
      EXPECT_FAILS(store.GetUserByLogin(ctx, {email}), user::ErrUserNotFound);
      EXPECT_FAILS(store.GetUserByEmail(ctx, {email}), user::ErrUserNotFound);
      EXPECT_FAILS(store.GetSignedInUser(ctx, {.Login = login}), user::ErrUserNotFound);
      EXPECT_FAILS(store.GetSignedInUser(ctx, {.Email = email}), user::ErrUserNotFound);
    }
  }
}

TEST_P(UserStoreTest, TellsALetterOfAsciiFromItsLookalikes) {
  const int64_t admin = StoredUser(AdminID).ID;
  const int64_t emile = NewUser("Émile");
  const int64_t kim = NewUser("kim");
  NewUser("jos\uFFFD");
  for (const bool ignoreCase : {false, true}) {
    around.Cfg.CaseInsensitiveLogin = ignoreCase;
    // The second begins with the sign for Kelvin, and the last is in Latin-1.
    for (const char* login : {"admİn", "\u212Aim", "jos\xE9"}) {
      EXPECT_FAILS(store.GetUserByLogin(ctx, {login}), user::ErrUserNotFound) << login;
      EXPECT_FAILS(store.GetUserByEmail(ctx, {text::Concat(login, "@example.org")}), user::ErrUserNotFound) << login;
      EXPECT_FAILS(store.GetSignedInUser(ctx, {.Login = login}), user::ErrUserNotFound) << login;
    }
    EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"admin"})).ID, admin);
    EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"Émile"})).ID, emile);
  }
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"KIM"})).ID, kim);
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"émile"})).ID, emile);
  EXPECT_EQ(MUST(store.GetSignedInUser(ctx, {.Login = "émile"})).UserID, emile);

  // An account with a lookalike of another's login neither makes that ambiguous nor takes it over.
  if (const auto lookalike = store.CreateUser(ctx, {.Login = "\u212Aim"}); lookalike) {
    EXPECT_EQ(lookalike->Login, "\u212Aim");
  }
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"kim"})).ID, kim);
}

TEST_P(UserStoreTest, IgnoresCaseWhenToldTo) {
  const int64_t bob = NewUser("Bob");
  around.Cfg.CaseInsensitiveLogin = true;
  EXPECT_EQ(StoredUser(NewUser("Alice")).Login, "alice");
  EXPECT_FAILS(store.CreateUser(ctx, {.Login = "ALICE"}), user::ErrUserAlreadyExists);
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"bOB"})).ID, bob);
  EXPECT_EQ(MUST(store.GetUserByEmail(ctx, {"BOB@example.org"})).ID, bob);
  EXPECT_OK(store.UpdateUser(ctx, {.Email = "Rob@Example.org", .Login = "Rob", .UserId = bob}));
  EXPECT_EQ(StoredUser(bob).Login + " " + StoredUser(bob).Email, "rob rob@example.org");

  const int64_t elodie = NewUser("Élodie");
  EXPECT_EQ(StoredUser(elodie).Login, "élodie");
  for (const char* login : {"Élodie", "élodie", "ÉLODIE@EXAMPLE.ORG"}) {
    EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {login})).ID, elodie) << login;
  }
}

TEST_P(UserStoreTest, NobodyTakesALoginThatDiffersOnlyInCase) {
  NewUser("ΕΛΕΝΗ");
  const int64_t dee = NewUser("dee");
  around.Cfg.CaseInsensitiveLogin = true;
  EXPECT_FAILS(store.CreateUser(ctx, {.Login = "ελενη"}), user::ErrUserAlreadyExists);
  EXPECT_FAILS(store.CreateUser(ctx, {.Email = "Ελενη@example.org", .Login = "x"}), user::ErrUserAlreadyExists);
  EXPECT_FALSE(store.UpdateUser(ctx, {.Login = "ελενη", .UserId = dee}).Ok());
  EXPECT_FALSE(store.UpdateUser(ctx, {.Email = "ελενη@example.org", .UserId = dee}).Ok());
  EXPECT_EQ(StoredUser(dee).Login + " " + StoredUser(dee).Email, "dee dee@example.org");
}

// MySQL's unique indexes ignore case, so accounts can't differ in it alone there.
class LoginConflictTest : public AccountsTest {};
INSTANTIATE_TEST_SUITE_P(, LoginConflictTest, testing::Values("sqlite3", "postgres"), sql::testkit::NameOfDriver);

TEST_P(LoginConflictTest, RefusesAccountsThatDifferOnlyInCase) {
  const int64_t bob = NewUser("bob");
  NewUser("BOB");
  NewUser("Cy");
  const int64_t dee = NewUser("dee");
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"bob"})).ID, bob);

  around.Cfg.CaseInsensitiveLogin = true;
  EXPECT_FAILS(store.GetUserByLogin(ctx, {"bob"}),
               "Found a conflict in user login information. 2 users already exist with either the same login or email: "
               "[bob (email:bob@example.org, id:2), BOB (email:BOB@example.org, id:3)].");
  EXPECT_FAILS(store.GetUserByEmail(ctx, {"bob@example.org"}), user::ErrCaseInsensitive);
  EXPECT_FAILS(store.GetUserById(ctx, {bob}), user::ErrCaseInsensitive);
  EXPECT_FAILS(store.UpdateUser(ctx, {.Login = "CY", .UserId = dee}), user::ErrCaseInsensitive);
  EXPECT_EQ(StoredUser(dee).Login, "dee");
}

// SQLite once told such accounts apart also where logins ignored case.
TEST_P(LoginConflictTest, AccountsThatDifferBeyondAsciiGoOnUnderTheirOwnSpelling) {
  const std::string logins[] = {"ΕΛΕΝΗ", "ελενη", "Ελένη Ä", "ελένη ä"};
  std::vector<int64_t> ids;
  for (const std::string& login : logins) {
    ids.push_back(NewUser(login));
  }
  const int64_t byLogin = NewUser("Έύα@example.org", {.Email = "other"});
  const int64_t byEmail = NewUser("eva", {.Email = "έύα@example.org"});
  const int64_t dee = NewUser("dee");

  around.Cfg.CaseInsensitiveLogin = true;
  for (size_t i = 0; i < ids.size(); i++) {
    const std::string email = logins[i] + "@EXAMPLE.org";
    EXPECT_EQ(MUST(store.GetUserById(ctx, {ids[i]})).Login, logins[i]);
    EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {logins[i]})).ID, ids[i]);
    EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {email})).ID, ids[i]);
    EXPECT_EQ(MUST(store.GetUserByEmail(ctx, {email})).ID, ids[i]);
    EXPECT_EQ(MUST(store.GetSignedInUser(ctx, {.Login = logins[i]})).UserID, ids[i]);
    EXPECT_EQ(MUST(store.GetSignedInUser(ctx, {.Email = email})).UserID, ids[i]);
  }
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"Έύα@example.org"})).ID, GetParam() == "sqlite3" ? byLogin : byEmail);
  EXPECT_EQ(MUST(store.GetUserByLogin(ctx, {"έύα@example.org"})).ID, byEmail);

  // Either could be meant.
  EXPECT_FAILS(store.GetUserByLogin(ctx, {"ελένη Ä"}), user::ErrUserNotFound);
  EXPECT_FAILS(store.GetSignedInUser(ctx, {.Login = "ελένη Ä"}), user::ErrUserNotFound);

  // An external login brings its own spelling each time.
  EXPECT_OK(store.UpdateUser(ctx, {.Name = "Ελένη", .Login = "ΕΛΕΝΗ", .UserId = ids[1]}));
  EXPECT_FAILS(store.UpdateUser(ctx, {.Login = "Έύα@EXAMPLE.org", .UserId = dee}), user::ErrCaseInsensitive);
}

TEST_P(UserStoreTest, UpdatesWhatIsGiven) {
  const int64_t ann = NewUser("ann", {.Name = "Ann", .IsAdmin = true, .IsDisabled = true});
  const Time created = around.Clock.Now();
  const auto updated = Listen<events::UserUpdated>();
  around.Clock.Advance(1h);
  ASSERT_OK(store.UpdateUser(ctx, {.Theme = "dark", .UserId = ann}));
  ASSERT_OK(store.UpdateUser(ctx, {.Name = "Anne", .UserId = ann}));
  ASSERT_OK(store.ChangeUserPassword(ctx, {.NewPassword = "hash", .UserId = ann}));

  const models::UserProfileDTO profile = MUST(store.GetUserProfile(ctx, {ann}));
  EXPECT_EQ(std::tie(profile.Id, profile.OrgId, profile.Name, profile.Login, profile.Email, profile.Theme),
            std::tuple(ann, MainOrgID, "Anne", "ann", "ann@example.org", "dark"));
  EXPECT_TRUE(profile.IsZephrinAdmin && profile.IsDisabled);
  EXPECT_EQ(profile.CreatedAt, created);
  EXPECT_EQ(profile.UpdatedAt, created + 1h);
  EXPECT_EQ(StoredUser(ann).Password, "hash");
  EXPECT_THAT(Pluck(*updated, &events::UserUpdated::Name), ElementsAre("", "Anne"));

  for (const uint64_t bits : {5, 0}) {
    ASSERT_OK(store.SetUserHelpFlag(ctx, {{bits}, ann}));
    EXPECT_EQ(StoredUser(ann).HelpFlags1.Bits, bits);
  }
}

TEST_P(UserStoreTest, RemembersWhoChoseLoginAndAddress) {
  const int64_t ann = NewUser("ann");
  const models::UpdateUserCommand own{.UserId = ann, .IsOwnChange = true};
  const models::UpdateUserCommand others{.UserId = ann};
  const struct {
    const models::UpdateUserCommand& by;
    const char* email;
    const char* login;
    bool isSelfNamed;
    bool ignoreCase = false;
  } changes[] = {
      {own, "ann@example.org", "ann", false},
      {own, "ann@example.org", "ANN", false, true},
      {own, "ann@example.net", "ann", true},
      {own, "", "", true},
      {others, "ann@example.net", "ann", true},
      {others, "", "anne", false},
      {own, "", "ann", true},
      {others, "ann@example.org", "", false},
  };
  for (const auto& [by, email, login, isSelfNamed, ignoreCase] : changes) {
    around.Cfg.CaseInsensitiveLogin = ignoreCase;
    models::UpdateUserCommand change = by;
    change.Name = "Ann";
    change.Email = email;
    change.Login = login;
    ASSERT_OK(store.UpdateUser(ctx, change));
    EXPECT_EQ(StoredUser(ann).IsSelfNamed, isSelfNamed) << email << " " << login << " " << by.IsOwnChange;
  }
  ASSERT_OK(store.UpdateUser(ctx, {.Login = "root", .UserId = AdminID, .IsOwnChange = true}));
  EXPECT_FALSE(StoredUser(AdminID).IsSelfNamed);
}

TEST_P(UserStoreTest, APasswordReplacesOnlyTheOneThatAllowedTheChange) {
  const int64_t ann = NewUser("ann", {.Password = "sesame"});
  const std::string known = StoredUser(ann).Password;
  const auto end = [&](const Context& inside) { return store.ChangeUserPassword(inside, {.UserId = ann}); };
  const auto change = [&] {
    return store.ChangeUserPassword(ctx, {.NewPassword = "hash", .UserId = ann, .ReplacedHash = known});
  };
  EXPECT_FAILS(Race(end, change), user::ErrPasswordReplaced);
  EXPECT_EQ(StoredUser(ann).Password, "");
}

TEST_P(UserStoreTest, SwitchesOnlyToOwnOrganisations) {
  const int64_t ann = NewUser("ann");
  const int64_t beta = NewOrg("beta");
  Join(ann, beta, roletype::RoleEditor);
  Join(ann, NewOrg("Alpha"), roletype::RoleEditor);
  EXPECT_THAT(Pluck(MUST(store.GetUserOrgList(ctx, {ann})), &models::UserOrgDTO::Name),
              ElementsAre("Alpha", "beta", "Main Org."));

  EXPECT_OK(store.SetUsingOrg(ctx, {ann, beta}));
  EXPECT_FAILS(store.SetUsingOrg(ctx, {ann, NewOrg("Foreign")}), "user does not belong to org");
  EXPECT_EQ(StoredUser(ann).OrgID, beta);
  EXPECT_EQ(StoredUser(AdminID).OrgID, MainOrgID);
}

TEST_P(UserStoreTest, KeepsOneServerAdministrator) {
  InsertRow(store, "star", {{"user_id", AdminID}});
  EXPECT_FAILS(store.UpdateUserPermissions(AdminID, false), user::ErrLastServerAdmin);
  EXPECT_FAILS(store.DeleteUser(ctx, {AdminID}), user::ErrLastServerAdmin);
  EXPECT_TRUE(StoredUser(AdminID).IsAdmin);
  EXPECT_EQ(CountRows(store, "star"), 1);

  EXPECT_OK(store.UpdateUserPermissions(NewUser("ann"), true));
  EXPECT_OK(store.UpdateUserPermissions(AdminID, false));
  EXPECT_FALSE(StoredUser(AdminID).IsAdmin);
}

TEST_P(UserStoreTest, DisablesAndEnables) {
  const int64_t ann = NewUser("ann");
  const int64_t bob = NewUser("bob");
  EXPECT_OK(store.BatchDisableUsers(ctx, {{}, true}));
  EXPECT_OK(store.BatchDisableUsers(ctx, {{ann, bob, 99}, true}));
  EXPECT_EQ(CountRows(store, "user", "is_disabled = ?", {true}), 2);
  EXPECT_OK(store.DisableUser(ctx, {ann, false}));
  EXPECT_OK(store.DisableUser(ctx, {ann, false}));
  EXPECT_FALSE(StoredUser(ann).IsDisabled);
  EXPECT_TRUE(StoredUser(bob).IsDisabled);
}

// Writing the whole row back would undo a password that was changed meanwhile.
TEST_P(UserStoreTest, DisablingWritesNoOtherColumn) {
  const int64_t ann = NewUser("ann", {.Password = "old"});
  ASSERT_OK(store.InTransaction(ctx, [&](const Context& inner) -> Result<> {
    TRY(store.DisableUser(inner, {ann, true}));
    const std::string& update = (*inner.Value(ContextSessionKey))->LastSQL().Text;
    EXPECT_THAT(update, testing::ContainsRegex("^UPDATE .user. SET .is_disabled. = [?$1]+ WHERE"));
    return {};
  }));
}

TEST_P(UserStoreTest, DeletesAllThatHangsOnAUser) {
  const std::string_view tables[] = {"star",      "dashboard_acl",   "preferences", "team_member",
                                     "user_auth", "user_auth_token", "quota",       "user_role"};
  const int64_t ann = NewUser("ann");
  const int64_t bob = NewUser("bob");
  for (const int64_t id : {ann, bob}) {
    for (const std::string_view table : tables) {
      InsertRow(store, table, {{"user_id", id}});
    }
    InsertRow(store, "permission", {{"scope", text::Format("users:id:%d", id)}});
    for (const int64_t roleID : {id * 10, id * 10 + 1}) {
      InsertRow(store, "role", {{"id", roleID}, {"name", text::Format("managed:users:%d:permissions", id)}});
      InsertRow(store, "permission", {{"role_id", roleID}});
    }
  }

  ASSERT_OK(store.DeleteUser(ctx, {ann}));
  EXPECT_FAILS(store.GetUserById(ctx, {ann}), user::ErrUserNotFound);
  EXPECT_EQ(CountRows(store, "org_user", "user_id = ?", {ann}), 0);
  for (const std::string_view table : tables) {
    EXPECT_EQ(CountRows(store, table, "user_id = ?", {ann}), 0) << table;
    EXPECT_EQ(CountRows(store, table, "user_id = ?", {bob}), 1) << table;
  }
  EXPECT_EQ(CountRows(store, "role"), 2);
  EXPECT_EQ(CountRows(store, "permission"), 3);
  EXPECT_EQ(CountRows(store, "permission", "scope = 'users:id:3' OR role_id IN (30, 31)"), 3);
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
