// Accounts that begin with a mail, through the whole server and a real mail server.

#include <atomic>
#include <set>

#include "base/http/testkit/raw_client.h"
#include "base/mail/testkit/server.h"
#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/contexthandler/from_context.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using mail::testkit::ReceivedMail;
using testing::ElementsAre;
using testing::HasSubstr;
using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

// The slash at the end matters: `NextLink` puts `Root` and a path without a leading slash
// together, and expects the links in the mails to begin just so.
const std::string Root = "https://example.org/console/";
constexpr const char* AccessControlOff = "[rbac]\nenabled = false\n";
constexpr const char* OpenSignUp = "[users]\nallow_sign_up = true\n";
// With this, `signup` only mails a code, and `signup/step2` answers 404 unless that code comes
// back with the address it was sent to.
constexpr const char* VerifiedSignUp = "[users]\nallow_sign_up = true\nverify_email_enabled = true\n";

// Each test runs once per database driver, which is the test parameter, and has a mail server of
// its own. Mails are taken from that server in the order of their arrival, so a test has to read
// each one it causes before it can look at a later one.
class AccountsByMail : public testing::TestWithParam<std::string_view> {
 protected:
  // The given settings must end with a line break, since "[server]" is put right behind them. They
  // also must not hold a [server] or [smtp] section of their own, as those two are added here.
  Console::Options WithMail(std::string_view settings) const {
    return {.Driver = GetParam(),
            .Settings = text::Concat(settings, "[server]\nroot_url = ", Root,
                                     "\n[smtp]\nenabled = true\nhost = ", server.Address())};
  }

  /// What the link of the next mail, which must go to this recipient, has behind `start`.
  std::string NextLink(const std::string& recipient, std::string_view start) {
    // `Next` hands out mails one by one, so a mail that should not have been sent shows up here as
    // a wrong recipient. Tests rely on that to prove that somebody got none.
    const ReceivedMail mail = server.Next();
    EXPECT_THAT(mail.To, ElementsAre(recipient));
    // Only the first link of the first part is looked at, so a template that puts another link
    // before it breaks the tests that use this.
    const std::string& link = mail.Parts.at(0).Links.at(0);
    EXPECT_THAT(link, testing::StartsWith(Root + std::string(start)));
    return link.substr(Root.size() + start.size());
  }

  // As a member of the fixture it outlives the `Console` in the test body, whose settings hold its
  // address.
  mail::testkit::Server server;
};
ON_ALL_DATABASES(AccountsByMail);

// The subject names the inviter by mail address as long as the account has no name, and by name
// once it has one. Both kinds of recipient are covered: ann has no account, lars has one already.
TEST_P(AccountsByMail, AnInvitationSaysFromWhomAndForHowLong) {
  // Two content types make a mail of two parts, which is why `saysForHowLong` is expected twice
  // below: neither the HTML nor the plain text may lack the time limit.
  Console console(WithMail("[emails]\ncontent_types = text/html text/plain\n"));
  console.NewUser("lars", "Viewer", console.NewOrg("Lab"));
  const testkit::Account adam = console.NewUser("adam", "Admin");
  Caller chief = console.As(adam);
  const auto mailFor = [&](std::string_view invited) {
    EXPECT_THAT(chief.Post("/api/org/invites",
                           text::Format(R"({"loginOrEmail":%q,"role":"Viewer","sendEmail":true})", invited)),
                Answered(200));
    // This takes the mail of the very request above, so each call must cause exactly one mail, or
    // the later subjects would belong to the wrong invitation.
    return server.Next();
  };
  // The subject is returned as a copy, because the mail it is taken from is a temporary that ends
  // with this statement.
  const auto subjectFor = [&](std::string_view invited) { return mailFor(invited).Header["Subject"]; };
  const ReceivedMail invitation = mailFor("ann@example.org");
  EXPECT_THAT(invitation.Header.at("Subject"), testing::StartsWith("adam@example.org "));
  const auto saysForHowLong =
      testing::Field(&mail::testkit::ReceivedPart::Content, HasSubstr("your account. It is valid for 24 hours."));
  EXPECT_THAT(invitation.Parts, ElementsAre(saysForHowLong, saysForHowLong));
  EXPECT_THAT(subjectFor("lars@example.org"), testing::StartsWith("adam@example.org "));
  MUST(console.Services().Users->Update({}, {.Name = "Adam", .UserId = adam.ID}));
  // The new name is expected a minute after the change; the test makes no promise for a mail that
  // is sent sooner.
  console.Clock.Advance(1min);
  EXPECT_THAT(subjectFor("ann@example.org"), testing::StartsWith("Adam "));
}

