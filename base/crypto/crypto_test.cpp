/*
 * Checks the digests, key derivation, AES modes, text encodings and random identifiers of
 * base/crypto. Fixed inputs are compared with known results, so a change of even one output bit
 * shows. Binary results are mostly compared as hexadecimal text, which means that a fault in
 * HexEncode or HexDecode would make many other tests fail too. The random functions have no fixed
 * results and are checked for form, range and repetition instead.
 */
#include <set>

#include "base/crypto/aes.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/testkit/expect.h"

namespace lumeris::crypto {
namespace {

using testing::MatchesRegex;

// For literals that are known to be valid, since MUST passes no error on to the test.
std::string FromHex(std::string_view digits) {
  return MUST(HexDecode(digits));
}

// RFC 1321 and FIPS 180.
TEST(Hash, Digests) {
  // The braces make a default view, whose pointer is null, so this also covers hashing without any
  // buffer.
  EXPECT_EQ(Md5Hex({}), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(Sha1Hex("abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
  EXPECT_EQ(Sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(HexEncode(Digest(Algorithm::Sha384, "abc")),
            "cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed8086072ba1e7cc2358baeca134c825a7");
  EXPECT_EQ(HexEncode(Digest(Algorithm::Sha512, "abc")),
            "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
            "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f");
  EXPECT_EQ(Crc32("123456789"), 0xcbf43926);
}

// Taking the first sum, that of "a", must leave the running state alone: with "bc" added, the
// second sum is that of "abc".
TEST(Hash, GoesOnAfterASum) {
  Hasher hasher(Algorithm::Md5);
  hasher.Update("a");
  EXPECT_EQ(HexEncode(hasher.Sum()), "0cc175b9c0f1b6a831c399e269772661");
  hasher.Update("bc");
  EXPECT_EQ(HexEncode(hasher.Sum()), "900150983cd24fb0d6963f7d28e17f72");
}

// RFC 4231, case 2.
TEST(Hash, Hmac) {
  EXPECT_EQ(HexEncode(Hmac(Algorithm::Sha256, "Jefe", "what do ya want for nothing?")),
            "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
  // Key and data are both views with a null pointer here; the HMAC of nothing under an empty key
  // still has a definite value.
  EXPECT_EQ(HexEncode(Hmac(Algorithm::Sha256, {}, {})),
            "b613679a0814d9ec772f95d778c35fc5ff1697c493715653c6c712144292c5ad");
}

// RFC 7914 section 11, and RFC 6070 for bytes that end a C string.
TEST(Hash, Pbkdf2) {
  EXPECT_EQ(HexEncode(Pbkdf2(Algorithm::Sha256, "passwd", "salt", 1, 64)),
            "55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
            "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783");
  // The lengths are given because the literals contain a zero byte. Converted as C strings, they
  // would end at "pass" and "sa".
  EXPECT_EQ(HexEncode(Pbkdf2(Algorithm::Sha1, {"pass\0word", 9}, {"sa\0lt", 5}, 4096, 16)),
            "56fa6aa75548099dcc37d7f03425e0c3");
}

// A password longer than a block is hashed first. The keys are those of Python's hashlib.
TEST(Hash, Pbkdf2AroundTheSizeOfABlock) {
  // SHA-256 works on blocks of 64 bytes, so 64 is the longest password used as it is and 65 the
  // shortest that is hashed first. The 40 bytes of key need two digests of 32 bytes, the second
  // cut to 8.
  for (const auto& [length, key] : {
           std::pair{0, "bafac115a0022b2894f2983b5b5102455bdd3ba7cfbeb09f219a9fde8f3ee6a92a50915845925547"},
           std::pair{64, "e2656522f26c0bed6fcddf084ea98e5ecc97345d297d422f0252d2e35d9d7c6b5001aaf6c131f445"},
           std::pair{65, "4564d2d37b1d3b6c7fb921782cb1bcab00673a0b3c663ce0954bfc3111113d8e46eb27dd9ae976b2"},
       }) {
    EXPECT_EQ(HexEncode(Pbkdf2(Algorithm::Sha256, std::string(static_cast<size_t>(length), 'p'), "salt", 100, 40)),
              key);
  }
}

TEST(Hash, ConstantTimeEqual) {
  EXPECT_TRUE(ConstantTimeEqual("secret", "secret"));
  // A null view equals an empty literal, as only lengths and bytes count.
  EXPECT_TRUE(ConstantTimeEqual({}, ""));
  EXPECT_FALSE(ConstantTimeEqual("secret", "secreT"));
  EXPECT_FALSE(ConstantTimeEqual("secret", "secret2"));
}

// NIST SP 800-38A F.3.17, cut inside the second block.
TEST(Aes, Cfb) {
  const std::string key = FromHex("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4");
  const std::string iv = FromHex("000102030405060708090a0b0c0d0e0f");
  // 24 bytes are one block of 16 and half of another, which shows that the output is neither
  // padded nor cut to whole blocks.
  const std::string plaintext = FromHex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c");
  const std::string ciphertext = FromHex("dc7e84bfda79164b7ecd8486985d386039ffed143b28b1c8");
  EXPECT_EQ(MUST(AesCfbEncrypt(key, iv, plaintext)), ciphertext);
  EXPECT_EQ(MUST(AesCfbDecrypt(key, iv, ciphertext)), plaintext);
  EXPECT_FAILS(AesCfbEncrypt("short", iv, plaintext), "cipher: invalid key size 5");
  EXPECT_FAILS(AesCfbEncrypt(key, "short", plaintext), "cipher: invalid initialisation vector size 5");
}

// Cases 13 and 14 of the paper that defines GCM.
TEST(Aes, Gcm) {
  const std::string key(32, '\0');
  const std::string nonce(12, '\0');
  const std::string plaintext(16, '\0');
  // The first 16 bytes are the ciphertext, the last 16 the tag.
  const std::string sealed = FromHex("cea7403d4d606b6e074ec5d3baf39d18d0d1c8a799996bf0265b98b5d48ab919");
  // An empty message seals to its tag alone.
  EXPECT_EQ(HexEncode(MUST(AesGcmSeal(key, nonce, ""))), "530f8afbc74536b9a963b4f1c4cb738b");
  EXPECT_EQ(MUST(AesGcmSeal(key, nonce, plaintext)), sealed);
  EXPECT_EQ(MUST(AesGcmOpen(key, nonce, sealed)), plaintext);

  // Index 0 lies in the ciphertext and the last index in the tag; one flipped bit in either must
  // be enough for a refusal.
  for (const size_t changed : {size_t{0}, sealed.size() - 1}) {
    std::string forged = sealed;
    forged[changed] ^= 1;
    EXPECT_FAILS(AesGcmOpen(key, nonce, forged), ErrAuthenticationFailed);
  }
  // 15 bytes are one too few for a tag, so there is nothing to split off.
  EXPECT_FAILS(AesGcmOpen(key, nonce, sealed.substr(0, 15)), ErrAuthenticationFailed);
}

// RFC 4648 section 10, and the digits in which the variants differ.
TEST(Encoding, Base64) {
  // The bytes fb ff are cut into 111110, 111111 and 1111, the last filled up to 111100. These are
  // the values 62, 63 and 60: the first two are the digits in which the alphabets differ, and the
  // third is "8" in both.
  const struct {
    std::string_view bytes;
    Base64 variant;
    std::string_view encoded;
  } cases[] = {
      {"", Base64::Standard, ""},
      {"f", Base64::Standard, "Zg=="},
      {"fooba", Base64::Standard, "Zm9vYmE="},
      {"foobar", Base64::Standard, "Zm9vYmFy"},
      {"\xfb\xff", Base64::Standard, "+/8="},
      {"\xfb\xff", Base64::StandardUnpadded, "+/8"},
      {"\xfb\xff", Base64::Url, "-_8="},
      {"\xfb\xff", Base64::UrlUnpadded, "-_8"},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(Base64Encode(each.bytes, each.variant), each.encoded);
    EXPECT_EQ(MUST(Base64Decode(each.encoded, each.variant)), each.bytes);
  }
  // Line breaks are skipped wherever they stand, even between two padding signs.
  EXPECT_EQ(MUST(Base64Decode("Zm9v\r\nYg=\n=\n")), "foob");
}

TEST(Encoding, RefusesWhatIsNotTheVariant) {
  // In order: padding missing, too short and too long, a lone digit, padding without digits,
  // digits after padding, a space, and the digits of the URL alphabet given to the standard one.
  for (const std::string_view bad : {"Zg", "Zg=", "Zg===", "Z===", "====", "Zg==Zg==", "Zm 9v", "-_8="}) {
    EXPECT_FALSE(Base64Decode(bad).Ok()) << bad;
  }
  // Offset 2 is the first "=", which an unpadded variant refuses as soon as it is read.
  EXPECT_FAILS(Base64Decode("Zg==", Base64::StandardUnpadded), "illegal base64 data at input byte 2");
  // The fifth digit stands alone and carries 6 bits, too few for a byte; the error names its
  // offset, 4.
  EXPECT_FAILS(Base64Decode("Zm9vY", Base64::UrlUnpadded), "illegal base64 data at input byte 4");
  EXPECT_FAILS(HexDecode("abc"), "odd length hex string");
  // The upper-case "A" passes, and the error points at the low digit of the second pair rather
  // than at the start of the pair.
  EXPECT_FAILS(HexDecode("0Afg"), "illegal hex data at input byte 3");
}

TEST(Random, IdentifiersHaveTheirFormAndDiffer) {
  std::set<std::string> seen;
  for (int i = 0; i < 200; ++i) {
    const std::string uuid = NewUuid();
    const std::string shortId = NewShortId();
    // The fixed "4" and the digit out of "89ab" are the version and variant marks of a random
    // UUID.
    ASSERT_THAT(uuid, MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
    ASSERT_THAT(shortId, MatchesRegex("[0-9a-zA-Z_-]{14}"));
    // Both kinds share one set, so 200 rounds must leave 400 entries; a single repetition makes
    // the count fall short.
    seen.insert({uuid, shortId});
  }
  EXPECT_EQ(seen.size(), 400U);
}

TEST(Random, ReachesItsWholeRangeAndNoMore) {
  const std::string text = RandomText(10'000);
  // A std::set runs in ascending order and ElementsAreArray compares in order, so this also
  // requires Alphanumerics to be sorted by character code.
  EXPECT_THAT(std::set(text.begin(), text.end()), testing::ElementsAreArray(Alphanumerics));

  std::set<uint64_t> numbers;
  std::set<int> tenths;
  for (int i = 0; i < 1000; ++i) {
    numbers.insert(RandomBelow(3));
    // Cutting off after the multiplication sorts fractions into the tenths 0 to 9; a 10 would
    // reveal a fraction of 1. With evenly spread fractions, 1000 rounds practically never leave a
    // tenth empty.
    tenths.insert(static_cast<int>(RandomFraction() * 10));
  }
  EXPECT_THAT(numbers, testing::ElementsAre(0, 1, 2));
  EXPECT_THAT(tenths, testing::ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9));
}

}  // namespace
}  // namespace lumeris::crypto
