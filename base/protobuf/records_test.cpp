/*
 * Pins the encoding of records to exact bytes in both directions, and each failure to its exact
 * text. Part is nested in Whole, so that one pair of records covers optional and repeated records,
 * packed numbers, times and unknown fields. Streams are built with AppendToStream and read back
 * through Read, which lists the keys and then how the stream ended. In the literals a key is the
 * field number times eight plus the wire type, so 0x12 is field 2 with a length.
 */
#include "base/protobuf/records.h"

#include "base/io/io.h"
#include "base/testkit/expect.h"
#include "base/time/time.h"

namespace lumeris::protobuf {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;

struct Part {
  std::string Key;
  int32_t Kind = 0;
  UnknownFields Unknown;
};
DESCRIBE(Part, FIELD(Key, .protobuf = 1), FIELD(Kind, .protobuf = 2), FIELD(Unknown));

struct Whole {
  std::optional<Part> Only;
  std::vector<Part> Parts;
  std::vector<uint64_t> Hashes;
  Time At;
  UnknownFields Unknown;
};
// Number 16 is the lowest whose key needs two bytes: 16 * 8 + 2 is 130, written as 0x82 0x01.
DESCRIBE(Whole, FIELD(Only, .protobuf = 1), FIELD(Parts, .protobuf = 2), FIELD(Hashes, .protobuf = 3),
         FIELD(At, .protobuf = 16), FIELD(Unknown));

// Field 16 with 11 bytes: the key 0x08 and a ten-byte varint for -62135596800 seconds, the start
// of year 1. The nanoseconds are zero and so left out.
const std::string zeroTime = "\x82\x01\x0b\x08\x80\x92\xb8\xc3\x98\xfe\xff\xff\xff\x01"s;

TEST(Marshal, LeavesOutWhatIsZeroButForTimesAndElements) {
  EXPECT_EQ(MUST(Marshal(Part())), "");
  // A negative number is widened to 64 bits first, so -1 takes ten bytes even in a 32-bit field.
  EXPECT_EQ(MUST(Marshal(Part{"k", -1, {}})), "\x0a\x01k\x10\xff\xff\xff\xff\xff\xff\xff\xff\xff\x01");
  EXPECT_EQ(MUST(Marshal(Whole())), zeroTime);
  // A present but empty optional and an empty list element keep their key and a zero length, or a
  // reader could not tell that they were there. 300 is packed as 0xac 0x02, which is 44 + 2 * 128.
  // The literal needs its suffix, since it holds zero bytes.
  EXPECT_EQ(MUST(Marshal(Whole{Part(), {{"k", 1, {}}, {}}, {1, 300}, {}, {}})),
            "\x0a\x00\x12\x05\x0a\x01k\x10\x01\x12\x00\x1a\x03\x01\xac\x02"s + zeroTime);
}

TEST(Marshal, RefusesTimesThatReadersRefuse) {
  // The limits are exact to the second: 253402300799 is the last second of year 9999, and
  // -62135596801 is one second before year 1.
  const auto at = [](int64_t seconds) { return Whole{.At = Time::FromUnix(seconds)}; };
  EXPECT_OK(Marshal(at(253402300799)));
  EXPECT_FAILS(Marshal(at(253402300800)), "timestamp: {Seconds:253402300800 Nanos:0} after 10000-01-01");
  EXPECT_FAILS(Marshal(at(-62135596801)), "timestamp: {Seconds:-62135596801 Nanos:0} before 0001-01-01");
}

TEST(Unmarshal, TakesFieldsInAnyOrderAndForm) {
  // The only part comes twice and is read on top; hashes come packed and singly; a number is cut to its size.
  const Whole whole = MUST(Unmarshal<Whole>(
      "\x18\x07\x0a\x03\x0a\x01k\x1a\x03\x01\xac\x02\x12\x00\x0a\x06\x10\x83\x80\x80\x80\x70\x82\x01\x02\x08\x05"s));
  EXPECT_EQ(whole.Only->Key, "k");
  // The varint holds 7 * 2^32 + 3, of which the low 32 bits are 3. The second occurrence has no
  // Key, so the one from the first stays.
  EXPECT_EQ(whole.Only->Kind, 3);
  EXPECT_EQ(whole.Parts.size(), 1);
  EXPECT_THAT(whole.Hashes, ElementsAre(7, 1, 300));
  EXPECT_EQ(whole.At, Time::FromUnix(5));
}

TEST(Unmarshal, KeepsUnknownFieldsOfAnyKind) {
  // The literals are split before the digits because a hex escape would otherwise take them in as
  // well.
  const std::string unknown =
      "\x28\xff\x01"  // A varint,
      "\x29"s
      "12345678"                           // eight bytes,
      "\x2a\x02hi"                         // a text,
      "\x2b\x2b\x28\x01\x2c\x32\x01x\x2c"  // groups,
      "\x2d"s
      "1234";  // four bytes.
  const Part part = MUST(Unmarshal<Part>(unknown + "\x0a\x01k"));
  EXPECT_EQ(part.Key, "k");
  // The unknown bytes came before Key but are written after it, in their own order.
  EXPECT_EQ(MUST(Marshal(part)), "\x0a\x01k" + unknown);
}

TEST(Unmarshal, SaysWhatIsWrong) {
  const std::string longVarint(10, '\x80');
  // With 0xff 0x01 after it, this is a length of 64 set bits, or -1 when signed. With 0x7f it is
  // 2^63 - 1, which is positive but must be refused with the same text.
  const std::string hugeLength(8, '\xff');
  // A million groups that are opened and never closed. A reader that called itself for each could
  // run out of stack before it found the end.
  const std::string deepGroups(1'000'000, '\x2b');
  const struct {
    std::string Bytes;
    std::string Text;
  } cases[] = {
      {"\x0a\x05k", "unexpected EOF"},
      {"\x0a", "unexpected EOF"},
      {"\x2d"
       "123",
       "unexpected EOF"},
      {"\x2a\xff\xff\xff\xff\x0f", "unexpected EOF"},
      {deepGroups, "unexpected EOF"},
      {longVarint, "proto: integer overflow"},
      {"\x0a" + hugeLength + "\xff\x01", "proto: negative length found during unmarshaling"},
      {"\x0a" + hugeLength + "\x7f", "proto: negative length found during unmarshaling"},
      {"\x0c", "proto: Part: wiretype end group for non-group"},
      {"\x02", "proto: Part: illegal tag 0 (wire type 2)"},
      {"\x08\x01", "proto: wrong wireType = 0 for field Key"},
      {"\x12\x01k", "proto: wrong wireType = 2 for field Kind"},
      {"\x2e", "proto: illegal wireType 6"},
  };
  for (const auto& [bytes, text] : cases) {
    EXPECT_FAILS(Unmarshal<Part>(bytes), text);
  }
  // The failure comes from the nested Part and names its field, not the one of Whole.
  EXPECT_FAILS(Unmarshal<Whole>("\x12\x02\x08\x01"), "proto: wrong wireType = 0 for field Key");
  EXPECT_FAILS(Unmarshal<Whole>("\x82\x01\x06\x10\x80\x94\xeb\xdc\x03"s),
               "timestamp: {Seconds:0 Nanos:1000000000}: nanos not in range [0, 1e9)");
}

/// The keys of a stream's records, and then how it ended.
std::vector<std::string> Read(std::string_view stream) {
  std::vector<std::string> keys;
  StreamReader reader(stream);
  for (;;) {
    const Result<std::optional<Part>> part = reader.Next<Part>();
    // A failure and the end both stop the loop, so a broken stream is not read any further.
    if (!part.Ok() || !*part) {
      keys.emplace_back(part.Ok() ? "end" : part.Err().Text());
      return keys;
    }
    keys.push_back((*part)->Key);
  }
}

TEST(StreamReader, TakesOneRecordAfterTheOther) {
  std::string stream;
  for (const std::string& key : {"a"s, ""s, std::string(200, 'b')}) {
    ASSERT_OK(AppendToStream(stream, Part{key, 0, {}}));
  }
  // The stream starts with 4 bytes for "a" and a single zero length for the empty record. The last
  // record has 203 bytes, so its length takes bytes 5 and 6.
  EXPECT_THAT(Read(stream), ElementsAre("a", "", std::string(200, 'b'), "end"));
  EXPECT_THAT(Read(stream.substr(0, stream.size() - 1)), ElementsAre("a", "", "unexpected EOF"));
  EXPECT_THAT(Read(stream.substr(0, 7)), ElementsAre("a", "", "end"));  // After the last length.
  EXPECT_THAT(Read(stream.substr(0, 6)), ElementsAre("a", "", "end"));  // Inside it.
  EXPECT_THAT(Read("\xff\xff\xff\xff\x7f"
                   "a"),
              ElementsAre("unexpected EOF"));
  // A length may take five bytes, as above, where it merely exceeds the stream. A sixth byte makes
  // it invalid.
  EXPECT_THAT(Read("\xff\xff\xff\xff\xff\x01"), ElementsAre("invalid varint32 encountered"));
}

}  // namespace
}  // namespace lumeris::protobuf