// Follows one invitation from the mail to the account, with access control on its default and
// switched off. The refused attempts come before the successful one on purpose: they all use the
// same code, so they also show that a refusal doesn't use it up.
TEST_P(AccountsByMail, AnInvitationLeadsToAnAccount) {
  for (const char* settings : {"", AccessControlOff}) {
    SCOPED_TRACE(settings);
    // Each round has a new server, so the same names and addresses can be used again and the
    // counters at the end are 1 both times. The mail server is shared by the rounds, so each must
    // read the mail it causes.
    Console console(WithMail(settings));
    const int64_t lab = console.NewOrg("Lab");
    Caller chief = console.As(console.NewUser("adam", "Admin", lab));
    // The address comes with a space and a line break behind it, and the answer, the mail and the
    // list must all have it without them.
    ASSERT_THAT(
        chief.Post("/api/org/invites", R"({"loginOrEmail":"ann@example.org \n","role":"Editor","sendEmail":true})"),
        Answered(200, R"({"message":"Sent invite to ann@example.org"})"));
    const std::string code = NextLink("ann@example.org", "invite/");
    EXPECT_THAT(chief.Get("/api/org/invites"), Answered(200, R"([{"emailSent":true}])"));

    Caller ann = console.Stranger();
    EXPECT_THAT(ann.Get("/api/user/invite/" + code),
                Answered(200, R"({"email":"ann@example.org","username":"ann@example.org","invitedBy":"adam"})"));
    // The code is the same in all calls, only the address and the user name vary. `ann` keeps her
    // session between them, which is what the request for her organisation relies on later.
    const auto complete = [&](std::string_view email, std::string_view username) {
      return ann.Post("/api/user/invite/complete",
                      text::Format(R"({"inviteCode":"%s","email":"%s","username":"%s","password":"sesame"})", code,
                                   email, username));
    };
    EXPECT_THAT(
        complete("eve@example.org", ""),
        Answered(400, R"({"message":"The provided email is different from the address that is found in the invite"})"));
    EXPECT_THAT(complete("ann", ""), Answered(400, R"({"message":"Invalid email address provided"})"));
    // The spaces around the name are dropped before it is compared, so " adam " collides with the
    // chief's own account.
    EXPECT_THAT(complete("ann@example.org", " adam "),
                Answered(412, R"({"message":"User with email 'ann@example.org' or username 'adam' already exists"})"));
    // A display name around the right address does no harm. The empty user name makes the address
    // the login, as the list of the chief's users shows below.
    EXPECT_THAT(complete("Ann <ann@example.org>", ""), Answered(200, R"({"message":"User created and logged in"})"));

    // No login comes before this request: completing the invitation has signed `ann` in, and put
    // her into the Lab as her current organisation.
    EXPECT_THAT(ann.Get("/api/org"), Answered(200, R"({"name":"Lab"})"));
    EXPECT_THAT(chief.Get("/api/org/users?query=ann"),
                Answered(200, R"([{"login":"ann@example.org","email":"ann@example.org","role":"Editor"}])"));
    EXPECT_THAT(console.Stranger().LogIn("ann@example.org", "sesame"), Answered(200));
    // A used invitation answers differently by path: completing it again gives 412 with its
    // status, while reading it gives 404 as if it had never been.
    EXPECT_THAT(complete("ann@example.org", "second"),
                Answered(412, R"({"message":"Invite cannot be used in status Completed"})"));
    EXPECT_THAT(ann.Get("/api/user/invite/" + code), Answered(404, R"({"message":"Invite not found"})"));
    // Four attempts failed and one succeeded, yet both counters stand at 1, so only the success
    // counts. The line break behind the number keeps 10 or 11 from matching.
    EXPECT_THAT(ann.Get("/metrics").Body, testing::AllOf(HasSubstr("api_user_signup_completed_total 1\n"),
                                                         HasSubstr("api_user_signup_invite_total 1\n")));
  }
}

