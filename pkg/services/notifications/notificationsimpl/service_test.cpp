// The notification service in the whole server, with the shipped templates and a real mail server.

#include "base/http/testkit/raw_server.h"
#include "base/mail/testkit/server.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/bus/bus.h"
#include "pkg/events/events.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/errors.h"
#include "pkg/models/user.h"
#include "pkg/server/server.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/temp_user/temp_user.h"

namespace lumeris::notifications {
namespace {

using mail::testkit::ReceivedMail;
using testing::ElementsAre;
using testing::HasSubstr;

const std::string Root = "https://example.org/console/";
const std::string AllMails = "[users]\nverify_email_enabled = true\n[emails]\nwelcome_email_on_sign_up = true\n";

/// The one link of a mail, which its text must show too.
std::string LinkOf(const ReceivedMail& mail) {
  EXPECT_EQ(mail.Structure, "multipart/alternative(text/plain text/html)");
  // The HTML comes second, because a mail has its types in the reverse of the order in
  // `content_types`.
  EXPECT_EQ(mail.Parts.at(1).Links.size(), 1);
  const std::string link = mail.Parts.at(1).Links.at(0);
  EXPECT_THAT(mail.Parts[0].Content, HasSubstr("\n" + link + "\n"));
  EXPECT_THAT(mail.Parts[0].Content, testing::Not(HasSubstr("<no value>")));
  return link;
}

// Runs a whole console against a mail server in the test. The order of the members matters: the
// settings contain the server's address, so `server` is built before `console`, and `graph` refers
// to what `console` holds. They are destroyed in reverse, so the mail server outlives the console
// that sends to it.
class Notifications : public testing::Test {
 protected:
  explicit Notifications(const std::string& settings = AllMails, std::string_view driver = "sqlite3")
      : console(
            {.Driver = driver,
             .Settings = text::Concat(settings, "[server]\nroot_url = ", Root,
                                      "\n[emails]\ncontent_types = text/html, text/plain\n"
                                      "[smtp]\nenabled = true\nskip_verify = true\nhost = ",
                                      server.Address(), "\nuser = ", server.User, "\npassword = ", server.Password)}) {
    console.Start();
  }

  // The code itself contains the login, so the service can find the user through the lookup that
  // is passed in, and no user is named here.
  Result<user::User> Validate(const std::string& code) const {
    return graph.PasswordResets->ValidateResetPasswordCode(
        ctx, {code}, [this](const Context& ctx, const std::string& login) {
          return graph.SQLStore->GetUserByLogin(ctx, {.LoginOrEmail = login});
        });
  }

  const Context ctx;
  const testkit::LogCapture capture;
  mail::testkit::Server server{{.StartTLS = true, .Mechanisms = {"PLAIN"}}};
  testkit::Console console;
  wiring::Graph& graph = console.Services();
};

class AccountMails : public testing::WithParamInterface<std::string_view>, public Notifications {
 protected:
  AccountMails() : Notifications(AllMails, GetParam()) {}

