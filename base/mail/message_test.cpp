/*
 * Composes messages, sends them through `Dialer` to a local test server and compares what that has
 * received with what went in. The fixture holds a minimal valid message, which each test changes
 * before it calls `Arrived`. Folding, encoding, nesting and the doubling of dots are thus checked
 * by their effect after a full trip, not by their exact bytes. Refused addresses need no server,
 * so that test calls `Compose` directly.
 */
#include "base/mail/message.h"

#include "base/crypto/random.h"
#include "base/mail/smtp.h"
#include "base/mail/testkit/server.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::mail {
namespace {

using testing::ElementsAre;

/// What is composed is judged by the parser of a real server.
class Composing : public testing::Test {
 protected:
  // Works on the message as it is at the moment. Each call uses a connection of its own and takes
  // one mail from the server, so a test may call it repeatedly.
  testkit::ReceivedMail Arrived() {
    MUST(Dialer{.Host = "127.0.0.1", .Port = server.Port}.Send({}, MUST(Compose(message))));
    return server.Next();
  }

  testkit::Server server;
  Message message{.From = "console@example.org", .To = {"ann@example.org"}, .Date = Time::FromUnix(0).UTC()};
};

TEST_F(Composing, WritesTheHeader) {
  message.From = "=?utf-8?b?Wm/Dqw==?= <zoe@example.org>";
  message.To = {R"("Lee, Ann" <ann@example.org>)", "bob@example.org", " ann@example.org"};
  message.ReplyTo = {"one@example.org", "two@example.org"};
  // This is 22:13:20 in UTC, which the zone of 3600 seconds turns into 23:13:20 +0100.
  message.Date = Time::FromUnix(1'700'000'000).In(Zone::Fixed(3600));
  testkit::ReceivedMail mail = Arrived();
  EXPECT_EQ(mail.From, "zoe@example.org");
  EXPECT_THAT(mail.To, ElementsAre("ann@example.org", "bob@example.org"));
  EXPECT_EQ(mail.Header["From"], "Zoë <zoe@example.org>");
  EXPECT_EQ(mail.Header["To"], R"("Lee, Ann" <ann@example.org>, bob@example.org, ann@example.org)");
  EXPECT_EQ(mail.Header["Reply-To"], "one@example.org, two@example.org");
  EXPECT_EQ(mail.Header["Date"], "Tue, 14 Nov 2023 23:13:20 +0100");
  EXPECT_EQ(mail.Header["MIME-Version"], "1.0");
  EXPECT_THAT(mail.Header["Message-ID"], testing::MatchesRegex("<[0-9a-f-]+@example.org>"));
  EXPECT_FALSE(mail.International);

  // Names travel as encoded words, so the mail above was plain ASCII. An address is written as it
  // is, and this one makes the content need SMTPUTF8.
  message.To = {"zoë@example.org"};
  mail = Arrived();
  EXPECT_THAT(mail.To, ElementsAre("zoë@example.org"));
  EXPECT_TRUE(mail.International);
}

TEST_F(Composing, AnySubjectArrivesAsItIs) {
  // The 1200 letters offer no space to break at, the double spaces must survive folding, and the
  // line breaks must neither open a field nor end the header.
  const std::string subjects[] = {"",
                                  "Plain",
                                  text::Repeat("Grüße ", 40) + "€",
                                  text::Repeat("many  words ", 200) + "end",
                                  text::Repeat("x", 1200),
                                  "=?utf-8?q?not_a_word?=",
                                  "a\r\nBcc: eve@example.org\r\n\r\nbody"};
  for (const std::string& subject : subjects) {
    message.Subject = subject;
    testkit::ReceivedMail mail = Arrived();
    EXPECT_EQ(mail.Header["Subject"], subject);
    EXPECT_FALSE(mail.Header.contains("Bcc"));
  }
}

TEST_F(Composing, AnyBodyArrivesAsItIs) {
  // Lines that begin with a dot must not end the mail early, and the 300 dots also put one behind
  // each soft break. "a=41" must not turn into "aA". The 2000 "é" become 12,000 characters in a
  // single line. All texts but the empty one end with a break, since `Compose` would add it.
  const std::string texts[] = {"", ".\n..\n.a\n.\nQUIT\n", "blank \ntab\t\na=41\rb\n", text::Repeat("é", 2000) + "\n",
                               text::Repeat(".", 300) + "\n"};
  for (const std::string& body : texts) {
    message.Bodies = {{"text/plain", body}};
    EXPECT_EQ(Arrived().Parts.at(0).Content, body);
  }
  message.Bodies = {{"text/plain", "one\r\ntwo"}};
  EXPECT_EQ(Arrived().Parts.at(0).Content, "one\ntwo\n");
}

TEST_F(Composing, NestsBodiesAndFiles) {
  message.Bodies = {{"text/html", "<img src='cid:graph.png'>"}};
  EXPECT_EQ(Arrived().Structure, "text/html");
  message.Attached = {{"report.pdf", crypto::RandomBytes(200'000)}};
  EXPECT_EQ(Arrived().Structure, "multipart/mixed(text/html application/pdf)");

  message.Bodies.insert(message.Bodies.begin(), {"text/plain", "graph"});
  message.Embedded = {{"graph.png", "\x89PNG\r\n"}};
  message.Attached.push_back({"a \"b\"\r\nX-Evil: é", ""});
  const testkit::ReceivedMail mail = Arrived();
  ASSERT_EQ(mail.Structure,
            "multipart/mixed(multipart/related(multipart/alternative(text/plain text/html) image/png) "
            "application/pdf application/octet-stream)");
  EXPECT_EQ(mail.Parts[0].Content, "graph");
  EXPECT_THAT(mail.Parts[2], testing::FieldsAre("inline", "graph.png", "<graph.png>", "\x89PNG\r\n", testing::_));
  // Parts count the leaves of the structure in order: two bodies and the picture come first, so
  // the attachments start at 3.
  for (size_t file = 0; file < 2; ++file) {
    EXPECT_EQ(mail.Parts[3 + file].Disposition, "attachment");
    EXPECT_EQ(mail.Parts[3 + file].FileName, message.Attached[file].Name);
    // `EXPECT_EQ` would print both contents on a failure, here 200,000 random bytes.
    EXPECT_TRUE(mail.Parts[3 + file].Content == message.Attached[file].Content);
  }
}

TEST(Compose, RefusesInvalidAddresses) {
  const std::string good = "a@example.org";
  const std::string bad = "a@example.org\r\nBcc: eve@example.org";
  // At fault are, in turn, the sender, the second recipient, the Reply-To address, an empty
  // recipient and the lack of any.
  const Message messages[] = {{bad, {good}}, {good, {good, bad}}, {good, {good}, {bad}}, {good, {""}}, {good, {}}};
  for (const Message& message : messages) {
    EXPECT_FAILS(Compose(message), ErrInvalidAddress);
  }
}

}  // namespace
}  // namespace lumeris::mail