// Eight browsers complete the same invitation at the same time, each with an address of its own,
// so that no clash of addresses can decide the race. Only the state of the invitation can hold
// seven of them back.
TEST_P(AccountsByMail, AnInvitationLetsOnePersonIn) {
  // No mail server is needed, as the invitation doesn't ask for a mail and its code is read from
  // the list instead.
  Console console({.Driver = GetParam()});
  Caller admin = console.As(console.Admin());
  // Who is invited by a user name may have any address.
  ASSERT_THAT(admin.Post("/api/org/invites", R"({"loginOrEmail":"ann","role":"Editor"})"), Answered(200));
  const std::string code = admin.Get("/api/org/invites").Json().At(0)["code"].String();

  std::atomic<int> letIn = 0;
  tasks::Group group;
  for (int i = 0; i < 8; ++i) {
    // The browser is made in the capture, hence on the test's own thread and before the task
    // starts, and `mutable` lets the task use it.
    group.Start([&, i, browser = console.Stranger()](const Context&) mutable -> Result<> {
      const int status =
          browser
              .Post("/api/user/invite/complete",
                    text::Format(R"({"inviteCode":"%s","email":"ann%d@example.org","password":"sesame"})", code, i))
              .Status;
      letIn += status == 200 ? 1 : 0;
      // The losers may find the invitation gone (404) or used (412). Anything else, such as a 500
      // from a locked database, becomes the error of the group and fails the test at `Wait`.
      return status == 200 || status == 404 || status == 412 ? Result<>() : errors::Format("answered %d", status);
    });
  }
  MUST(group.Wait());
  EXPECT_EQ(letIn, 1);
  // Two members and two users are the administrator and the one winner. The second count would be
  // higher if a loser's account had been made and then left behind without a membership.
  EXPECT_THAT(admin.Get("/api/org/users/search"), Answered(200, R"({"totalCount":2})"));
  EXPECT_THAT(admin.Get("/api/users/search"), Answered(200, R"({"totalCount":2})"));
}

// A membership that can't be written must leave its invitation open, and must not keep the others
// from being taken up. A unique index makes the database refuse the membership at the chosen
// moment, on both ways in: by invitation code and by verified sign-up.
TEST_P(AccountsByMail, OnlyAMembershipUsesUpAnInvitation) {
  Console console(WithMail(VerifiedSignUp));
  const int64_t lab = console.NewOrg("Lab");
  console.NewUser("edna", "Editor", lab);
  Caller admin = console.As(console.Admin());
  // Invitations are made for, and listed from, the administrator's current organisation, so the
  // test switches it before each step that concerns another one.
  ASSERT_THAT(admin.Post(text::Format("/api/user/using/%d", lab)), Answered(200));
  const auto invite = [&](std::string_view address) {
    EXPECT_THAT(admin.Post("/api/org/invites", text::Format(R"({"loginOrEmail":"%s","role":"Editor"})", address)),
                Answered(200));
  };
  const auto exec = [&](std::string_view statement) {
    MUST(console.Services().SQLStore->WithDbSession(
        {}, [&](db::DBSession& session) { return session.Exec(statement).Status(); }));
  };
  // From now on an organisation takes no second Editor.
  exec("CREATE UNIQUE INDEX one_of_each ON org_user (org_id, role)");
  constexpr const char* failed = R"({"message":"Error while trying to create org user"})";

  invite("ann@example.org");
  const std::string invitation = admin.Get("/api/org/invites").Json().At(0)["code"].String();
  const std::string form = text::Format(R"({"inviteCode":"%s","email":"ann@example.org"})", invitation);
  EXPECT_THAT(console.Stranger().Post("/api/user/invite/complete", form), Answered(500, failed));
  // This turns edna into a Viewer and so frees the place. The same form then passes, which shows
  // that the failed attempt left the invitation usable and no account that would block the
  // address.
  exec("UPDATE org_user SET role = 'Viewer' WHERE role = 'Editor'");
  EXPECT_THAT(console.Stranger().Post("/api/user/invite/complete", form), Answered(200));

  const int64_t shop = console.NewOrg("Shop");
  ASSERT_THAT(admin.Post(text::Format("/api/user/using/%d", shop)), Answered(200));
  invite("bob@example.org");
  // The clock is moved so that the invitation to the Lab is clearly newer than the one to the
  // Shop.
  console.Clock.Advance(1s);
  ASSERT_THAT(admin.Post(text::Format("/api/user/using/%d", lab)), Answered(200));
  invite("bob@example.org");  // The newest is taken up first.
  Caller bob = console.Stranger();
  bob.Post("/api/user/signup", R"({"email":"bob@example.org"})");
  const std::string code = NextLink("bob@example.org", "signup/?email=bob%40example.org&code=");
  // By now ann is the Editor of the Lab, so bob's invitation to it fails and the answer is 500. It
  // is tried first, so the Shop is reached only if the failure doesn't end the work.
  EXPECT_THAT(bob.Post("/api/user/signup/step2", text::Format(R"({"email":"bob@example.org","code":"%s"})", code)),
              Answered(500, failed));
  // The administrator is still in the Lab here, where the invitation must be open as before. In
  // the Shop, checked next, bob must be Editor in spite of the error he was shown.
  EXPECT_THAT(admin.Get("/api/org/invites"), Answered(200, R"([{"email":"bob@example.org"}])"));
  ASSERT_THAT(admin.Post(text::Format("/api/user/using/%d", shop)), Answered(200));
  EXPECT_THAT(admin.Get("/api/org/users?query=bob"), Answered(200, R"([{"role":"Editor"}])"));
}

