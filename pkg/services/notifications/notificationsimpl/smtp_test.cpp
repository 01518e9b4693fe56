/*
 * Checks `SmtpClient` against a mail server in the test, with a clock that is moved by hand.
 * `Mailing` loads settings from text, owns the registry, the clock and the client, and reduces a
 * delivery to its failure and the number of mails sent. Tests send through it and compare what the
 * server received, what the failure says or what the counters show; others look just at the dialer
 * that the settings yield. Advancing the clock decides when a temporary refusal becomes final.
 */
#include "pkg/services/notifications/notificationsimpl/smtp.h"

#include "base/mail/testkit/server.h"
#include "base/os/error.h"
#include "base/prom/registry.h"
#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "base/text/strings.h"
#include "pkg/services/notifications/notifications.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::notifications {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

Message To(std::vector<std::string> recipients) {
  return {.To = std::move(recipients),
          .From = "console@example.org",
          .Subject = "Grüße",
          .Body = {{"text/html", "<p>page</p>"}, {"text/plain", "words"}}};
}

/// A mailer with these keys of [smtp].
struct Mailing {
  // The text ends inside [smtp], so `settings` can begin with keys of that section and then open
  // others.
  explicit Mailing(const std::string& settings)
      : Client(testkit::LoadCfg("instance_name = east\n[smtp]\n" + settings), Registry, Clock) {}

  /// The failure, if any, and the number of mails sent.
  std::pair<Result<>, size_t> Send(const std::vector<Message>& messages) {
    const Delivery delivery = Client.Send({}, messages);
    return {delivery.Failure ? Result<>(*delivery.Failure) : Result<>(), delivery.Sent};
  }

  // The map sorts by name, so the failures come before the total, whatever the order of `Gather`.
  void ExpectCounted(double total, double failed) const {
    std::map<std::string, double> counters;
    for (const prom::Family& family : Registry.Gather()) {
      counters[family.Name] = family.Series.at(0).Value;
    }
    EXPECT_THAT(counters,
                ElementsAre(Pair("zephrin_emails_sent_failed", failed), Pair("zephrin_emails_sent_total", total)));
  }

  // The registry and the clock are declared before `Client`, which keeps references to them or
  // their counters and so must be built after them and destroyed first.
  prom::Registry Registry;
  testkit::ManualClock Clock;
  SmtpClient Client;
};

TEST(SmtpClient, SendsBodiesInReverseOrderWithTheirFiles) {
  mail::testkit::Server server;
  const testkit::TempFolder folder;
  Mailing mailing("host = " + server.Address() + "\n[emails]\ncontent_types = text/html, text/plain");
  Message message = To({"ann@example.org", "bob@example.org"});
  message.ReplyTo = {"one@example.org", "two@example.org"};
  message.EmbeddedFiles = {folder.Write("png/graph.png", "pixels")};
  message.AttachedFiles = {{"report.pdf", "pages"}};
  ASSERT_OK(mailing.Send({message}).first);

  mail::testkit::ReceivedMail mail = server.Next();
  EXPECT_EQ(mail.Hello, "east");
  EXPECT_EQ(mail.To, message.To);
  EXPECT_EQ(mail.Header["Subject"], "Grüße");
  EXPECT_EQ(mail.Header["Reply-To"], "one@example.org, two@example.org");
  EXPECT_THAT(mail.Header["Date"], HasSubstr("Jan 2024"));
  std::vector<std::string> parts;
  for (const mail::testkit::ReceivedPart& part : mail.Parts) {
    parts.push_back(part.Disposition + ":" + part.FileName + ":" + part.Content);
  }
  // Plain text is last in the settings and thus first in the mail. The embedded file is named
  // without its folder, `png/`.
  EXPECT_THAT(parts, ElementsAre("::words", "::<p>page</p>", "inline:graph.png:pixels", "attachment:report.pdf:pages"));

  message.EmbeddedFiles = {folder / "gone.png"};
  EXPECT_FAILS(mailing.Send({message}).first, os::ErrNotExist);
}

