/*
 * Sends letters through a `Dialer` and compares what arrives, or how the sending fails, with what
 * is expected. Most tests run a real server process and fetch the mails that it has taken with
 * `Next`, which hands them out in order, so a mail that got through by mistake would turn up in
 * place of a later one. Replies that a proper server would not give come from `Babbler`, which
 * writes a fixed script without reading the commands. Failures are mostly matched by a part of
 * their text, so the tests depend on that wording.
 */
#include "base/mail/smtp.h"

#include "base/mail/reply.h"
#include "base/mail/testkit/server.h"
#include "base/net/errors.h"
#include "base/net/listener.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::mail {
namespace {

using testing::HasSubstr;
using enum Encryption;

Envelope Letter(std::vector<std::string> to = {"ann@example.org"}, std::string subject = "Hello") {
  return MUST(Compose({.From = "console@example.org", .To = std::move(to), .Subject = std::move(subject)}));
}

// Only the server's own authority is put among the roots, so certificates are really checked. User
// and password are set even for a server without mechanisms: the letter must then go out without
// signing in.
Dialer DialerFor(const testkit::Server& server, Encryption encryption = OpportunisticStartTLS) {
  Dialer dialer{.Host = "127.0.0.1", .Port = server.Port, .Encryption = encryption, .Timeout = 2min};
  dialer.TLS.RootCAs.emplace().AppendCertsFromPEM(server.Authority.Root());
  dialer.User = testkit::Server::User;
  dialer.Password = testkit::Server::Password;
  return dialer;
}

// Each row pairs an offer with a wish. The third lists LOGIN first and still expects CRAM-MD5, the
// fourth prefers PLAIN to LOGIN, so the order of the offer does not decide. PLAIN without
// encryption passes in the fifth row because the host is 127.0.0.1.
TEST(Smtp, EncryptsAndSignsInAsBothSidesAllow) {
  const struct {
    testkit::ServerOptions Offer;
    Encryption Wish;
    bool Encrypted;
    std::string_view Mechanism;
  } cases[] = {
      {{}, OpportunisticStartTLS, false, ""},
      {{.OnlyHELO = true}, OpportunisticStartTLS, false, ""},
      {{.StartTLS = true, .Mechanisms = {"LOGIN", "PLAIN", "CRAM-MD5"}}, OpportunisticStartTLS, true, "CRAM-MD5"},
      {{.StartTLS = true, .Mechanisms = {"LOGIN", "PLAIN"}}, MandatoryStartTLS, true, "PLAIN"},
      {{.StartTLS = true, .Mechanisms = {"PLAIN"}}, NoStartTLS, false, "PLAIN"},
      {{.ImplicitTLS = true, .Mechanisms = {"LOGIN"}}, ImplicitTLS, true, "LOGIN"},
  };
  for (const auto& [offer, wish, encrypted, mechanism] : cases) {
    SCOPED_TRACE(mechanism);
    testkit::Server server(offer);
    Dialer dialer = DialerFor(server, wish);
    dialer.LocalName = "console.example.org";
    ASSERT_OK(dialer.Send({}, Letter()));
    const testkit::ReceivedMail mail = server.Next();
    EXPECT_EQ(mail.Hello, "console.example.org");
    EXPECT_EQ(mail.Encrypted, encrypted);
    EXPECT_EQ(mail.Mechanism, mechanism);

    if (!mechanism.empty()) {
      dialer.Password = "wrong";
      // A failed sign-in must end the sending. No mail is taken here, so the next report belongs
      // to the letter sent below.
      EXPECT_FAILS(dialer.Send({}, Letter()), testing::StartsWith("535 "));
      // Without a user the client does not sign in, although the server offers it and a wrong
      // password is still set.
      dialer.User = "";
      ASSERT_OK(dialer.Send({}, Letter()));
      EXPECT_EQ(server.Next().Mechanism, "");
    }
  }
}

TEST(Smtp, DoesWithoutTLSOnlyWhatIsSafe) {
  const testkit::Server login({.Mechanisms = {"LOGIN"}});
  EXPECT_FAILS(DialerFor(login, MandatoryStartTLS).Send({}, Letter()), HasSubstr("does not offer it"));
  EXPECT_FAILS(DialerFor(login).Send({}, Letter()), HasSubstr("unencrypted connection"));

  const testkit::Server plain({.Mechanisms = {"PLAIN"}});
  Dialer dialer = DialerFor(plain);
  dialer.Host = "0.0.0.0";  // Leads to this machine without being a name of the local host.
  EXPECT_FAILS(dialer.Send({}, Letter()), HasSubstr("unencrypted connection"));
}

TEST(Smtp, BothSidesCheckCertificates) {
  testkit::Server server({.StartTLS = true, .WantsCertificate = true});
  Dialer dialer = DialerFor(server);
  // The server wants a certificate and the client has none yet. As nothing is taken, `Next` below
  // reports the second attempt.
  EXPECT_FALSE(dialer.Send({}, Letter()).Ok());

  // Issued by the authority that signed the server's certificate, which is the one it accepts for
  // clients.
  const net::testkit::Credentials own = server.Authority.Issue();
  dialer.TLS.Certificate = MUST(net::KeyPair::FromPEM(own.Certificate, own.Key));
  ASSERT_OK(dialer.Send({}, Letter()));
  EXPECT_TRUE(server.Next().Certified);

  // The same server answers at this address, but its certificate has to fit the host that was
  // dialed.
  Dialer otherName = dialer;
  otherName.Host = "0.0.0.0";
  EXPECT_FAILS(otherName.Send({}, Letter()), HasSubstr("certificate"));
  // Replaces the roots with an empty set, so that no authority is trusted and the server's
  // certificate fails.
  dialer.TLS.RootCAs.emplace();
  EXPECT_FAILS(dialer.Send({}, Letter()), HasSubstr("certificate"));
}

TEST(Smtp, OneMailCanHaveMoreRecipientsThanTheServerTakes) {
  testkit::Server server({.MaxRecipients = 2});
  const std::vector<Refusal> refused = MUST(DialerFor(server).Send(
      {}, Letter({"unknown@a.org", "ann@a.org", "full@a.org", "bob@a.org", "cy@a.org", "dee@a.org", "eve@a.org"})));
  EXPECT_THAT(refused, testing::ElementsAre(testing::Field(&Refusal::Recipient, "unknown@a.org"),
                                            testing::Field(&Refusal::Recipient, "full@a.org")));
  for (const std::vector<std::string>& to :
       {std::vector<std::string>{"ann@a.org", "bob@a.org"}, {"cy@a.org", "dee@a.org"}, {"eve@a.org"}}) {
    EXPECT_EQ(server.Next().To, to);
  }
}

TEST(Smtp, OnlyThoseWhoAreRefusedAreLeftOut) {
  testkit::Server server;
  const Dialer dialer = DialerFor(server);
  const auto refusedOf = [&](std::vector<std::string> recipients) {
    std::vector<std::string> refused;
    for (const Refusal& refusal : MUST(dialer.Send({}, Letter(std::move(recipients))))) {
      // The mark "!" makes a temporary refusal visible in the compared text: the 451 gets one, the
      // 550 does not.
      refused.push_back(text::Concat(refusal.Recipient, ": ", refusal.Reason.Text(), refusal.IsTemporary() ? "!" : ""));
    }
    return refused;
  };
  const std::string refusal = "unknown@example.org: 550 No such user";
  EXPECT_THAT(refusedOf({"unknown@example.org", "busy@example.org", "ann@example.org"}),
              testing::ElementsAre(refusal, "busy@example.org: 451 Try later!"));
  EXPECT_THAT(server.Next().To, testing::ElementsAre("ann@example.org"));

  // Sending succeeds even if nobody is left to receive the letter; the caller learns it only from
  // the list.
  EXPECT_THAT(refusedOf({"unknown@example.org"}), testing::ElementsAre(refusal));
  // The server refuses "late" with the mail and not as a recipient, yet it is listed in the same
  // way.
  EXPECT_THAT(refusedOf({"unknown@example.org", "late@example.org"}),
              testing::ElementsAre(refusal, "late@example.org: 452 Mailbox full!"));
  // Here both recipients are fine and the letter itself is rejected, which is a failure of the
  // whole call. The mail to bob alone is then the next that the server reports.
  EXPECT_FAILS(dialer.Send({}, Letter({"ann@example.org", "bob@example.org"}, "spam")), "554 Not wanted");
  ASSERT_OK(dialer.Send({}, Letter({"bob@example.org"})));
  EXPECT_THAT(server.Next().To, testing::ElementsAre("bob@example.org"));
}

// A sending makes two attempts. The first call uses up two of the three drops and fails; the
// second meets the last one, connects again and gets through, with encryption and sign-in
// repeated.
TEST(Smtp, ConnectsAgainOnlyOnce) {
  testkit::Server server({.StartTLS = true, .Mechanisms = {"PLAIN"}, .Drops = 3});
  EXPECT_FALSE(DialerFor(server).Send({}, Letter()).Ok());
  ASSERT_OK(DialerFor(server).Send({}, Letter()));
  EXPECT_EQ(server.Next().Mechanism, "PLAIN");
}

// Nothing listens on the port, so a dialer that connected first would fail with another error. The
// envelopes are built by hand to hold the line breaks, and a lone CR or LF counts as one too.
TEST(Smtp, RefusesLineBreaksBeforeItConnects) {
  Dialer dialer{.Host = "127.0.0.1", .Port = static_cast<uint16_t>(lumeris::testkit::FreePort())};
  EXPECT_FAILS(dialer.Send({}, {"a@b>\r\nRSET", {"c@d"}}), HasSubstr("line break"));
  EXPECT_FAILS(dialer.Send({}, {"a@b", {"c@d", "e@f\n"}}), HasSubstr("line break"));
  dialer.LocalName = "me\rRSET";
  EXPECT_FAILS(dialer.Send({}, Letter()), HasSubstr("line break"));
}

/// Says the same to everybody, whatever it is asked, and then nothing more.
class Babbler {
 public:
  // Writes all the words as soon as a client connects, so the replies are there before the
  // commands that they answer.
  explicit Babbler(const std::string& words, bool hangsUp = false) {
    serving.Start([this, words, hangsUp](const Context& ctx) -> Result<> {
      // Keeps the accepted connections, so that a client meets silence and not a closed
      // connection.
      std::vector<std::unique_ptr<net::Conn>> conns;
      while (true) {
        conns.push_back(TRY(listener->Accept(ctx)));
        // The client may be gone before everything is written, which is no failure of the test.
        conns.back()->Write(ctx, words).Ignore();
        if (hangsUp) {
          // Ends only the sending direction: the client can still read all the words and then
          // finds the end.
          conns.back()->CloseWrite();
        }
      }
    });
  }