// The connection is cut after the account exists and before the memberships are given. The sign-up
// must be carried through all the same, since the code and the address are used up and the person
// couldn't start again.
TEST_P(AccountsByMail, ABrowserThatLeavesHalfWayLosesNoMembership) {
  Console console(WithMail(VerifiedSignUp));
  std::optional<http::testkit::RawClient> browser;
  tasks::Signal done;
  bus::Bus& bus = *console.Services().Bus;
  // `browser` is still empty while the chief's account is made, so the listener acts only on the
  // sign-up that is sent by hand further down.
  bus.AddEventListener<events::UserCreated>([&](const Context& ctx, const events::UserCreated&) -> Result<> {
    if (browser) {
      browser->Conn().Close();
      // Closing the connection isn't enough: the listener waits until the server has noticed and
      // the context of the request has ended. Without that the rest might run before the end is
      // seen, and the test would pass without proving anything.
      const Error left = tasks::WaitForEnd(contexthandler::FromContext(ctx)->Ctx());
      return left;
    }
    return {};
  });
  // Nobody is left to read an answer, so this event is the only sign that the sign-up has come to
  // its end.
  bus.AddEventListener<events::SignUpCompleted>([&](const Context&, const events::SignUpCompleted&) -> Result<> {
    done.Set();
    return {};
  });
  Caller chief = console.As(console.NewUser("adam", "Admin", console.NewOrg("Lab")));
  ASSERT_THAT(chief.Post("/api/org/invites", R"({"loginOrEmail":"ann@example.org","role":"Editor"})"), Answered(200));
  chief.Post("/api/user/signup", R"({"email":"ann@example.org"})");
  const std::string code = NextLink("ann@example.org", "signup/?email=ann%40example.org&code=");

  const std::string form = text::Format(R"({"email":"ann@example.org","code":"%s"})", code);
  browser.emplace(console.Address());
  // The request is written out by hand because the test needs a connection that it can close in
  // the middle. `Content-Length` is taken from the finished form, so the form must be built first.
  browser->Send(
      text::Format("POST /api/user/signup/step2 HTTP/1.1\r\nHost: a\r\nContent-Type: application/json\r\n"
                   "Content-Length: %d\r\n\r\n%s",
                   form.size(), form));
  MUST(done.Wait({}));
  EXPECT_THAT(chief.Get("/api/org/users?query=ann"), Answered(200, R"([{"role":"Editor"}])"));
}

