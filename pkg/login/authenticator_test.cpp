/*
 * Checks who may sign in, and when failed tries block a name, by running the authenticator against
 * real databases with a clock that the tests move by hand. Most tests use a fake directory whose
 * answer depends on the password alone and which can run a hook in the middle of a lookup, to
 * imitate simultaneous guesses and clients that hang up. Two tests use a real LDAP server instead,
 * through the authenticator of the service graph. Failures are stored with the clock's time, so
 * tests advance it to leave earlier failures behind.
 */
#include "pkg/login/authenticator.h"

#include <functional>

#include "base/ldapclient/testkit/slapd.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/login/directory.h"
#include "pkg/login/errors.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/ldap/errors.h"
#include "pkg/services/ldap/testkit/config.h"
#include "pkg/services/loginattempt/loginattempt.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::login {
namespace {

// Neither of the two errors that the authenticator turns into ErrInvalidCredentials, so it must
// reach the caller unchanged.
constexpr errors::Named ErrUnreachable{"connection refused"};

/// Everybody is listed, with the password "listed".
class FakeDirectory final : public Directory {
 public:
  /// What happens while it looks up somebody next.
  std::function<void()> Meanwhile;

 private:
  // Never calls `OnFound`, so with this directory a failure counts under the typed name only.
  Result<models::ExternalUserInfo> Login(const Context& ctx, const models::LoginUserQuery& query) override {
    // The hook is taken out before it runs, because it may sign in through this same directory;
    // left in place, it would call itself without end.
    if (const auto meanwhile = std::exchange(Meanwhile, nullptr)) {
      meanwhile();
    }
    // Checked after the hook, so that a hook which cancels the context makes the lookup fail,
    // unless the caller passed a detached one.
    TRY(ctx.Check());
    if (query.Password != "listed") {
      return query.Password == "while down" ? Error(ErrUnreachable) : Error(ldap::ErrInvalidUsernameOrPassword);
    }
    return models::ExternalUserInfo{.AuthModule = "ldap",
                                    .AuthId = "cn=" + query.Username,
                                    .Email = query.Username + "@example.org",
                                    .Login = query.Username};
  }
};

class AuthenticatorTest : public testkit::ConsoleTest {
 protected:
  Authentication Try(const std::string& name, const std::string& password) const {
    return authenticator.AuthenticateUser(ctx, {.Username = name, .Password = password});
  }

  // Five is the limit, so the next try under this name is blocked. The reason for each refusal is
  // left open, since the name may also have no account.
  void FailFiveTimes(const std::string& name) const {
    for (int failures = 0; failures < 5; ++failures) {
      EXPECT_FALSE(Try(name, "wrong").User.Ok());
    }
  }

  /// Sets the same password anew.
  void ResetPassword(const testkit::Account& account) const {
    // The stored hash is passed back as it is, so `account.Password` still signs in afterwards and
    // only the event of a change is tested.
    const std::string hash = MUST(graph.Users->GetByID(ctx, {account.ID})).Password;
    EXPECT_OK(graph.Users->ChangePassword(ctx, {.NewPassword = hash, .UserId = account.ID}));
  }

