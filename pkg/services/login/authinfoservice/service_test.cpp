/*
 * Runs the account links of a whole console against the databases and checks who gets which
 * account, and what becomes of tokens, passwords and sessions. The first fixture provides an
 * account ann; the second lets her change its names herself, which makes it self-named. Rows reads
 * the table where the service's answers would not show what is stored. In a race the first
 * callback gets a context that it has to pass on to its calls.
 */
#include "base/text/strings.h"
#include "pkg/models/user_token_service.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::authinfoservice {
namespace {

using testing::_;
using testing::FieldsAre;
using user::ErrUserNotFound;

class AuthInfoTest : public testkit::ConsoleTest {
 protected:
  /// The table as it is stored.
  std::vector<std::vector<std::string>> Rows(std::string_view columns) {
    return MUST(console.Services().SQLStore->FromSession(ctx, [&](db::DBSession& session) {
      return session.QuerySliceString(text::Concat("SELECT ", columns, " FROM user_auth ORDER BY id"));
    }));
  }

  // A reference to the console's own settings: a test that changes CaseInsensitiveLogin changes it
  // for the running service.
  setting::Cfg& cfg = *console.Services().Cfg;
  loginservice::AuthInfoService& links = *console.Services().AuthInfo;
  const testkit::Account ann = console.NewUser("ann");
};
ON_ALL_DATABASES(AuthInfoTest);

TEST_P(AuthInfoTest, SealsTokensAndReplacesThoseOfOneLink) {
  const Time expiry = console.Clock.Now() + 1h;
  const oauth2::Token first{"access-1", "Bearer", "", expiry, json::Value::Object({{"id_token", "identity-1"}})};
  MUST(links.SetAuthInfo(ctx, {"oauth_okta", "work", ann.ID, first}));
  MUST(links.SetAuthInfo(ctx, {"oauth_okta", "home", ann.ID, first}));
  // A plain "access-1" could not match: it is too short and has a hyphen. The refresh token is
  // empty, and even that is stored sealed, so the column doesn't tell whether there is one.
  EXPECT_THAT(Rows("o_auth_access_token, o_auth_refresh_token, o_auth_token_type, o_auth_id_token"),
              testing::Each(testing::Each(testing::MatchesRegex("[A-Za-z0-9+/]{40,}=*"))));

  console.Clock.Advance(1min);
  // Brings neither an ID token nor an expiry: the stored "identity-1" stays, but the old expiry is
  // cleared, to NULL and not to a zero time.
  MUST(links.UpdateAuthInfo(ctx, {"oauth_okta", "work", ann.ID, oauth2::Token{"access-2", "MAC", "refresh-2"}}));
  EXPECT_THAT(MUST(links.GetAuthInfo(ctx, {.UserId = ann.ID})),
              FieldsAre(_, ann.ID, "oauth_okta", "work", console.Clock.Now(), "access-2", "refresh-2", "identity-1",
                        "MAC", Time()));
  EXPECT_THAT(Rows("CASE WHEN o_auth_expiry IS NULL THEN 'none' ELSE 'set' END"),
              testing::ElementsAre(testing::ElementsAre("none"), testing::ElementsAre("set")));
  EXPECT_THAT(MUST(links.GetAuthInfo(ctx, {.AuthId = "home"})),
              FieldsAre(_, ann.ID, "oauth_okta", "home", _, "access-1", "", "identity-1", "Bearer", expiry));

  // An empty id reaches both links of this user and module. The update without a token after it
  // leaves "access-3" in place.
  MUST(links.UpdateAuthInfo(ctx,
                            {"oauth_okta", "", ann.ID, oauth2::Token{.AccessToken = "access-3", .Expiry = expiry}}));
  MUST(links.UpdateAuthInfo(ctx, {"oauth_okta", "", ann.ID}));
  for (const char* id : {"work", "home"}) {
    EXPECT_THAT(MUST(links.GetAuthInfo(ctx, {.AuthId = id})), FieldsAre(_, _, _, id, _, "access-3", "", _, "", expiry));
  }
}

TEST_P(AuthInfoTest, AnswersTheLinkThatWasUsedLast) {
  EXPECT_FAILS(links.GetExternalUserInfoByLogin(ctx, {"ann"}), ErrUserNotFound);
  MUST(links.SetAuthInfo(ctx, {"ldap", "cn=ann", ann.ID}));
  MUST(links.SetAuthInfo(ctx, {"jwt", "1234", ann.ID}));
  // The jwt link added last is the administrator's, which must not answer for ann.
  MUST(links.SetAuthInfo(ctx, {"jwt", "1", console.Admin().ID}));
  // The clock has not moved between ann's two links, so the one added later counts as the newest.
  // Once it has moved, using the ldap link outweighs that.
  EXPECT_EQ(MUST(links.GetAuthInfo(ctx, {.UserId = ann.ID})).AuthModule, "jwt");
  EXPECT_FAILS(links.GetAuthInfo(ctx, {.AuthModule = "jwt"}), ErrUserNotFound);

  console.Clock.Advance(1s);
  EXPECT_EQ(MUST(links.LookupAndUpdate(ctx, {"ldap", "cn=ann"})).ID, ann.ID);
  EXPECT_THAT(MUST(links.GetExternalUserInfoByLogin(ctx, {"ann@example.org"})),
              FieldsAre(_, "ldap", "cn=ann", ann.ID, "ann@example.org", "ann", _, _, _, _, false));
}

TEST_P(AuthInfoTest, AnIdentityTakesOverAnAccountOnlyWithItsAddressAndLogin) {
  // Letter case counts here, so "Ann" is refused. In the last entry both names are right, but the
  // expected user is another.
  const models::UserLookupParams refused[] = {
      {},
      {.UserID = ann.ID},
      {.Login = "ann"},
      {.Email = "ann@example.org"},
      {.Email = "ann@example.org", .Login = "Ann"},
      {.Email = "", .Login = "ann"},
      {.Email = "other@example.org", .Login = "ann"},
      {.UserID = console.Admin().ID, .Email = "ann@example.org", .Login = "ann"},
  };
  for (const models::UserLookupParams& params : refused) {
    EXPECT_FAILS(links.LookupAndUpdate(ctx, {"jwt", "1234", params}), ErrUserNotFound);
  }
  EXPECT_THAT(Rows("id"), testing::IsEmpty());

  const models::UserLookupParams both{.Email = "ann@example.org", .Login = "ann"};
  // The first round makes the links, the second has to find them: jwt by its id, the generic one
  // from the user's side. The sign-in without a module leaves no row, so two remain.
  for (int login = 0; login < 2; ++login) {
    EXPECT_EQ(MUST(links.LookupAndUpdate(ctx, {"jwt", "1234", both})).ID, ann.ID);
    EXPECT_EQ(MUST(links.LookupAndUpdate(ctx, {"oauth_generic_oauth", "", both})).ID, ann.ID);
    EXPECT_EQ(MUST(links.LookupAndUpdate(ctx, {"", "", both})).ID, ann.ID);
  }
  EXPECT_THAT(Rows("id"), testing::SizeIs(2));
  EXPECT_FAILS(links.LookupAndUpdate(ctx, {"oauth_generic_oauth", ""}), ErrUserNotFound);
  EXPECT_FAILS(links.LookupAndUpdate(ctx, {"authproxy", "1234"}), ErrUserNotFound);
}

TEST_P(AuthInfoTest, ADirectoryMayGiveTheNameOfAnEntryThatHasMovedToSomebodyElse) {
  // These two links are there to show that a move deletes neither another user's entry nor the
  // same user's link of another module.
  MUST(links.SetAuthInfo(ctx, {"ldap", "cn=Admin,ou=a", console.Admin().ID}));
  MUST(links.SetAuthInfo(ctx, {"jwt", "1234", ann.ID}));
  const auto signIn = [&](const Context& inside, const std::string& dn, const std::string& name) {
    return links.LookupAndUpdate(inside, {"ldap", dn, {.Email = name + "@example.org", .Login = name}}).Status();
  };
  ASSERT_OK(signIn(ctx, "cn=Ann,ou=a", "ann"));
  EXPECT_OK(sqlstore::testkit::Race(
      *console.Services().SQLStore, [&](const Context& inside) { return signIn(inside, "cn=Ann,ou=b", "ann"); },
      [&] { return signIn(ctx, "cn=Ann,ou=b", "ann"); }));
  // If the link of ou=a still led to ann, the namesake would get her account.
  EXPECT_FAILS(signIn(ctx, "cn=Ann,ou=a", "namesake"), ErrUserNotFound);
  EXPECT_OK(links.LookupAndUpdate(ctx, {"ldap", "cn=Admin,ou=a"}));
  EXPECT_OK(links.LookupAndUpdate(ctx, {"jwt", "1234"}));

  // Another host of the directory may write the same name otherwise, and both know when she marries.
  EXPECT_OK(signIn(ctx, "CN=Ann,OU=b", "ann"));
  // No account is named "married", so this succeeds by the link alone; the sign-in with the other
  // spelling must not have deleted it.
  EXPECT_OK(signIn(ctx, "cn=Ann,ou=b", "married"));
}

class SelfNamedTest : public AuthInfoTest {
 protected:
  // IsOwnChange makes the account self-named, as if ann had chosen the names herself.
  Result<> Rename(const Context& ctx, const std::string& login) {
    return users.Update(ctx, {.Email = login + "@example.org", .Login = login, .UserId = ann.ID, .IsOwnChange = true});
  }