// Proving an address takes up the invitations sent to it, and nothing else: a lookalike address
// keeps its own. The refused attempts before the successful one show which codes and addresses are
// turned down without spending the code.
TEST_P(AccountsByMail, AVerifiedSignUpBringsTheInvitationsOfThatAddress) {
  Console console(WithMail(VerifiedSignUp));
  const int64_t lab = console.NewOrg("Lab");
  Caller chief = console.As(console.NewUser("adam", "Admin", lab));
  // The other address is one that MySQL takes for the first.
  for (const char* address : {"ann@example.org", "ann@exámple.org"}) {
    ASSERT_THAT(chief.Post("/api/org/invites", text::Format(R"({"loginOrEmail":"%s","role":"Admin"})", address)),
                Answered(200));
  }
  // This is a valid code of the wrong kind. It is tried below as a verification code and must get
  // the same answer as an empty one.
  const std::string invitation = chief.Get("/api/org/invites").Json().At(0)["code"].String();

  Caller ann = console.Stranger();
  EXPECT_THAT(ann.Get("/api/user/signup/options"),
              Answered(200, R"({"verifyEmailEnabled":true,"autoAssignOrg":true})"));
  const auto finish = [&](std::string_view email, std::string_view code) {
    return ann.Post("/api/user/signup/step2",
                    text::Format(R"({"email":"%s","code":"%s","username":"ann","password":"sesame"})", email, code));
  };
  const Answer begun = ann.Post("/api/user/signup", R"({"email":"Ann <ann@example.org>"})");
  EXPECT_EQ(begun.Body, R"({"status":"SignUpCreated"})");
  const std::string code = NextLink("ann@example.org", "signup/?email=ann%40example.org&code=");

  constexpr const char* invalid = R"({"message":"Invalid email verification code"})";
  EXPECT_THAT(finish("ann@example.org", ""), Answered(404, invalid));
  EXPECT_THAT(finish("ann@example.org", invitation), Answered(404, invalid));
  EXPECT_THAT(finish("eve@example.org", code),
              Answered(404, R"({"message":"Email verification code does not match email"})"));
  // Spaces around the address don't matter. The redirect says that there is an organisation to
  // choose, unlike the landing page that a sign-up without invitations leads to.
  EXPECT_THAT(finish(" ann@example.org ", code),
              Answered(200, R"({"message":"User sign up completed successfully","code":"redirect-to-select-org"})"));
  EXPECT_TRUE(MUST(console.Services().Users->GetByLogin({}, {.LoginOrEmail = "ann"})).EmailVerified);
  // The current organisation stays the one that everybody is put into, although the membership in
  // the Lab has been added beside it.
  EXPECT_THAT(ann.Get("/api/org"), Answered(200, R"({"name":"Main Org."})"));
  EXPECT_THAT(chief.Get("/api/org/users?query=ann"), Answered(200, R"([{"role":"Admin"}])"));
  EXPECT_THAT(chief.Get("/api/org/invites"), Answered(200, R"([{"email":"ann@exámple.org"}])"));

  EXPECT_THAT(finish("ann@example.org", code), Answered(404, invalid));
  // An address that is taken gives 422 in this first step, whereas `signup/step2` answers 401 for
  // it.
  EXPECT_THAT(ann.Post("/api/user/signup", R"({"email":"ann@example.org"})"),
              Answered(422, R"({"message":"User with same email address already exists"})"));
}

