/*
 * Covers both directions of the passphrase encryption: fresh payloads must come back as their
 * text, and fixed ones, made elsewhere, must stay readable. The fixed salts and vectors are plain
 * letters and digits, so the layout can be seen in the code.
 */
#include "pkg/util/encryption.h"

#include "base/crypto/aes.h"
#include "base/crypto/encoding.h"
#include "base/testkit/expect.h"

namespace lumeris::util {
namespace {

// 30 characters: one full AES block of 16 and a partial one.
constexpr std::string_view Secret = "a secret longer than one block";

// Both payloads were made with Node's crypto module.
std::string CfbPayload() {
  return "saltsalt0123456789abcdef" +
         MUST(crypto::HexDecode("8d3f041fc4a718cf28f371223fb7dbd68ea1c3673160ad26819858d5b073"));
}

// After the marker come 8 bytes of salt, 12 of nonce, then 46 bytes: 30 of ciphertext and 16 of
// tag.
std::string GcmPayload() {
  return "*YWVzLWdjbQ*saltsalt0123456789ab" +
         MUST(crypto::HexDecode(
             "c855374793e16eb10b84564ee6d0fcd4813fc8f1091b0836471292989d415e71a7eb95a83cd1b3b2e0a6e043dfa8"));
}

TEST(Encryption, RoundTripsWithAFreshSaltAndVector) {
  const std::string first = MUST(Encrypt(Secret, "passphrase"));
  const std::string second = MUST(Encrypt(Secret, "passphrase"));
  // The first 8 bytes are the salt, the next 16 the vector.
  EXPECT_NE(first.substr(0, 8), second.substr(0, 8));
  EXPECT_NE(first.substr(8, 16), second.substr(8, 16));
  EXPECT_EQ(MUST(Decrypt(first, "passphrase")), Secret);

  const std::string empty = MUST(Encrypt("", "passphrase"));
  // Salt and vector alone, 8 + 16.
  EXPECT_EQ(empty.size(), 24U);
  EXPECT_EQ(MUST(Decrypt(empty, "passphrase")), "");
}

TEST(Encryption, ReadsStoredPayloads) {
  // No marker, "aes-cfb", an unknown name, and a marker that is never closed.
  for (const std::string marker : {"", "*YWVzLWNmYg*", "*b3RoZXI*", "*"}) {
    EXPECT_EQ(MUST(Decrypt(marker + CfbPayload(), "passphrase")), Secret) << marker;
  }
  EXPECT_EQ(MUST(Decrypt(GcmPayload(), "passphrase")), Secret);
}

TEST(Encryption, OnlyGcmNoticesAWrongPassphrase) {
  // `MUST` passes since "aes-cfb" reports no error; only the text differs.
  EXPECT_NE(MUST(Decrypt(CfbPayload(), "wrong")), Secret);
  EXPECT_FAILS(Decrypt(GcmPayload(), "wrong"), crypto::ErrAuthenticationFailed);
}

TEST(Encryption, RefusesMalformedPayloads) {
  // The lengths sit at the limits: 23 is one short of salt and vector, 19 one short of salt and
  // nonce. With 20 both are complete, but no tag follows, so it is the cipher that refuses.
  const std::pair<std::string, std::string> cases[] = {
      {"", "unable to derive encryption algorithm"},
      {"*", "unable to compute salt"},
      {"12345", "unable to compute salt"},
      {std::string(23, 'x'), "payload too short"},
      {"*YWVzLWdjbQ*" + std::string(19, 'x'), "payload too short"},
      {"*YWVzLWdjbQ*" + std::string(20, 'x'), "cipher: message authentication failed"},
      {"*!*" + CfbPayload(), "illegal base64 data at input byte 0"},
  };
  for (const auto& [payload, message] : cases) {
    EXPECT_FAILS(Decrypt(payload, "passphrase"), message);
  }
}

}  // namespace
}  // namespace lumeris::util