  wiring::Graph& graph = console.Services();
  // The authenticator holds a reference to this same object, so a setting changed in the middle of
  // a test applies from the next try on.
  setting::Cfg& cfg = *graph.Cfg;
  FakeDirectory directory;
  // Declared after the directory and the settings because it keeps references to them.
  const Authenticator authenticator{
      {cfg, console.Clock, *graph.LoginService, *graph.LoginAttempts, *graph.Users, directory}};
  const testkit::Account ann = console.NewUser("ann");
};
ON_ALL_DATABASES(AuthenticatorTest);

// Each row gives the module and the refusal that a name and password lead to, and how many
// failures get recorded. With LDAP on, the disabled account still reports ErrUserDisabled when the
// directory refuses the password as well, but signs in once the directory accepts it.
TEST_P(AuthenticatorTest, AsksTheStoreAndThenTheDirectory) {
  const testkit::Account gone = console.NewUser("gone");
  MUST(graph.Users->Disable(ctx, {.UserId = gone.ID, .IsDisabled = true}));

  const struct {
    bool ldap;
    std::string name;
    std::string password;
    const char* module;
    std::optional<Error> refusal = {};
    int64_t recorded = 0;
  } cases[] = {
      {false, "ann", ann.Password, "zephrin"},
      {false, "ann@example.org", ann.Password, "zephrin"},
      {false, "ann", "listed", "", ErrInvalidCredentials, 1},
      {false, "ann", "", "", ErrPasswordEmpty},
      {false, "nobody", "wrong", "", user::ErrUserNotFound, 1},
      {false, "gone", gone.Password, "", ErrUserDisabled, 1},
      {true, "ann", ann.Password, "zephrin"},
      {true, "ann", "listed", "ldap"},
      {true, "ann", "wrong", "ldap", ErrInvalidCredentials, 1},
      {true, "ann", "while down", "ldap", ErrUnreachable, 1},
      {true, "nobody", "wrong", "ldap", ErrInvalidCredentials, 1},
      {true, "newcomer", "listed", "ldap"},
      {true, "gone", gone.Password, "ldap", ErrUserDisabled, 1},
      {true, "gone", "listed", "ldap"},
  };
  for (const auto& [ldap, name, password, module, refusal, recorded] : cases) {
    SCOPED_TRACE(text::Format("%v %s %s", ldap, name, password));
    // Failures are counted from the present moment on, so this step hides those of earlier rows.
    // They still lie within the five minutes, but no name fails more than three times in the
    // table, so nothing gets blocked.
    console.Clock.Advance(1s);
    cfg.LDAPEnabled = ldap;
    const Authentication outcome = Try(name, password);
    EXPECT_EQ(outcome.AuthModule, module);
    if (refusal) {
      EXPECT_FAILS(outcome.User, *refusal);
    } else {
      // Looked up after the try, because "newcomer" has no account until the directory has vouched
      // for the name.
      EXPECT_EQ(outcome.User->ID, MUST(graph.Users->GetByLogin(ctx, {name})).ID);
    }
    EXPECT_EQ(MUST(graph.LoginAttempts->GetUserLoginAttemptCount(ctx, {name, console.Clock.Now()})), recorded);
  }

  // The directory accepts the password, but there is no account yet and none may be made.
  cfg.LDAPAllowSignup = false;
  EXPECT_FAILS(Try("latecomer", "listed").User, "system administrator has disabled signup");
}

/// Counts how often something announces that it takes long, as the hashing of a password does.
class WaitCounter final : public tasks::WaitObserver {
 public:
  // Remembers the observer that was there before, which the destructor puts back; nested counters
  // must therefore end in reverse order.
  WaitCounter() : before(tasks::ObserveWaits(this)) {}
  // A copy would put the former observer back at its own end, while the original is still
  // counting.
  WaitCounter(const WaitCounter&) = delete;
  WaitCounter& operator=(const WaitCounter&) = delete;
  ~WaitCounter() { tasks::ObserveWaits(before); }

  void AboutToWait() override { ++Count; }

  int Count = 0;

