/*
 * Tests the keyring against messages from a real gpg, with one signer whose key it holds and one
 * whose key it lacks. A table of embedded, altered, foreign and expired messages covers Verify;
 * the second test covers what Read turns down.
 */
#include "base/openpgp/openpgp.h"

#include "base/openpgp/testkit/signer.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::openpgp {
namespace {

TEST(OpenPGP, AnswersOnlyTextThatOneOfTheKeysHasSigned) {
  const testkit::Signer ours;
  const testkit::Signer other;
  // Two of these lines begin with a dash and must come back unescaped. One of them looks like the
  // start of another message.
  const std::string text = "{\"a\": 1}\n- dash\n-----BEGIN PGP SIGNED MESSAGE-----\nlast\n";
  // Spaces at the end of a line are not signed.
  const std::string signedText = ours.ClearSign(text::ReplaceAll(text, "last", "last  "));
  const std::string foreign = other.ClearSign(text);
  const Keyring keys = MUST(Keyring::Read(ours.PublicKey()));

  // Signed with the clock set back by years and valid for one day, so it has expired, though the
  // key already existed at that time.
  const std::string expired =
      ours.ClearSign("x", {"--default-sig-expire", "1d", "--faked-system-time", "20210101T000000"});
  // Only the first message counts: ours before a foreign one passes, the reverse order fails. The
  // "x" moves the opening marker off the start of its line, and "--sign" yields a signed message
  // that is not clear-signed.
  const struct {
    std::string document;
    bool good;
  } cases[] = {
      {signedText, true},
      {text::ReplaceAll(signedText, "\n", "\r\n"), true},
      {"before\n" + signedText + "after", true},
      {signedText + foreign, true},
      {foreign + signedText, false},
      {foreign, false},
      {text::ReplaceAll(signedText, "\"a\"", "\"b\""), false},
      {text::ReplaceAll(signedText, "SHA512", "SHA1"), false},
      {signedText.substr(0, signedText.find("-----BEGIN PGP SIGNATURE-----")) +
           "-----BEGIN PGP SIGNATURE-----\n\n-----END PGP SIGNATURE-----\n",
       false},
      {"x" + signedText, false},
      {ours.Run({"--armor", "--sign"}, text), false},
      {expired, false},
      {"", false},
  };
  for (const auto& [document, good] : cases) {
    const Result<std::string> verified = keys.Verify(document);
    ASSERT_EQ(verified.Ok(), good) << document << "\n" << lumeris::testkit::ErrorText(verified);
    if (good) {
      // The variant with "\r\n" may return carriage returns, which are not what is compared here.
      EXPECT_EQ(text::ReplaceAll(*verified, "\r", ""), text);
    }
  }
  EXPECT_FAILS(keys.Verify("x"), ErrNoMessage);
}

TEST(OpenPGP, ReadsNothingButPublicKeys) {
  const testkit::Signer signer;
  EXPECT_OK(Keyring::Read(signer.PublicKey()));
  for (const std::string& text :
       {std::string(), std::string("key"), signer.ClearSign("x"), signer.PublicKey().substr(0, 200)}) {
    EXPECT_FALSE(Keyring::Read(text)) << text;
  }
}

}  // namespace
}  // namespace lumeris::openpgp