  Result<user::User> Come(const Context& ctx, const std::string& module, const std::string& login) {
    return links.LookupAndUpdate(ctx, {module, login, {.Email = login + "@example.org", .Login = login}});
  }

  user::Service& users = *console.Services().Users;
  testkit::Caller browser = console.As(ann);
};
ON_ALL_DATABASES(SelfNamedTest);

TEST_P(SelfNamedTest, TheFirstIdentityThatTakesAnAccountOverEndsItsPasswordAndSessions) {
  ASSERT_OK(Rename(ctx, "jane"));
  EXPECT_THAT(browser.Get("/api/user/"), testkit::Answered(200));
  const user::User taken = MUST(Come(ctx, "ldap", "jane"));
  EXPECT_EQ(std::tie(taken.ID, taken.Password), std::tuple(ann.ID, ""));
  EXPECT_THAT(browser.Get("/api/user/"), testkit::Answered(401));
  EXPECT_THAT(browser.LogIn("jane", ann.Password), testkit::Answered(401));

  // From now on the account is Jane's.
  MUST(users.ChangePassword(ctx, {.NewPassword = "hash", .UserId = ann.ID}));
  browser = console.As(ann);
  // The takeover has cleared the self-named mark, so the identity of a second module ends nothing.
  EXPECT_EQ(MUST(Come(ctx, "jwt", "jane")).Password, "hash");
  EXPECT_THAT(browser.Get("/api/user/"), testkit::Answered(200));
}

TEST_P(SelfNamedTest, OfTwoFirstRequestsAtOnceTheSecondLeavesTheNewSessionAlone) {
  ASSERT_OK(Rename(ctx, "jane"));
  models::UserTokenService& sessions = *console.Services().AuthTokens;
  // Takes the account over and opens a session with the same context. The second request may have
  // found the account still self-named; it must notice under the lock that the mark is gone, or it
  // would revoke "hers". Ann's session from the fixture has to be gone, too.
  const auto signIn = [&](const Context& inside) -> Result<> {
    TRY(Come(inside, "oauth_okta", "jane"));
    return sessions.CreateToken(inside, {.ID = ann.ID}, std::nullopt, "hers").Status();
  };
  EXPECT_OK(
      sqlstore::testkit::Race(*console.Services().SQLStore, signIn, [&] { return Come(ctx, "jwt", "jane").Status(); }));
  EXPECT_THAT(MUST(sessions.GetUserTokens(ctx, ann.ID)),
              testing::ElementsAre(testing::Field(&models::UserToken::UserAgent, "hers")));
}

TEST_P(SelfNamedTest, AnAccountWithNamesThatItsOwnerWasGivenKeepsItsPasswordAndSessions) {
  MUST(Come(ctx, "ldap", "ann"));
  EXPECT_THAT(browser.Get("/api/user/"), testkit::Answered(200));
  EXPECT_THAT(console.Stranger().LogIn("ann", ann.Password), testkit::Answered(200));
}

TEST_P(SelfNamedTest, AnotherFirstRequestMayBringTheDirectorysSpellingMeanwhile) {
  const auto spell = [&](const Context& inside, const std::string& login) {
    return users.Update(inside, {.Email = login + "@example.org", .Login = login, .UserId = ann.ID});
  };
  ASSERT_OK(spell(ctx, "Ann"));
  cfg.CaseInsensitiveLogin = true;
  // The look-up may find "Ann" and the second reading "ann"; that is the same identity and no
  // reason to refuse.
  EXPECT_OK(sqlstore::testkit::Race(
      *console.Services().SQLStore, [&](const Context& inside) { return spell(inside, "ann"); },
      [&] { return Come(ctx, "ldap", "ann").Status(); }));
}

TEST_P(SelfNamedTest, NobodyGetsAnAccountWhoseNamesChangeMeanwhile) {
  ASSERT_OK(Rename(ctx, "jane"));
  // The identity finds the account as "jane", but it is "mallory" when TakeOver reads it again.
  EXPECT_FAILS(sqlstore::testkit::Race(
                   *console.Services().SQLStore, [&](const Context& inside) { return Rename(inside, "mallory"); },
                   [&] { return Come(ctx, "ldap", "jane").Status(); }),
               ErrUserNotFound);
  EXPECT_THAT(Rows("id"), testing::IsEmpty());

  // Else Mallory's own identity would lead to what has become Jane's.
  ASSERT_OK(Rename(ctx, "jane"));
  // The other order: once the link is stored, the owner can no longer rename the account.
  EXPECT_FAILS(
      sqlstore::testkit::Race(
          *console.Services().SQLStore, [&](const Context& inside) { return Come(inside, "ldap", "jane").Status(); },
          [&] { return Rename(ctx, "mallory"); }),
      user::ErrHasExternalLogin);
  EXPECT_EQ(MUST(users.GetByID(ctx, {ann.ID})).Login, "jane");
}

TEST_P(AuthInfoTest, WhereLoginsIgnoreCaseTheDirectoryMayWriteThemWithCapitals) {
  cfg.CaseInsensitiveLogin = true;
  const int64_t elodie = console.NewUser("élodie").ID;
  // Case is ignored beyond ASCII, as in "ÉLODIE", but an accent counts: "Ánn" isn't "ann". The
  // last entry joins ann's address to another's login.
  const std::tuple<const char*, const char*, std::optional<int64_t>> cases[] = {
      {"ann@example.org", "Ann", ann.ID},          {"ANN@example.org", "ann", ann.ID},
      {"Élodie@Example.org", "ÉLODIE", elodie},    {"ann@example.org", "Ánn", std::nullopt},
      {"ann@example.org", "Élodie", std::nullopt},
  };
  for (const auto& [email, login, id] : cases) {
    const auto found = links.LookupAndUpdate(ctx, {"", "", {.Email = email, .Login = login}});
    EXPECT_EQ(found ? std::optional(found->ID) : std::nullopt, id) << email << " " << login;
  }

  // A second account from when letter case counted. MySQL's unique indexes never allowed one.
  if (GetParam() != "mysql") {
    cfg.CaseInsensitiveLogin = false;
    console.NewUser("ÉLODIE");
    cfg.CaseInsensitiveLogin = true;
    // The address is the first account's, the exact login the second's, so neither is given away.
    EXPECT_FAILS(links.LookupAndUpdate(ctx, {"", "", {.Email = "élodie@example.org", .Login = "ÉLODIE"}}),
                 ErrUserNotFound);
  }
}

TEST_P(AuthInfoTest, ASubjectThatOnlyResemblesAnotherIsSomebodyElse) {
  cfg.CaseInsensitiveLogin = true;
  const int64_t bob = console.NewUser("bob").ID;
  for (const char* module : {"jwt", "oauth_generic_oauth", "oauth_okta"}) {
    MUST(links.SetAuthInfo(ctx, {module, "ann", ann.ID}));
    // Some database collations take these for equal to "ann"; the subjects of these modules are
    // compared exactly, even where logins ignore case.
    for (const char* lookalike : {"Ann", "ánn", "ann "}) {
      EXPECT_FAILS(links.LookupAndUpdate(ctx, {module, lookalike}), ErrUserNotFound) << module << " " << lookalike;
    }
    MUST(links.SetAuthInfo(ctx, {module, "Ann", bob}));
    EXPECT_EQ(MUST(links.LookupAndUpdate(ctx, {module, "ann"})).ID, ann.ID);
    EXPECT_EQ(MUST(links.LookupAndUpdate(ctx, {module, "Ann"})).ID, bob);
  }
}

TEST_P(AuthInfoTest, ANameFromAProxyOrDirectoryMayDifferOnlyInCase) {
  for (const char* module : {"authproxy", "ldap"}) {
    MUST(links.SetAuthInfo(ctx, {module, "kim", ann.ID}));
    // U+212A, the Kelvin sign, folds to k in Unicode, yet is not accepted as that letter.
    for (const char* lookalike : {"kím", "kim ", "\u212Aim"}) {
      EXPECT_FAILS(links.LookupAndUpdate(ctx, {module, lookalike}), ErrUserNotFound) << module << " " << lookalike;
    }
    // With the setting off, whether "Kim" finds "kim" depends on the database: MySQL finds it, the
    // others don't.
    if (GetParam() == "mysql") {
      EXPECT_EQ(MUST(links.LookupAndUpdate(ctx, {module, "Kim"})).ID, ann.ID);
    } else {
      EXPECT_FAILS(links.LookupAndUpdate(ctx, {module, "Kim"}), ErrUserNotFound);
    }
  }
}

TEST_P(AuthInfoTest, WhereLoginsIgnoreCaseANameLeadsToTheOneLinkThatIsWrittenMostLikeIt) {
  cfg.CaseInsensitiveLogin = true;
  const int64_t bob = console.NewUser("bob").ID;
  for (const char* module : {"authproxy", "ldap"}) {
    for (const auto& [name, id] :
         {std::pair("Élodie", ann.ID), {"Kim", ann.ID}, {"kim", bob}, {"Lee Ä", ann.ID}, {"lee ä", bob}}) {
      // Ann gets several ldap entries here, which last because a look-up that finds a link only
      // marks its use.
      MUST(links.SetAuthInfo(ctx, {module, name, id}));
    }
    // "KIM" differs from "Kim" and "kim" in ASCII letters alone, so it is a tie and leads to
    // nobody. "LEE Ä" differs that way from ann's "Lee Ä", but from bob's "lee ä" in the Ä as
    // well, so it is ann's.
    const std::pair<const char*, std::optional<int64_t>> cases[] = {
        {"Élodie", ann.ID},         {"élodie", ann.ID}, {"ÉLODIE", ann.ID}, {"elodie", std::nullopt},
        {"élodie ", std::nullopt},  {"Kim", ann.ID},    {"kim", bob},       {"KIM", std::nullopt},
        {"\u212Aim", std::nullopt}, {"LEE Ä", ann.ID},  {"LEE ä", bob},
    };
    for (const auto& [name, id] : cases) {
      const auto found = links.LookupAndUpdate(ctx, {module, name});
      EXPECT_EQ(found ? std::optional(found->ID) : std::nullopt, id) << module << " " << name;
    }
  }
}

TEST_P(AuthInfoTest, AnIdentityWithNulIsNobodys) {
  MUST(links.SetAuthInfo(ctx, {"authproxy", "ann", ann.ID}));
  // The length keeps the NUL; without it the string would end at "ann", which has a link.
  const std::string name("ann\0", 4);
  EXPECT_FAILS(links.GetAuthInfo(ctx, {.AuthId = name}), ErrUserNotFound);
  EXPECT_FAILS(links.GetExternalUserInfoByLogin(ctx, {name}), ErrUserNotFound);
  EXPECT_FAILS(links.LookupAndUpdate(ctx, {"authproxy", name}), ErrUserNotFound);
  EXPECT_FAILS(links.LookupAndUpdate(ctx, {"authproxy", "other", {.Email = name + "@example.org", .Login = "ann"}}),
               ErrUserNotFound);
}

TEST_P(AuthInfoTest, DeletesALinkToNobodyOrToAnotherUser) {
  MUST(links.SetAuthInfo(ctx, {"ldap", "dangling", 999}));
  MUST(links.SetAuthInfo(ctx, {"ldap", "moved", console.Admin().ID}));
  // No user has the id 999, so the link is deleted and the names decide; a new link to ann takes
  // its place.
  EXPECT_EQ(MUST(links.LookupAndUpdate(ctx, {"ldap", "dangling", {.Email = "ann@example.org", .Login = "ann"}})).ID,
            ann.ID);
  EXPECT_OK(links.LookupAndUpdate(ctx, {"ldap", "dangling", {.UserID = ann.ID}}));
  // The link leads to the administrator, not to the expected ann. It is deleted, and there are no
  // names to go on with.
  EXPECT_FAILS(links.LookupAndUpdate(ctx, {"ldap", "moved", {.UserID = ann.ID}}), ErrUserNotFound);
  EXPECT_THAT(Rows("auth_id, user_id"), testing::ElementsAre(testing::ElementsAre("dangling", std::to_string(ann.ID))));
}

}  // namespace
}  // namespace lumeris::authinfoservice