// The true invitation differs from the address only in ASCII case. The others differ by a dotted
// or dotless Turkish i, an accent or a Cyrillic letter, which case mapping or a lenient collation
// could equate with it.
TEST_P(AccountsByMail, AnInvitationIsForItsAddressInAnyCaseAndForNoLookalike) {
  Console console(WithMail(VerifiedSignUp));
  Caller chief = console.As(console.NewUser("adam", "Admin", console.NewOrg("Lab")));
  // These are invited as Admin and the true address as Editor, so the role found at the end tells
  // which invitation was used.
  std::set<std::string> others{"İbrahim@example.org", "ıbrahim@example.org", "ibráhim@example.org",
                               "ibrahim@exаmple.org"};  // The last has a Cyrillic "а".
  for (const std::string& address : others) {
    ASSERT_THAT(chief.Post("/api/org/invites", text::Format(R"({"loginOrEmail":"%s","role":"Admin"})", address)),
                Answered(200));
  }
  ASSERT_THAT(chief.Post("/api/org/invites", R"({"loginOrEmail":"Ibrahim@Example.org","role":"Editor"})"),
              Answered(200));

  Caller browser = console.Stranger();
  browser.Post("/api/user/signup", R"({"email":"ibrahim@example.org"})");
  const std::string code = NextLink("ibrahim@example.org", "signup/?email=ibrahim%40example.org&code=");
  EXPECT_THAT(
      browser.Post("/api/user/signup/step2", text::Format(R"({"email":"ibrahim@example.org","code":"%s"})", code)),
      Answered(200, R"({"code":"redirect-to-select-org"})"));
  EXPECT_THAT(chief.Get("/api/org/users?query=ibrahim"), Answered(200, R"([{"role":"Editor"}])"));
  const json::Value pending = chief.Get("/api/org/invites").Json();
  for (const json::Value& invite : pending.Items()) {
    // Each lookalike that is still pending is struck off, so whatever stays in the set has been
    // used up wrongly, and the failure names it.
    others.erase(invite["email"].String());
  }
  EXPECT_THAT(others, testing::IsEmpty());
}

TEST_P(AccountsByMail, AVerifiedSignUpGivesTheRoleOfTheNewestInvitation) {
  Console console(WithMail(VerifiedSignUp));
  const int64_t lab = console.NewOrg("Lab");
  const Account adam = console.NewUser("adam", "Admin", lab);
  // Bob keeps the Editor role that everybody gets, as an invitation as Viewer doesn't lower it.
  // Cyd becomes Viewer although an older invitation said Admin: the newest counts, not the
  // highest.
  const struct {
    const char* Name;
    const char* RoleOfEverybody;
    std::vector<const char*> InvitedAs;  ///< The newest last.
    const char* Role;
  } people[] = {
      {"ann", "Viewer", {"Editor"}, "Editor"},
      {"bob", "Editor", {"Viewer"}, "Editor"},
      {"cyd", "Viewer", {"Admin", "Viewer"}, "Viewer"},
      {"dan", "Viewer", {"Viewer", "Admin"}, "Admin"},
  };
  Caller chief = console.As(adam);
  for (const auto& person : people) {
    for (const char* role : person.InvitedAs) {
      ASSERT_THAT(chief.Post("/api/org/invites",
                             text::Format(R"({"loginOrEmail":"%s@example.org","role":"%s"})", person.Name, role)),
                  Answered(200));
    }
  }

  // The invitations hold although the Lab has no Admin any more.
  MUST(console.Services().SQLStore->DeleteUser({}, {adam.ID}));
  // Both settings are changed on the running server. New users now land in the Lab itself, so the
  // role that everybody gets and the invited role meet in one membership.
  console.Services().Cfg->AutoAssignOrgId = lab;
  for (const auto& [name, roleOfEverybody, invitedAs, role] : people) {
    console.Services().Cfg->AutoAssignOrgRole = roleOfEverybody;
    Caller browser = console.Stranger();
    browser.Post("/api/user/signup", text::Format(R"({"email":"%s@example.org"})", name));
    // `%%40` comes out of `Format` as `%40`, the escaped at sign, so for ann the link has to
    // contain "signup/?email=ann%40example.org&code=".
    const std::string code =
        NextLink(text::Format("%s@example.org", name), text::Format("signup/?email=%s%%40example.org&code=", name));
    EXPECT_THAT(
        browser.Post("/api/user/signup/step2", text::Format(R"({"email":"%s@example.org","code":"%s"})", name, code)),
        Answered(200));
    EXPECT_THAT(browser.Get("/api/user/orgs"), Answered(200, text::Format(R"([{"name":"Lab","role":"%s"}])", role)));
  }
}