  Result<> Send(const Context& ctx, Duration timeout = 2min, Duration verdictTimeout = 2min) const {
    const Dialer dialer{
        .Host = "127.0.0.1", .Port = listener->Addr().Port, .Timeout = timeout, .VerdictTimeout = verdictTimeout};
    return dialer.Send(ctx, Letter()).Status();
  }

 private:
  // Must stay above `serving`: members are destroyed in reverse order, and the task in the group
  // uses the listener.
  const std::unique_ptr<net::Listener> listener = MUST(net::Listen({}, net::Network::TCP, "127.0.0.1:0"));
  tasks::Group serving;
};

TEST(Smtp, GivesUpOnNonsense) {
  // An unfinished line counts as a closed connection, and the lines of one reply must share their
  // code. "220-more" with its line end has 10 bytes, so the repeated lines pass the limit together
  // though each is short. The last script goes on after the 454 with all the replies that an
  // unencrypted sending needs, so the refused STARTTLS must be what ends it.
  const std::pair<std::string, std::string> cases[] = {
      {"", "closed the connection"},
      {"220 hel", "closed the connection"},
      {"554-Go\r\n554 away\r\n", "554 Go away"},
      {"HTTP/1.1 400 Bad Request\r\n", "invalid reply"},
      {"220-a\r\n250 b\r\n", "invalid reply"},
      {text::Repeat("2", MaxReplySize), "too long"},
      {text::Repeat("220-more\r\n", MaxReplySize / 10 + 1), "too long"},
      {"220\r\n421 Busy\r\n", "421 Busy"},
      {"220\r\n250-\r\n250 starttls\r\n454 Not now\r\n250\r\n250\r\n354\r\n250\r\n", "454 Not now"},
  };
  for (const auto& [words, failure] : cases) {
    EXPECT_FAILS(Babbler(words, true).Send({}), HasSubstr(failure));
  }
}

// The script greets, accepts the hello, the sender, the recipient (251), the data and the mail,
// then ends. Without an answer to a goodbye the result must still be a success, or callers would
// send the mail twice. Lines that end with a bare LF are accepted as well.
TEST(Smtp, AMailThatWasTakenIsSentWithoutAGoodbye) {
  EXPECT_OK(Babbler("220\n250\n250\n251\n354\n250\n", true).Send({}));
}

TEST(Smtp, SilenceEndsWithTheTimeLimitOrTheContext) {
  // The server falls silent before its greeting, after the hello, and in the middle of the TLS
  // handshake.
  for (const std::string words : {"", "220\r\n250\r\n", "220\r\n250-\r\n250 STARTTLS\r\n220\r\n"}) {
    const Babbler server(words);
    // The dialer's own limit and the context's deadline give different errors. The other limit is
    // far longer each time, so it is clear which one struck.
    EXPECT_FAILS(server.Send({}, 50ms), net::ErrTimeout);
    EXPECT_FAILS(server.Send(Context().WithTimeout(50ms), 1h), ErrDeadlineExceeded);
  }
}

TEST(Smtp, OnlyTheAnswerToTheMailHasATimeLimitOfItsOwn) {
  const CancelScope ctx = Context().WithTimeout(30s);
  // Ends with the go-ahead for the data, so that only the verdict on the mail is missing.
  const std::string upToTheMail = "220\n250\n250\n251\n354\n";
  EXPECT_FAILS(Babbler(upToTheMail).Send(ctx, 1h, 50ms), net::ErrTimeout);
  Babbler(upToTheMail + "250\n").Send(ctx, 50ms, 1h).Ignore();  // Whether the mail is taken in time or not.
  // The context outlives both calls, so neither of them waited for its limit of an hour.
  EXPECT_OK(ctx.Check());
}

}  // namespace
}  // namespace lumeris::mail