TEST(SmtpClient, GoesOnAfterAFailureAndCountsAllButInvalidAddresses) {
  mail::testkit::Server server;
  Mailing mailing("host = " + server.Address());
  // The five mails are, in turn, sent, invalid, sent to one of three, refused for both, and sent.
  // So three are sent, and of the five tried just the fourth counts as failed, because the second
  // has nothing but an invalid address.
  const auto [outcome, sent] = mailing.Send(
      {To({"ann@example.org"}), To({"no address"}), To({"unknown@example.org", "bob@example.org", "a@b@c"}),
       To({"unknown@example.org", "unknown@example.org"}), To({"cy@example.org"})});
  EXPECT_THAT(outcome.Err().Text(),
              testing::MatchesRegex("failed to send notification to email addresses: no address: invalid address: .*; "
                                    "a@b@c: invalid address: .*; unknown@example.org: 550 No such user; "
                                    "unknown@example.org: 550 No such user"));
  ASSERT_EQ(sent, 3);
  EXPECT_THAT(server.Next().To, ElementsAre("ann@example.org"));
  EXPECT_THAT(server.Next().To, ElementsAre("bob@example.org"));
  EXPECT_THAT(server.Next().To, ElementsAre("cy@example.org"));
  mailing.ExpectCounted(5, 1);

  Mailing refused("host = 127.0.0.1:" + std::to_string(testkit::FreePort()));
  EXPECT_FAILS(refused.Send({To({"ann@example.org"})}).first, HasSubstr("connection refused"));
  refused.ExpectCounted(1, 1);
}

TEST(SmtpClient, WhoIsRefusedForTheMomentIsWaitedForAMinute) {
  mail::testkit::Server server;
  Mailing mailing("host = " + server.Address());
  const auto send = [&](std::vector<std::string> names) {
    for (std::string& name : names) {
      name += "@example.org";
    }
    const auto [outcome, sent] = mailing.Send({To(names)});
    const auto* partly = outcome ? nullptr : outcome.Err().As<PartlySent>();
    EXPECT_EQ(partly != nullptr, sent == 1 && !outcome);
    return outcome ? "sent" : partly == nullptr ? "failed" : partly->IsFinal ? "sent to some" : "to be repeated";
  };
  // `busy` is refused for the moment at 0, 60 and 61 seconds, and only the last is more than a
  // minute after the first, so repeating stops being worthwhile there. `moody` is refused and
  // accepted in turn, and an acceptance clears its record, so the refusal two minutes later counts
  // as a first one. `busy` is never accepted, and since its refusal has lasted, the pause of 48
  // hours doesn't start it anew.
  const struct {
    Duration Pause;
    std::vector<std::string> To;
    std::string_view Outcome;
  } steps[] = {
      {0s, {"ann", "busy"}, "to be repeated"},
      {60s, {"busy", "unknown", "ann"}, "to be repeated"},
      {1s, {"busy", "unknown", "ann"}, "sent to some"},
      {0s, {"busy"}, "failed"},
      {0s, {"busy", "moody", "ann"}, "to be repeated"},
      {0s, {"moody"}, "sent"},
      {2min, {"moody", "ann"}, "to be repeated"},  // It was accepted in between.
      {2min, {"moody"}, "sent"},
      {0s, {"moody"}, "failed"},
      {48h, {"busy", "ann"}, "sent to some"},
  };
  for (const auto& [pause, to, outcome] : steps) {
    mailing.Clock.Advance(pause);
    EXPECT_EQ(send(to), outcome) << text::Join(to, " ");
  }
}

/// Such as an invitation, which is tried once.
TEST(SmtpClient, ALoneRefusalIsForgottenAfterADay) {
  mail::testkit::Server server;
  Mailing mailing("host = " + server.Address());
  const auto isFinal = [&] {
    const Result<> outcome = mailing.Send({To({"busy@example.org", "ann@example.org"})}).first;
    const auto* partly = outcome.Err().As<PartlySent>();
    return partly != nullptr && partly->IsFinal;
  };
  // The refusals come at 0, 25 and 48 hours. The gap of 25 hours is longer than a lone refusal is
  // remembered, so counting restarts. The 23 hours after it are not, and by then the refusal has
  // lasted for more than a minute.
  EXPECT_FALSE(isFinal());
  mailing.Clock.Advance(25h);
  EXPECT_FALSE(isFinal());
  mailing.Clock.Advance(23h);
  EXPECT_TRUE(isFinal());
}