 private:
  tasks::WaitObserver* const before;
};

// On SQLite alone, because the number of waits for a database server varies.
class LoginWorkTest : public AuthenticatorTest {};
INSTANTIATE_TEST_SUITE_P(, LoginWorkTest, testing::Values("sqlite3"), sql::testkit::NameOfDriver);

TEST_P(LoginWorkTest, DoesNotTellWhetherThereIsAnAccount) {
  MUST(graph.Users->Disable(ctx, {.UserId = console.NewUser("gone").ID, .IsDisabled = true}));
  // Otherwise reading and recording failures would add work of its own. With the protection off,
  // both return at once.
  cfg.DisableBruteForceLoginProtection = true;
  const auto waitsOf = [&](const std::string& name) {
    const WaitCounter counter;
    EXPECT_FALSE(Try(name, "wrong").User.Ok());
    return counter.Count;
  };
  const int waits = waitsOf("ann");
  // Without this, the comparisons below would also pass if no wait were ever announced.
  EXPECT_GT(waits, 0);
  EXPECT_EQ(waitsOf("nobody"), waits);
  EXPECT_EQ(waitsOf("gone"), waits);
}

// The failures fall at minutes 0 to 4 and the clock then stands at 5. The window reaches back to
// minute 0 inclusive, so all five count and the name is blocked. One second later the first has
// dropped out, four remain, and the right password works again.
TEST_P(AuthenticatorTest, FiveFailuresBlockANameUntilTheFirstIsFiveMinutesOld) {
  for (int failures = 0; failures < 5; ++failures) {
    // A success between failures doesn't reset the count, or the block below would never come.
    EXPECT_OK(Try("ann", ann.Password).User);
    EXPECT_FAILS(Try("ann", "wrong").User, ErrInvalidCredentials);
    console.Clock.Advance(1min);
  }
  // The limit is checked before anything else, so even an empty password gets this error. The
  // refused tries aren't recorded, or the name would still be blocked a second later.
  for (const std::string& password : {ann.Password, std::string("wrong"), std::string()}) {
    EXPECT_FAILS(Try("ann", password).User, ErrTooManyLoginAttempts);
  }
  EXPECT_OK(Try("admin", console.Admin().Password).User);
  console.Clock.Advance(1s);
  EXPECT_OK(Try("ann", ann.Password).User);
}

// Failures by login and by address are counted under separate names, and one new password has to
// release both.
TEST_P(AuthenticatorTest, ANewPasswordEndsTheBlock) {
  const testkit::Account elodie = console.NewUser("Élodie");
  const std::string names[] = {"Élodie", "Élodie@example.org"};
  for (const bool ignoreCase : {false, true}) {
    cfg.CaseInsensitiveLogin = ignoreCase;
    for (const std::string& name : names) {
      FailFiveTimes(name);
      EXPECT_FAILS(Try(name, elodie.Password).User, ErrTooManyLoginAttempts);
    }
    ResetPassword(elodie);
    for (const std::string& name : names) {
      EXPECT_OK(Try(name, elodie.Password).User);
    }
  }

  // To MySQL this is the same name, and blocks it.
  FailFiveTimes("elodie ");
  ResetPassword(elodie);
  EXPECT_OK(Try("Élodie", elodie.Password).User);

  // "ann" may be somebody else in the directory.
  cfg.LDAPEnabled = true;
  FailFiveTimes("ann");
  ResetPassword(ann);
  // With LDAP on, the block outlasts the new password.
  EXPECT_FAILS(Try("ann", ann.Password).User, ErrTooManyLoginAttempts);
}

// Eve gives her account a login or address that equals or resembles a blocked name, sets her
// password anew and changes back. The other account's block must survive this, although a new
// password ends the blocks of one's own names.
TEST_P(AuthenticatorTest, NobodyEndsTheBlockOfAnothersAccount) {
  const testkit::Account eve = console.NewUser("eve");
  // No two accounts share a login, but the login of one may be the address of another.
  const struct {
    std::string login;
    std::string tried;
    models::UpdateUserCommand disguise;
    bool ignoreCase = false;
  } cases[] = {
      {"old@example.org", "old@example.org", {.Email = "old@example.org"}},
      {"cy", "cy@example.org", {.Login = "cy@example.org"}},
      {"dee", "dee", {.Email = "DEE"}},
      {"jose", "jose", {.Email = "josé"}},
      {"kim", "kim", {.Email = "kim "}},
      {"Émile", "Émile", {.Email = "émile"}, true},
      // The failures are stored under "ibrahim".
      {"İbrahim", "İbrahim", {.Email = "ibrahim"}, true},
      // MySQL doesn't know this capital letter.
      {"STRAẞE", "STRAẞE", {.Email = "straße"}, true},
  };
  // Copied from the constant table, because the command still needs Eve's ID.
  for (auto [login, tried, disguise, ignoreCase] : cases) {
    SCOPED_TRACE(login);
    cfg.CaseInsensitiveLogin = false;
    const testkit::Account other = console.NewUser(login);
    cfg.CaseInsensitiveLogin = ignoreCase;
    FailFiveTimes(tried);

    disguise.UserId = eve.ID;
    EXPECT_OK(graph.Users->Update(ctx, disguise));
    ResetPassword(eve);
    // Eve takes her own names again, so that the next case starts from the same state.
    EXPECT_OK(graph.Users->Update(ctx, {.Email = "eve@example.org", .Login = "eve", .UserId = eve.ID}));
    EXPECT_FAILS(Try(tried, other.Password).User, ErrTooManyLoginAttempts);
  }
}

// The right try passes the first check with no failures on record, and the others fail while the
// directory is looking it up. The second check then finds 4, which is below the limit, or 5, which
// refuses even the right password.
TEST_P(AuthenticatorTest, TheRightOneAmongManyGuessesAtOnceIsRefusedToo) {
  cfg.LDAPEnabled = true;
  for (const int others : {4, 5}) {
    directory.Meanwhile = [&] {
      for (int guess = 0; guess < others; ++guess) {
        EXPECT_FAILS(Try("ann", "wrong").User, ErrInvalidCredentials);
      }
    };
    const Authentication right = Try("ann", "listed");
    EXPECT_EQ(right.User.Ok(), others == 4);
    EXPECT_EQ(right.User.Is(ErrTooManyLoginAttempts), others == 5);
    // Moves the first round's four failures out of the window, or the second round would begin
    // with them.
    console.Clock.Advance(6min);
  }
}

// The directory is asked with a detached context, so its verdict stands even though the connection
// is cancelled during the lookup.
TEST_P(AuthenticatorTest, WhoHangsUpWhileTheDirectoryIsAskedIsJudgedByThePassword) {
  cfg.LDAPEnabled = true;
  const auto hangUp = [&](const std::string& password) {
    const CancelScope connection = ctx.WithCancel();
    directory.Meanwhile = [&] { connection.Cancel(); };
    return authenticator.AuthenticateUser(connection, {.Username = "ann", .Password = password}).User;
  };
  // Six is one more than the limit, so the name would be blocked if leaving early counted as a
  // failure. What each call returns doesn't matter here.
  for (int page = 0; page < 6; ++page) {
    hangUp("listed").Status().Ignore();
  }
  EXPECT_OK(Try("ann", "listed").User);

  // Guesses count also when the client hangs up, for the time that passed tells whether the stored password was right.
  for (int guess = 0; guess < 5; ++guess) {
    EXPECT_FAILS(hangUp("wrong"), ErrInvalidCredentials);
  }
  EXPECT_FAILS(Try("ann", "listed").User, ErrTooManyLoginAttempts);
}

// Each spelling fails only once, so the sixth, with the right password, is refused only if all are
// counted under one name. Without LDAP just the case is ignored; with it, spaces are evened out
// too.
TEST_P(AuthenticatorTest, TheSpellingsOfOneAccountShareTheirTries) {
  cfg.CaseInsensitiveLogin = true;
  for (const char* name : {"ann", "Ann", "aNn", "anN", "ANN"}) {
    EXPECT_FAILS(Try(name, "wrong").User, ErrInvalidCredentials);
  }
  EXPECT_FAILS(Try("ANn", ann.Password).User, ErrTooManyLoginAttempts);

  cfg.CaseInsensitiveLogin = false;
  cfg.LDAPEnabled = true;
  for (const char* name : {"jo doe", " jo doe", "Jo Doe ", "jo   doe", "jo\tdoe"}) {
    EXPECT_FAILS(Try(name, "wrong").User, ErrInvalidCredentials);
  }
  EXPECT_FAILS(Try("JO  DOE", "listed").User, ErrTooManyLoginAttempts);
}

TEST_P(AuthenticatorTest, SoDoAllSpellingsThatTheDirectoryTakesForOneName) {
  const ldapclient::testkit::Slapd slapd;
  cfg.LDAPEnabled = true;
  cfg.LDAPConfigFile = console.Folder.Path() + "/ldap.toml";
  // Uses the graph's own authenticator, because the fixture's one is tied to the fake directory.
  const auto tryFor = [&](const std::string& name, const std::string& password) {
    return graph.Authenticator->AuthenticateUser(ctx, {.Username = name, .Password = password}).User;
  };
  const std::string searched = ldap::testkit::TableFor(slapd.Port);
  // The second table has no reader account: the typed name is put straight into the name that
  // binds. Both ways must treat the spellings alike.
  const std::string bound =
      text::ReplaceAll(text::ReplaceAll(searched, "cn=reader,", "uid=%s,ou=people,"), "reader-secret", "");
  for (const std::string& table : {searched, bound}) {
    SCOPED_TRACE(table);
    console.Folder.Write("ldap.toml", table);
    const std::string spellings[] = {"ann", "ａnn", "aⓝn", "𝐚nn", "ANｎ"};
    for (const std::string& name : spellings) {
      EXPECT_OK(tryFor(name, "ann-secret")) << name;
    }
    // One failure for each of five spellings adds up to the limit, so a sixth spelling is blocked
    // below even with the right password.
    for (const std::string& name : spellings) {
      EXPECT_FAILS(tryFor(name, "wrong"), ErrInvalidCredentials);
    }
    EXPECT_FAILS(tryFor("an𝓷", "ann-secret"), ErrTooManyLoginAttempts);
    EXPECT_OK(tryFor("bob", "bob-secret"));
    console.Clock.Advance(6min);
  }
}

// A failure counts under the typed name and also under the login that the directory reports. With
// "bob" as that login, the five tries below leave 5 failures for "bob" but only 2 each for the
// address and "ray". Those two are then blocked by the check on the login that was found.
TEST_P(AuthenticatorTest, AllNamesByWhichTheDirectoryFindsSomebodyShareTheirTries) {
  ldapclient::testkit::Slapd slapd;
  cfg.LDAPEnabled = true;
  cfg.LDAPConfigFile = console.Folder.Path() + "/ldap.toml";
  const std::string table =
      text::ReplaceAll(ldap::testkit::TableFor(slapd.Port), "(uid=%s)", "(|(uid=%s)(mail=%s)(sn=%s))");
  // The first server can't be reached.
  console.Folder.Write("ldap.toml", ldap::testkit::TableFor(lumeris::testkit::FreePort()) + table);
  const auto tryFor = [&](const std::string& name, const std::string& password) {
    return graph.Authenticator->AuthenticateUser(ctx, {.Username = name, .Password = password}).User;
  };
  EXPECT_OK(tryFor("ray", "bob-secret"));
  for (const char* name : {"bob", "bob@example.org", "ray", "bob@example.org", "ray"}) {
    EXPECT_FALSE(tryFor(name, "wrong").Ok());
  }
  // Discards the binds so far, so that the check below sees only those of the blocked tries.
  slapd.TakeBinds();
  for (const char* name : {"bob", "bob@example.org", "ray"}) {
    EXPECT_FAILS(tryFor(name, "bob-secret"), ErrTooManyLoginAttempts);
  }
  // Not even the time tells whether a password is right.
  EXPECT_THAT(slapd.TakeBinds(), testing::Each(testing::StartsWith("cn=reader")));
  // Somebody else in the same directory isn't affected.
  EXPECT_OK(tryFor("lee", "ann-secret"));

  // Tries with a blocked name don't prolong the block.
  console.Clock.Advance(4min);
  EXPECT_FAILS(tryFor("ray", "bob-secret"), ErrTooManyLoginAttempts);
  console.Clock.Advance(2min);
  // Six minutes after the five failures they have left the window, and the blocked tries since
  // then weren't added to "bob".
  EXPECT_OK(tryFor("bob", "bob-secret"));
}

// The name has 200 characters, and 800 bytes in UTF-8, so it exceeds the limit of 190 either way.
// If its failures couldn't be stored, they would only be logged, and the sixth try would get
// ErrInvalidCredentials instead of the block.
TEST_P(AuthenticatorTest, ANameThatIsLongerThanItsColumnIsCountedToo) {
  cfg.LDAPEnabled = true;
  const std::string name = text::Repeat("𠮷", 200);
  for (int failures = 0; failures < 5; ++failures) {
    EXPECT_FAILS(Try(name, "wrong").User, ErrInvalidCredentials);
  }
  EXPECT_FAILS(Try(name, "wrong").User, ErrTooManyLoginAttempts);
}

// Six failures would be enough to block the name. That the right password works once the
// protection is back shows that they weren't stored, not merely ignored.
TEST_P(AuthenticatorTest, WithoutTheProtectionNothingIsCounted) {
  cfg.DisableBruteForceLoginProtection = true;
  for (int failures = 0; failures < 6; ++failures) {
    EXPECT_FAILS(Try("ann", "wrong").User, ErrInvalidCredentials);
  }
  cfg.DisableBruteForceLoginProtection = false;
  EXPECT_OK(Try("ann", ann.Password).User);
}

}  // namespace
}  // namespace lumeris::login
