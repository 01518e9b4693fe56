/*
 * Checks addresses, address lists and quoted-printable text against small literal samples,
 * accepted and refused.
 */
#include "pkg/util/email.h"

#include <gmock/gmock.h>

namespace lumeris::util {
namespace {

TEST(IsEmail, WantsABareAddressWithADottedDomain) {
  for (const std::string_view good :
       {"Ann.Lee@Example.ORG", "a+b/c'{}@1.x-y.de.", "jörg@bücher.рф", "\"a @b\"@x.y", "\"a\r\n b(\"\"@x.y"}) {
    EXPECT_TRUE(IsEmail(good)) << good;
  }
  for (const std::string_view bad :
       {"", "ann@localhost", "ann@10.0.0.1", "a..b@x.org", ".a@x.org", "a b@x.org", "a@-x.org", "a@x.org-", "a@x.org\n",
        "Ann <a@x.org>", "\"a\r\nb\"@x.org", "a\xff@x.org", "😀@x.org"}) {
    EXPECT_FALSE(IsEmail(bad)) << bad;
  }
}

TEST(SplitEmails, KeepsBlanks) {
  EXPECT_THAT(SplitEmails("a@x.org; b@x.org,\nc@x.org\r\nd@x.org;"),
              testing::ElementsAre("a@x.org", " b@x.org", "c@x.org", "d@x.org"));
}

TEST(DecodeQuotedPrintable, DecodesAllOrNothing) {
  EXPECT_EQ(DecodeQuotedPrintable("J=C3=b6rg =3D ä"), "Jörg = ä");
  // The "=" joins two lines, "=20" saves a space from trimming, and the bare tab is dropped.
  EXPECT_EQ(DecodeQuotedPrintable("one = \r\nline=20 \r\ntwo\t\n"), "one line \r\ntwo\n");
  // Each starts with a valid "=41", so a partly decoded result would show up as an "A".
  for (const std::string_view malformed : {"=41=4", "=41=ZZ", "=41=", "=41\x01"}) {
    EXPECT_EQ(DecodeQuotedPrintable(malformed), malformed);
  }
}

}  // namespace
}  // namespace lumeris::util