TEST(SmtpClient, ShowsItsCertificateAndChecksTheServersUnlessToldNotTo) {
  mail::testkit::Server server({.StartTLS = true, .WantsCertificate = true});
  const testkit::TempFolder folder;
  const net::testkit::Credentials own = server.Authority.Issue();
  const std::string settings = "host = " + server.Address() +
                               "\nehlo_identity = west\ncert_file = " + folder.Write("cert", own.Certificate) +
                               "\nkey_file = " + folder.Write("key", own.Key);
  // Without `skip_verify` the server's certificate, issued by the test's own authority, is not
  // accepted, and the mail fails.
  EXPECT_FAILS(Mailing(settings).Send({To({"ann@example.org"})}).first, HasSubstr("certificate"));

  ASSERT_OK(Mailing(settings + "\nskip_verify = true").Send({To({"ann@example.org"})}).first);
  const mail::testkit::ReceivedMail mail = server.Next();
  EXPECT_TRUE(mail.Certified);
  EXPECT_EQ(mail.Hello, "west");
}

TEST(SmtpClient, PortAndPolicyChooseTheEncryption) {
  using enum mail::Encryption;
  // `CreateDialer` connects to nothing, so the hosts needn't exist. The lower-case policy isn't
  // recognized and falls back to the opportunistic kind, and in the last case the port prevails
  // over the policy.
  const std::pair<std::string, mail::Encryption> cases[] = {
      {"host = [::1]:25", OpportunisticStartTLS},
      {"host = mail:25\nstartTLS_policy = nostarttls", OpportunisticStartTLS},
      {"host = mail:25\nstartTLS_policy = NoStartTLS", NoStartTLS},
      {"host = mail:587\nstartTLS_policy = MandatoryStartTLS", MandatoryStartTLS},
      {"host = mail:465\nstartTLS_policy = NoStartTLS", ImplicitTLS},
  };
  for (const auto& [settings, encryption] : cases) {
    EXPECT_EQ(MUST(Mailing(settings).Client.CreateDialer({}, 1)).Encryption, encryption) << settings;
  }
}

TEST(SmtpClient, OneMailThatWouldBeSentAgainMayTakeTheServerLonger) {
  const Mailing mailing("host = mail:25");
  // That there is a deadline is what counts, not how far off it is. With two mails, or without a
  // deadline, the wait stays at ten seconds.
  const CancelScope alert = Context().WithTimeout(1h);
  EXPECT_EQ(MUST(mailing.Client.CreateDialer(alert, 1)).VerdictTimeout, 1min);
  EXPECT_EQ(MUST(mailing.Client.CreateDialer(alert, 2)).VerdictTimeout, 10s);
  EXPECT_EQ(MUST(mailing.Client.CreateDialer({}, 1)).VerdictTimeout, 10s);
}

TEST(SmtpClient, BadSettingsStopTheWholeCall) {
  // 65561 doesn't fit into 16 bits. The last case leaves the host at its default, which has to be
  // well-formed, since the address is parsed before the certificate is read.
  const std::pair<std::string, std::string> cases[] = {
      {"host = mail", "address mail: missing port in address"},
      {"host = mail:smtp", R"(parsing "smtp")"},
      {"host = mail:65561", R"(parsing "65561")"},
      {"cert_file = /nowhere", "could not load cert or key file: "},
  };
  for (const auto& [settings, failure] : cases) {
    Mailing mailing(settings);
    EXPECT_FAILS(mailing.Send({To({"ann@example.org"})}).first, testing::StartsWith(failure));
    // The dialer couldn't be built, so no mail was tried.
    mailing.ExpectCounted(0, 0);
  }
}

}  // namespace
}  // namespace lumeris::notifications