  // Takes the mails in the order of their arrival, so a test must ask for them in turn. One that
  // was sent by mistake shows up here as a wrong recipient or subject.
  ReceivedMail NextFor(const std::string& recipient, std::string_view subject) {
    ReceivedMail mail = server.Next();
    EXPECT_TRUE(mail.Encrypted);
    EXPECT_EQ(mail.Mechanism, "PLAIN");
    EXPECT_THAT(mail.To, ElementsAre(recipient));
    EXPECT_EQ(mail.Header["From"], "Tessaly <tessaly@localhost.localdomain>");
    EXPECT_EQ(mail.Header["Subject"], subject);
    return mail;
  }
};
ON_ALL_DATABASES(AccountMails);

TEST_P(AccountMails, ASignUpIsConfirmedAndWelcomed) {
  const std::string address = "ann+work@example.org";
  // The plus, the at sign and the space need escaping in a link: they become `%2B`, `%40` and `+`.
  MUST(graph.TempUsers->CreateTempUser(ctx, {.Email = address, .Status = models::TmpUserSignUpStarted, .Code = "a b"}));
  // Without an address there is nobody to write to. The event succeeds and is logged, hence the
  // two log lines below, but the next mail is that of the second event.
  ASSERT_OK(graph.Bus->Publish(ctx, events::SignUpStarted{}));
  ASSERT_OK(graph.Bus->Publish(ctx, events::SignUpStarted{.Email = address, .Code = "a b"}));
  EXPECT_EQ(LinkOf(NextFor(address, "Confirm your address for Tessaly")),
            Root + "signup/?email=ann%2Bwork%40example.org&code=a+b");
  EXPECT_TRUE(MUST(graph.TempUsers->GetTempUserByCode(ctx, {"a b"})).EmailSent);
  EXPECT_EQ(capture.Find("User signup started").size(), 2);

  ASSERT_OK(graph.Bus->Publish(ctx, events::SignUpCompleted{.Name = "Nobody"}));
  ASSERT_OK(graph.Bus->Publish(ctx, events::SignUpCompleted{.Name = "<Ann>", .Email = address}));
  const ReceivedMail welcome = NextFor(address, "Welcome to Tessaly");
  EXPECT_EQ(LinkOf(welcome), Root);
  // The name goes unchanged into the text but must be escaped in the HTML, where it would
  // otherwise be read as a tag.
  EXPECT_THAT(welcome.Parts[0].Content, HasSubstr("Hello <Ann>,"));
  EXPECT_THAT(welcome.Parts[1].Content, HasSubstr("Hello &lt;Ann&gt;,"));
}

TEST_P(AccountMails, AResetLinkHoldsForTwoHoursOrUntilThePasswordChanges) {
  const testkit::Account bob = console.NewUser("bob");
  const auto requestCode = [&] {
    // Reads the user anew for each code, since a code depends on the stored password, which the
    // test changes in between.
    const user::User user = MUST(graph.SQLStore->GetUserByLogin(ctx, {.LoginOrEmail = "bob"}));
    MUST(graph.PasswordResets->SendResetPasswordEmail(ctx, {user}));
    const ReceivedMail mail = NextFor("bob@example.org", "Reset your Tessaly password");
    EXPECT_THAT(mail.Parts.at(0).Content, testing::AllOf(HasSubstr("Hello bob,"), HasSubstr("2 hours")));
    return std::string(text::TrimPrefix(LinkOf(mail), Root + "user/password/reset?code="));
  };

  const std::string first = requestCode();
  EXPECT_EQ(MUST(Validate(first)).ID, bob.ID);
  // Behind the first 82 characters stands the login in hexadecimal. Without it the code is
  // invalid, and with another login the rest no longer matches. A further `62`, which is "b",
  // makes the login "bobb", which the lookup doesn't find.
  EXPECT_FAILS(Validate(first.substr(0, 82)), models::ErrEmailCodeInvalid);
  EXPECT_FAILS(Validate(first.substr(0, 82) + "61646d696e"), models::ErrEmailCodeInvalid);  // "admin"
  EXPECT_FAILS(Validate(first + "62"), user::ErrUserNotFound);
  MUST(graph.SQLStore->ChangeUserPassword(ctx, {.NewPassword = "another hash", .UserId = bob.ID}));
  EXPECT_FAILS(Validate(first), models::ErrEmailCodeInvalid);

  const std::string second = requestCode();
  // 59 and 61 minutes make exactly the 120 that the mail promises, and at that moment the code no
  // longer holds.
  console.Clock.Advance(59min);
  EXPECT_OK(Validate(second));
  console.Clock.Advance(61min);
  EXPECT_FAILS(Validate(second), models::ErrEmailCodeInvalid);
}

TEST_F(Notifications, InvitationsShowTheirLinks) {
  // These values must come through as they are: HTML escaping would alter the `&` in the subject,
  // and `{{` would matter if a value were parsed as a template. Both cases get the same `LinkUrl`,
  // but `invited_to_org` links to the root instead.
  const tmpl::Map data = {{"Name", "Ann"},
                          {"OrgName", "R&D {{"},
                          {"InvitedBy", "Zoë"},
                          {"Email", "zoe@example.org"},
                          {"LinkUrl", Root + "invite/abc"}};
  const std::string cases[][3] = {{"new_user_invite", "Zoë invites you to R&D {{ on Tessaly", Root + "invite/abc"},
                                  {"invited_to_org", "Zoë has added you to R&D {{ on Tessaly", Root}};
  for (const auto& [name, subject, link] : cases) {
    ASSERT_OK(
        graph.Notifications->SendEmailCommandHandler(ctx, {.To = {"a@example.org"}, .Template = name, .Data = data}));
    ReceivedMail mail = server.Next();
    EXPECT_EQ(mail.Header["Subject"], subject);
    EXPECT_EQ(LinkOf(mail), link);
  }
}

TEST_F(Notifications, RecipientsGetAMailEachOrShareOne) {
  // Each address gets a mail of its own while `SingleEmail` is unset, so the refused one in the
  // middle is reported without keeping the mail from the one after it.
  models::SendEmailCommand command{.To = {"ann@example.org", "unknown@example.org", "bob@example.org"},
                                   .Template = "welcome_on_signup"};
  EXPECT_FAILS(graph.Notifications->SendEmailCommandHandlerSync(ctx, command), HasSubstr(": unknown@example.org: 550"));
  EXPECT_EQ(server.Next().Header["To"], "ann@example.org");
  EXPECT_EQ(server.Next().Header["To"], "bob@example.org");

  command.To[1] = "cy@example.org";
  command.SingleEmail = true;
  ASSERT_OK(graph.Notifications->SendEmailCommandHandlerSync(ctx, command));
  EXPECT_EQ(server.Next().To, command.To);
}

TEST_F(Notifications, AQueuedMailThatFailsIsLoggedAndTheQueueGoesOn) {
  const std::vector<std::string> recipients[] = {{"unknown@x.org", "a@x.org"}, {"b@x.org", "c@x.org"}, {"d@x.org"}};
  for (const std::vector<std::string>& to : recipients) {
    ASSERT_OK(
        graph.Notifications->SendEmailCommandHandler(ctx, {.To = to, .Template = "welcome_on_signup", .Info = "why"}));
  }
  for (const char* recipient : {"a@x.org", "b@x.org", "c@x.org", "d@x.org"}) {
    EXPECT_THAT(server.Next().To, ElementsAre(recipient));
  }
  EXPECT_THAT(
      capture.Lines(),
      testing::IsSupersetOf(
          {R"(logger=notifications level=error msg="Async sent email 1 succeed, not send emails: unknown@x.org; a@x.org, )"
           R"(info: why err: failed to send notification to email addresses: unknown@x.org: 550 No such user")",
           R"(logger=notifications level=debug msg="Async sent email 2 succeed, sent emails: b@x.org; c@x.org")"}));
}

