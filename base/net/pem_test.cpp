#include "base/net/pem.h"

#include <gmock/gmock.h>

namespace lumeris::net {
namespace {

TEST(PEM, IsSplitIntoItsBlocks) {
  const std::string_view text =
      "issued to: somebody -----BEGIN NOTHING-----\n"
      "-----BEGIN CERTIFICATE-----\r\nTUlJ\r\n-----END CERTIFICATE-----\r\n"
      "-----BEGIN CUT OFF-----\nTUlJ\n"
      "-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\n\nTUlJ\n-----END RSA PRIVATE KEY-----\n"
      "-----BEGIN CERTIFICATE-----\nno base64\n-----END CERTIFICATE-----";
  const std::vector<PEMBlock> blocks = SplitPEM(text);
  ASSERT_EQ(blocks.size(), 3U);
  EXPECT_EQ(blocks[0].Type, "CERTIFICATE");
  EXPECT_EQ(blocks[0].Text, "-----BEGIN CERTIFICATE-----\r\nTUlJ\r\n-----END CERTIFICATE-----");
  EXPECT_FALSE(blocks[0].HasHeaders);
  EXPECT_EQ(blocks[1].Type, "RSA PRIVATE KEY");
  EXPECT_TRUE(blocks[1].HasHeaders);
  EXPECT_EQ(blocks[2].Text, "-----BEGIN CERTIFICATE-----\nno base64\n-----END CERTIFICATE-----");
}

}  // namespace
}  // namespace lumeris::net
