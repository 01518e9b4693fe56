#include "pellow/ntlm.h"

#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"

namespace lumeris::pellow {
namespace {

using namespace std::literals;

std::string Hex(std::string_view bytes) {
  return crypto::HexEncode(bytes);
}

/// A challenge with an empty target name and this target information behind its fixed fields.
std::string Challenge(std::string_view flags, std::string_view targetInfo, char length) {
  const std::string lengths{length, 0, length, 0};
  return "NTLMSSP\0\2\0\0\0"s + "\0\0\0\0\x30\0\0\0"s + std::string(flags) + "\x01\x23\x45\x67\x89\xab\xcd\xef"s +
         std::string(8, '\0') + lengths + "\x30\0\0\0"s + std::string(targetInfo);
}

TEST(NTLM, OnlyForUsersWithADomain) {
  EXPECT_FALSE(NTLMAuth::GetAuth("sa", "", ""));
  const auto auth = NTLMAuth::GetAuth("D\\a\\b", "secret", "WS");
  EXPECT_EQ(MUST(auth->InitialBytes()),
            "NTLMSSP\0\1\0\0\0\x01\xB2\x08\0"
            "\1\0\1\0\x28\0\0\0"
            "\2\0\2\0\x29\0\0\0"
            "\0\0\0\0\0\0\0\0"
            "DWS"sv);
  EXPECT_FAILS(NTLMAuth::GetAuth("D\\a", "secret", std::string(65'536, 'w'))->InitialBytes(),
               "mssql: a name is too long for an NTLM login");
}

// The responses are those of MS-NLMP, section 4.2.2.2.
TEST(NTLM, AnswersVersion1) {
  const auto auth = NTLMAuth::GetAuth("Domain\\User", "Password", "COMPUTER");
  const std::string answer = MUST(auth->NextBytes(Challenge("\x01\x02\0\0"sv, "", 0)));
  ASSERT_EQ(answer.size(), 136U + 12 + 8 + 16);
  EXPECT_EQ(answer.substr(0, 88),
            "NTLMSSP\0\3\0\0\0"
            "\x18\0\x18\0\x58\0\0\0"
            "\x18\0\x18\0\x70\0\0\0"
            "\x0C\0\x0C\0\x88\0\0\0"
            "\x08\0\x08\0\x94\0\0\0"
            "\x10\0\x10\0\x9C\0\0\0"
            "\0\0\0\0\xAC\0\0\0"
            "\x01\x02\0\0"s +
                std::string(24, '\0'));
  EXPECT_EQ(Hex(answer.substr(88, 24)), "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13");
  EXPECT_EQ(Hex(answer.substr(112, 24)), "67c43011f30298a2ad35ece64f16331c44bdbed927841f94");
  EXPECT_EQ(answer.substr(136, 20), "D\0o\0m\0a\0i\0n\0U\0s\0e\0r\0"sv);
}

TEST(NTLM, RefusesBrokenChallenges) {
  const auto auth = NTLMAuth::GetAuth("D\\a", "secret", "");
  const std::string_view version2 = "\x01\x02\x88\0"sv;
  const std::string good = Challenge(version2, "info", 4);
  EXPECT_TRUE(auth->NextBytes(good));
  EXPECT_FAILS(auth->NextBytes(Challenge(version2, "info", 5)),
               "mssql: while parsing NTLMv2 type 2 message, length 52 too small for offset 53");
  EXPECT_FAILS(auth->NextBytes(good.substr(0, 47)),
               "mssql: while parsing NTLMv2 type 2 message, length 47 too small for offset 48");
  EXPECT_FAILS(auth->NextBytes(good.substr(0, 31)), ErrNTLMProtocol);
  EXPECT_FAILS(auth->NextBytes("X" + good.substr(1)), ErrNTLMProtocol);
  EXPECT_FAILS(auth->NextBytes(MUST(auth->InitialBytes())), ErrNTLMProtocol);
}

}  // namespace
}  // namespace lumeris::pellow