// Goes from the request for a mail to the new password, and checks that refused attempts leave
// both the code and the old password in force.
TEST_P(AccountsByMail, AForgottenPasswordIsReplaced) {
  Console console(WithMail(""));
  const Account ann = console.NewUser("ann");
  const Account gone = console.NewUser("gone");
  const Account lena = console.NewUser("lena");
  MUST(console.Services().Users->Disable({}, {.UserId = gone.ID, .IsDisabled = true}));
  MUST(console.Services().AuthInfo->SetAuthInfo({}, {"ldap", "lena", lena.ID}));

  Caller browser = console.Stranger();
  const auto request = [&](std::string_view name) {
    return browser.Post("/api/user/password/send-reset-email", text::Format(R"({"userOrEmail":"%s"})", name));
  };
  EXPECT_THAT(request("lena"),
              Answered(401, R"({"message":"Not allowed to reset password for LDAP or Auth Proxy user"})"));
  // Only the last of these gets a mail.
  for (const char* name : {"nobody", "gone", " ann@example.org "}) {
    EXPECT_EQ(request(name).Body, R"({"message":"Email sent"})");
  }
  const std::string code = NextLink("ann@example.org", "user/password/reset?code=");

  const auto reset = [&](std::string_view withCode, std::string_view password, std::string_view confirmed) {
    return browser.Post(
        "/api/user/password/reset",
        text::Format(R"({"code":"%s","newPassword":"%s","confirmPassword":"%s"})", withCode, password, confirmed));
  };
  constexpr const char* invalid = R"({"message":"Invalid or expired reset password code"})";
  EXPECT_THAT(reset("", "sesame", "sesame"), Answered(400, invalid));
  // Forged codes don't tell who has an account: "admin" does, "nobody" doesn't.
  for (const char* login : {"61646d696e", "6e6f626f6479"}) {
    // One forgery borrows the beginning of ann's genuine code, the other is filler. The genuine
    // beginning must not work for another login, and both must get the answer of an empty code.
    for (const std::string& forged : {code.substr(0, 82), std::string(82, 'x')}) {
      EXPECT_THAT(reset(forged + login, "sesame", "sesame"), Answered(400, invalid)) << forged << login;
    }
  }
  // "1234" is also too short, but the mismatch is reported, so the two passwords are compared
  // before the length is checked. The next line has four characters and fails, and "12345" passes
  // with five.
  EXPECT_THAT(reset(code, "1234", "12345"), Answered(400, R"({"message":"Passwords do not match"})"));
  EXPECT_THAT(reset(code, "1234", "1234"), Answered(400, R"({"message":"New password is too short"})"));
  EXPECT_THAT(console.Stranger().LogIn("ann", ann.Password), Answered(200));
  EXPECT_THAT(reset(code, "12345", "12345"), Answered(200, R"({"message":"User password changed"})"));
  EXPECT_THAT(console.Stranger().LogIn("ann", ann.Password), Answered(401));
  EXPECT_THAT(console.Stranger().LogIn("ann", "12345"), Answered(200));
  // The code that has just worked is refused now, though the new password would be acceptable: a
  // code serves for one change.
  EXPECT_THAT(reset(code, "sesame", "sesame"), Answered(400, invalid));
}

// Without verification anybody may claim any address, so a sign-up must leave the invitations to
// that address alone.
TEST(SignUp, AnUnverifiedAddressBringsNoInvitations) {
  Console console(OpenSignUp);
  Caller admin = console.As(console.Admin());
  ASSERT_THAT(admin.Post("/api/org/invites", R"({"loginOrEmail":"ann@example.org","role":"Admin"})"), Answered(200));

  Caller eve = console.Stranger();
  EXPECT_THAT(eve.Post("/api/user/signup/step2", R"({"email":" ","username":" ","password":"sesame"})"),
              Answered(400, R"({"message":"Invalid email address"})"));
  // An empty address would match every invitation.
  for (const char* body : {R"({"username":"eve"})", R"({"email":"ann@example.org","orgName":"Hers"})"}) {
    EXPECT_THAT(eve.Post("/api/user/signup/step2", body), Answered(200, R"({"code":"redirect-to-landing-page"})"));
    // The invitation is for an Admin, who could read this list. The 403 therefore shows that
    // neither sign-up has gained that role.
    EXPECT_THAT(eve.Get("/api/org/users"), Answered(403));
  }
  EXPECT_THAT(admin.Get("/api/org/invites"), Answered(200, R"([{"email":"ann@example.org"}])"));
  EXPECT_FALSE(MUST(console.Services().Users->GetByLogin({}, {.LoginOrEmail = "ann@example.org"})).EmailVerified);
  console.NewUser("carl@example.org");
  // The second address is the user name of an existing account. Choosing another user name,
  // "carla", doesn't make it free.
  for (const char* taken : {R"({"email":"ann@example.org"})", R"({"email":"carl@example.org","username":"carla"})"}) {
    EXPECT_THAT(eve.Post("/api/user/signup/step2", taken),
                Answered(401, R"({"message":"User with same email address already exists"})"));
  }
}

