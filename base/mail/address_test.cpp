/*
 * Checks the reading and writing of mailboxes against tables of texts. Accepted texts are compared
 * by name and address, refused ones by a part of the error's message. Written names go back
 * through the parser, while long encoded texts go through Python's `email.header`, a reader that
 * shares no code with the writer.
 */
#include "base/mail/address.h"

#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"

namespace lumeris::mail {
namespace {

// Encoded words in a row join without the space between them: "Zo=EB_" gives "Zoë " with the
// underscore as its space, "TMOp" gives "Lé", hence "Zoë Lé Jr". A comment becomes the name where
// no other name stands. Quotes around a local part go when it can do without them, and stay around
// one with '@' and a space.
TEST(MailAddress, ReadsOneMailbox) {
  const struct {
    std::string Text, Name, Address;
  } cases[] = {
      {"ann@example.org", "", "ann@example.org"},
      {" \ta.n+n@localhost ", "", "a.n+n@localhost"},
      {"<ann@example.org>", "", "ann@example.org"},
      {"Ann  Q. Lee<ann@example.org>", "Ann Q. Lee", "ann@example.org"},
      {R"("Lee, \"Ann\" <x@y>" < ann@example.org >)", R"(Lee, "Ann" <x@y>)", "ann@example.org"},
      {"(hi) Ann (the (real\\)) one) Lee <ann@example.org> (bye)", "Ann Lee", "ann@example.org"},
      {"ann@example.org (Ann (A) Lee)", "Ann (A) Lee", "ann@example.org"},
      {R"("ann"@example.org)", "", "ann@example.org"},
      {R"("a@good.org \"n"@example.org)", "", R"("a@good.org \"n"@example.org)"},
      {"ann@[IPv6:::1]", "", "ann@[IPv6:::1]"},
      {"Zoë <zoë@exämple.org>", "Zoë", "zoë@exämple.org"},
      {"=?ISO-8859-1?Q?Zo=EB_?= =?utf-8?b?TMOp?= Jr <z@example.org>", "Zoë Lé Jr", "z@example.org"},
      {"=?koi8-r?q?x?= =?utf-8?q?=4?= <z@example.org>", "=?koi8-r?q?x?= =?utf-8?q?=4?=", "z@example.org"},
  };
  for (const auto& [text, name, address] : cases) {
    SCOPED_TRACE(text);
    const Mailbox mailbox = MUST(ParseAddress(text));
    EXPECT_EQ(mailbox.Name, name);
    EXPECT_EQ(mailbox.Address, address);
  }
}

TEST(MailAddress, RefusesEverythingElse) {
  const std::pair<std::string, std::string> cases[] = {
      {" ", "no address"},
      {"ann", "missing '@'"},
      {"<ann>", "missing '@'"},
      {"Ann ann@example.org", "missing '@'"},
      {"team: ann@example.org;", "missing '@'"},
      {"@example.org", "invalid local part"},
      {"a..n@example.org", "invalid local part"},
      {R"(""@example.org)", "invalid local part"},
      {"ann@", "invalid domain"},
      {"ann@example.org.", "invalid domain"},
      {"ann@[1.2.3.4", "invalid domain"},
      {"ann@example.org, bob@example.org", "single address"},
      {"ann@good.org@evil.org", "single address"},
      {"<ann@example.org", "unclosed angle bracket"},
      {"\"Ann <ann@example.org>\\", "unclosed quoted string"},
      {"ann@example.org (Ann", "unclosed comment"},
      {"\"a\r\nBcc: x\"@example.org", "invalid character"},
      {"a\xff@example.org", "invalid character"},
  };
  for (const auto& [text, reason] : cases) {
    EXPECT_FAILS(ParseAddress(text), testing::HasSubstr(reason)) << text;
  }
}

TEST(MailAddress, WritesAnyNameSoThatItReadsBack) {
  // The raw string with "A\n" holds a backslash and an n, not a line break, so quotes suffice. The
  // ASCII name "=?utf-8?q?x?=" has to be encoded all the same, or reading would turn it into "x".
  const std::pair<std::string, std::string> cases[] = {
      {"", "<a@b>"},
      {"Ann Lee", "Ann Lee <a@b>"},
      {R"(Lee, "A\n")", R"("Lee, \"A\\n\"" <a@b>)"},
      {"Zoë", "=?utf-8?b?Wm/Dqw==?= <a@b>"},
      {"x\r\nBcc: y", "=?utf-8?b?eA0KQmNjOiB5?= <a@b>"},
      {"=?utf-8?q?x?=", "=?utf-8?b?PT91dGYtOD9xP3g/PQ==?= <a@b>"},
  };
  for (const auto& [name, written] : cases) {
    const Mailbox mailbox{name, "a@b"};
    EXPECT_EQ(mailbox.String(), written);
    EXPECT_EQ(MUST(ParseAddress(written)).Name, name);
  }
}

TEST(MailAddress, LongTextsBecomeShortWordsOfWholeCharacters) {
  // Six bytes 40 times over and a full stop make 241, too many for one word of 75. Characters of
  // two and three bytes show whether a cut falls inside one.
  const std::string subject = text::Repeat("é€ ", 40) + ".";
  const std::string encoded = EncodeWords(subject);
  EXPECT_THAT(text::Split(encoded, " "), testing::Each(testing::SizeIs(testing::Le(75))));

  // Each word is decoded as UTF-8 by itself, so half a character at its end makes Python fail. The
  // results are joined with nothing between them.
  const std::string decodeEachAlone =
      "import sys, email.header as h\n"
      "for word in sys.stdin.read().split(): sys.stdout.buffer.write(h.decode_header(word)[0][0].decode().encode())";
  EXPECT_EQ(testkit::Run({.Arguments = {"python3", "-c", decodeEachAlone}, .Input = encoded}).Output, subject);
}

}  // namespace
}  // namespace lumeris::mail
