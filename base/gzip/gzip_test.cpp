/*
 * Checks compression and decompression together and against fixed data. The fixed streams show
 * that the formats are kept apart and that streams in a row are joined. Others are cut short,
 * altered or limited, to tell the errors from each other.
 */
#include "base/gzip/gzip.h"

#include <gtest/gtest.h>

#include "base/crypto/encoding.h"
#include "base/crypto/random.h"

namespace lumeris::gzip {
namespace {

constexpr size_t Plenty = 1 << 24;

TEST(Gzip, ReadsWhatTheCommandLineToolWrites) {
  const std::string hello = MUST(crypto::HexDecode("1f8b0800000000000003cb48cdc9c9070086a6103605000000"));
  EXPECT_EQ(MUST(Decompress(hello, Plenty)), "hello");
  EXPECT_EQ(MUST(Decompress(hello + hello, Plenty)), "hellohello");
}

TEST(Gzip, RoundTrips) {
  // The repeated letter shrinks so much that one chunk of input fills many output buffers, while
  // the random bytes need several chunks of input.
  for (const std::string& data : {std::string(), std::string(1 << 20, 'a'), crypto::RandomBytes(100'000)}) {
    EXPECT_TRUE(MUST(Decompress(Compress(data), Plenty)) == data) << data.size();
  }
}

TEST(Gzip, FlushMakesEverythingReadableBeforeTheEnd) {
  io::StringWriter sink;
  Writer writer(sink);
  MUST(writer.Write("so far"));
  MUST(writer.Flush());

  io::StringReader source(sink.Text);
  Reader reader(source);
  std::string plain;
  // Reading single bytes stops exactly after the sixth, before the reader would need input that
  // the unclosed stream lacks.
  for (char byte = 0; plain.size() < 6; plain += byte) {
    ASSERT_EQ(MUST(reader.Read({&byte, 1})), 1U);
  }
  EXPECT_EQ(plain, "so far");
  EXPECT_TRUE(io::ReadAll(reader).Is(io::ErrUnexpectedEOF));
}

TEST(Gzip, ReadsZlibOnlyWhenAsked) {
  // The length is given because the data contains a zero byte, which would otherwise end the
  // string.
  const std::string zlib("\x78\x9c\xcb\x48\xcd\xc9\xc9\x57\xc8\x40\x90\x00\x3a\x2e\x06\x7d", 16);
  EXPECT_EQ(MUST(Decompress(zlib, Plenty, Format::Zlib)), "hello hello hello");
  EXPECT_TRUE(Decompress(zlib.substr(0, zlib.size() - 1), Plenty, Format::Zlib).Is(io::ErrUnexpectedEOF));
  EXPECT_TRUE(Decompress(zlib, Plenty).Is(ErrCorrupt));
  EXPECT_TRUE(Decompress(Compress("hello"), Plenty, Format::Zlib).Is(ErrCorrupt));
}

TEST(Gzip, ReportsBadInput) {
  const std::string good = Compress(std::string(1000, 'x'));
  std::string badChecksum = good;
  // A gzip stream ends with 4 bytes of checksum and 4 of length, so the sixth byte from the end is
  // in the checksum.
  badChecksum[good.size() - 6] ^= 1;

  EXPECT_TRUE(Decompress("", Plenty).Is(io::ErrUnexpectedEOF));
  EXPECT_TRUE(Decompress(good.substr(0, good.size() - 1), Plenty).Is(io::ErrUnexpectedEOF));
  EXPECT_TRUE(Decompress("plain text", Plenty).Is(ErrCorrupt));
  EXPECT_TRUE(Decompress(badChecksum, Plenty).Is(ErrCorrupt));
  EXPECT_TRUE(Decompress(good, 999).Is(io::ErrTooLarge));
}

}  // namespace
}  // namespace lumeris::gzip
