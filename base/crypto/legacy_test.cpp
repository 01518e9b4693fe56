#include "base/crypto/legacy.h"

#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"

namespace lumeris::crypto {
namespace {

// RFC 1320, and a known answer of NIST SP 800-17. The second key differs from the first in its parity bits alone.
TEST(Legacy, KnownAnswers) {
  EXPECT_EQ(HexEncode(Md4("")), "31d6cfe0d16ae931b73c59d7e0c089c0");
  EXPECT_EQ(HexEncode(Md4("message digest")), "d9130a8164549fe818874806e1c7014b");

  const std::string block = MUST(HexDecode("8000000000000000"));
  EXPECT_EQ(HexEncode(DesEncryptBlock(MUST(HexDecode("0101010101010101")), block)), "95f8a5e5dd31d900");
  EXPECT_EQ(HexEncode(DesEncryptBlock(std::string(8, '\0'), block)), "95f8a5e5dd31d900");
}

}  // namespace
}  // namespace lumeris::crypto