// Each row runs on a server of its own. The order of the checks shows in rows that break several
// rules at once: a taken address is reported before a taken organisation name, and a full quota
// before closed sign-up or a missing address.
TEST(SignUp, SettingsThatCloseADoor) {
  const struct {
    const char* settings;
    const char* path;
    const char* body;
    int status;
    const char* message;
  } cases[] = {
      {"", "signup", R"({"email":"a@b.org"})", 401, "User signup is disabled"},
      {"", "signup/step2", R"({"email":"a@b.org"})", 401, "User signup is disabled"},
      {OpenSignUp, "signup", R"({"email":"nobody"})", 400, "Invalid email address"},
      {OpenSignUp, "signup", "{}", 400, "bad request data"},
      {OpenSignUp, "signup/step2", "[", 400, "bad request data"},
      {"[users]\nallow_sign_up = true\nauto_assign_org = false\n", "signup/step2",
       R"({"email":"a@b.org","orgName":"Main Org."})", 409, "Organization name taken"},
      {"[users]\nallow_sign_up = true\nauto_assign_org = false\n", "signup/step2",
       R"({"email":"admin@localhost","orgName":"Main Org."})", 401, "User with same email address already exists"},
      {"[quota]\nenabled = true\nglobal_user = 1\n", "signup", "{}", 403, "user Quota reached"},
      {"[quota]\nenabled = true\nglobal_user = 1\n", "signup/step2", "{}", 403, "user Quota reached"},
      {"[auth]\ndisable_login_form = true\n", "password/send-reset-email", R"({"userOrEmail":"admin"})", 401,
       "Not allowed to reset password when login form is disabled"},
      {"", "password/send-reset-email", R"({"userOrEmail":"admin"})", 500, "Failed to send email"},
      {"", "password/send-reset-email", R"({"userOrEmail":"nobody"})", 500, "Failed to send email"},
  };
  for (const auto& [settings, path, body, status, message] : cases) {
    Console console(settings);
    EXPECT_THAT(console.Stranger().Post(std::string("/api/user/") + path, body),
                Answered(status, text::Format(R"({"message":"%s"})", message)))
        << settings << path;
  }
}

// Twenty sign-ups compete for the two places left of three. Counting the users first and adding
// one later, without a lock or transaction around both, would let more of them in.
TEST(SignUp, ManyStrangersAtOnceShareOneQuota) {
  Console console(text::Concat(OpenSignUp, "[quota]\nenabled = true\nglobal_user = 3\n"));
  std::atomic<int> admitted = 0;
  tasks::Group strangers;
  for (int i = 0; i < 20; ++i) {
    strangers.Start([&, i](const Context&) -> Result<> {
      const std::string form = text::Format(R"({"email":"s%d@example.org","password":"long enough"})", i);
      // Only successes are counted, and other answers don't fail the task, since at least eighteen
      // refusals are expected.
      admitted += console.Stranger().Post("/api/user/signup/step2", form).Status == 200;
      return {};
    });
  }
  EXPECT_OK(strangers.Wait());
  EXPECT_EQ(admitted, 2) << "the third is the administrator";
}

// The 412 is about the mail alone. The invitation is stored by then and is listed as not sent, so
// a caller must not take the error to mean that nothing was made.
TEST(Invitations, WithoutAMailServerTheInvitationStays) {
  Console console;
  Caller admin = console.As(console.Admin());
  EXPECT_THAT(
      admin.Post("/api/org/invites", R"({"loginOrEmail":"ann@example.org","role":"Viewer","sendEmail":true})"),
      Answered(412,
               R"({"message":"SMTP not configured, check your user.conf config file's ZQ_SMTP_XXX properties."})"));
  EXPECT_THAT(admin.Get("/api/org/invites"), Answered(200, R"([{"emailSent":false}])"));
}

}  // namespace
}  // namespace lumeris::api