TEST(NotificationSettings, WithoutSMTPOnlyTheMailsThatAreWantedFail) {
  const events::SignUpStarted started{.Email = "ann@example.org", .Code = "code"};
  const events::SignUpCompleted completed{.Email = "ann@example.org"};
  {
    // With these settings neither mail is wanted, so the events succeed although there is no way
    // to send.
    const testkit::Console shipped;
    EXPECT_OK(shipped.Services().Bus->Publish({}, started));
    EXPECT_OK(shipped.Services().Bus->Publish({}, completed));
  }
  const testkit::Console console(AllMails);
  const wiring::Graph& graph = console.Services();
  // The entry must exist, so that the check of `EmailSent` shows that a failed mail leaves the
  // mark unset.
  MUST(graph.TempUsers->CreateTempUser({}, {.Email = started.Email, .Code = started.Code}));
  EXPECT_FAILS(graph.Bus->Publish({}, started), models::ErrSmtpNotConfigured);
  EXPECT_FALSE(MUST(graph.TempUsers->GetTempUserByCode({}, {started.Code})).EmailSent);
  EXPECT_FAILS(graph.Bus->Publish({}, completed), models::ErrSmtpNotConfigured);
  EXPECT_FAILS(graph.PasswordResets->SendResetPasswordEmail({}, {}), models::ErrSmtpNotConfigured);
}

TEST(NotificationSettings, ABadSenderStopsTheStartEvenWithoutSMTP) {
  EXPECT_THAT([] { testkit::Console("[smtp]\nfrom_address = tessaly@localhost"); },
              testing::ThrowsMessage<errors::HardFailure>("invalid email address for SMTP from_address config"));
}

TEST(MailQueue, NeitherAFullQueueNorAHangingServerHoldsUpTheStop) {
  const testkit::LogCapture capture;
  http::testkit::RawServer hanging;
  testkit::Console console(AllMails + "[smtp]\nenabled = true\nhost = " + hanging.Address());
  const auto welcome = [&](const Context& ctx) {
    return console.Services().Bus->Publish(ctx, events::SignUpCompleted{.Email = "ann@example.org"});
  };

  const CancelScope ended = Context().WithCancel();
  ended.Cancel();
  // Ten is the capacity of the queue, and before `Start` nothing takes mails out. The next one
  // therefore has to wait for room, and its canceled context is what ends the wait.
  for (int mail = 0; mail < 10; ++mail) {
    ASSERT_OK(welcome({}));
  }
  EXPECT_FAILS(welcome(ended), ErrCanceled);

  // Nothing ends this one's context.
  tasks::Group producer;
  // Blocks while the queue is full and refills it once mails are taken out. It ends only when the
  // service refuses a mail.
  producer.Start([&](const Context&) -> Result<> {
    while (true) {
      TRY(welcome({}));
    }
  });
  console.Start();
  // Waits until a delivery is under way, so that the shutdown meets a connection on which the
  // server says nothing.
  const auto connection = hanging.Accept();

  EXPECT_OK(console.Services().Server->Shutdown({}, "test"));
  EXPECT_FAILS(producer.Wait(), ErrCanceled);
  // Exactly one such line is expected, for the mail that was being delivered. Those still queued
  // are dropped without one.
  EXPECT_THAT(capture.Lines(), testing::Contains(testing::ContainsRegex("not send emails.*context canceled")).Times(1));
}

}  // namespace
}  // namespace lumeris::notifications
