/*
 * Tests how UnmarshalArrowFrame treats files that are unusual, contradictory or damaged. Draft
 * assembles a small file by hand, File nesting the output of Message and Body, so that a test can
 * override a few members and leave the rest as they were. The sizes in a block are computed from
 * the draft, while offsets and counts are plain members that can contradict it. The last test
 * starts from a file of MarshalArrow instead and cuts it short or flips its bits.
 */
#include <limits>

#include "base/testkit/expect.h"
#include "base/text/byte_order.h"
#include "plugin-sdk/data/arrow.h"
#include "plugin-sdk/data/arrow_ipc_generated.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::data {
namespace {

using testing::HasSubstr;

constexpr int64_t Largest = std::numeric_limits<int64_t>::max();

/// The makings of a file with one nullable text field of "ab" and null, each of which a test can falsify. Nothing in it
/// is aligned.
struct Draft {
  ipc::MetadataVersion Version = ipc::MetadataVersion::V5;
  ipc::Endianness Endianness = ipc::Endianness::Little;
  std::string FieldName = "text";
  size_t FieldRepeats = 1;
  bool ContinuationMark = true;
  bool Compressed = false;
  int64_t Rows = 2;
  std::vector<ipc::FieldNode> Nodes{{2, 1}};
  // Places within Body: one validity byte at 0, three offsets of 4 bytes at 1 and the two letters
  // at 13, 15 bytes in total.
  std::vector<ipc::Buffer> Buffers{{0, 1}, {1, 12}, {13, 2}};
  std::vector<int32_t> Offsets{0, 2, 2};
  size_t BatchRepeats = 1;
  // File opens with six bytes of magic and three spaces, so the message starts at 9, off the
  // 8-byte grid.
  int64_t BlockOffset = 9;

  std::string Body() const {
    // Bit 0 is set and bit 1 clear, which makes row 0 present and row 1 null.
    std::string body = "\x01";
    for (const int32_t offset : Offsets) {
      text::AppendLittleEndian(body, static_cast<uint32_t>(offset));
    }
    return body + "ab";
  }

  static std::string Finished(const flatbuffers::FlatBufferBuilder& builder) {
    return {reinterpret_cast<const char*>(builder.GetBufferPointer()), builder.GetSize()};
  }

  std::string Message() const {
    flatbuffers::FlatBufferBuilder builder;
    const auto batch =
        ipc::CreateRecordBatchDirect(builder, Rows, &Nodes, &Buffers, Compressed ? ipc::CreateUnread(builder) : 0);
    builder.Finish(ipc::CreateMessage(builder, Version, ipc::MessageHeader::RecordBatch, batch.Union(), Body().size()));
    std::string framed = ContinuationMark ? "\xff\xff\xff\xff" : "";
    text::AppendLittleEndian<uint32_t>(framed, builder.GetSize());
    return framed + Finished(builder);
  }

  std::string File() const {
    flatbuffers::FlatBufferBuilder builder;
    // The repeats share one offset, so the footer points at the same field table several times
    // instead of at copies.
    const std::vector fields(FieldRepeats, ipc::CreateFieldDirect(builder, FieldName.c_str(), true, ipc::Type::Utf8,
                                                                  ipc::CreateUnread(builder).Union()));
    const std::vector blocks(BatchRepeats, ipc::Block(BlockOffset, Message().size(), Body().size()));
    const auto schema = ipc::CreateSchemaDirect(builder, Endianness, &fields);
    builder.Finish(ipc::CreateFooterDirect(builder, Version, schema, nullptr, &blocks));
    // No schema message goes in front of the batch, so the schema can come from the footer alone.
    std::string file = "ARROW1   " + Message() + Body() + Finished(builder);
    text::AppendLittleEndian<uint32_t>(file, builder.GetSize());
    return file + "ARROW1";
  }
};

TEST(ArrowReader, TakesUnalignedFilesAndThoseOfTheOlderVersion) {
  for (const Draft& draft : {Draft(), Draft{.Version = ipc::MetadataVersion::V4, .ContinuationMark = false}}) {
    EXPECT_EQ(testkit::CellsText(*MUST(UnmarshalArrowFrame(draft.File()))->Fields[0]), "ab null");
  }
  // A text column of n rows has n + 1 offsets, but one without rows may leave out even the first,
  // so a buffer of length zero is accepted.
  const Draft emptyBatch{.Rows = 0, .Nodes = {{0, 0}}, .Buffers = {{0, 0}, {0, 0}, {0, 0}}};
  EXPECT_EQ(MUST(UnmarshalArrowFrame(emptyBatch.File()))->Rows(), 0);
}

TEST(ArrowReader, RefusesFilesThatLie) {
  // Some numbers aim at overflow: Largest / 2 rows need 2^62 offsets of 4 bytes, and 2^64 would
  // wrap to 0 in 64 bits and seem to fit. Likewise 1 + Largest does not fit an int64_t. Where
  // BatchRepeats is 0 the footer lists no batch, which leaves the schema to be refused.
  const std::pair<Draft, std::string> cases[] = {
      {{.Version = ipc::MetadataVersion::V3}, "unsupported metadata version V3"},
      {{.Endianness = ipc::Endianness::Big}, "big-endian"},
      {{.Compressed = true}, "compressed"},
      {{.FieldRepeats = 2}, "does not fit the schema"},
      {{.Rows = -1, .Nodes = {{-1, 0}}}, "does not fit the schema"},
      {{.Rows = 3}, "counts of a column"},
      {{.Nodes = {{2, 3}}}, "counts of a column"},
      {{.Rows = 3, .Nodes = {{3, 1}}}, "fewer values than rows"},
      {{.Rows = Largest / 2, .Nodes = {{Largest / 2, 0}}}, "fewer values than rows"},
      {{.Buffers = {{0, 0}, {1, 12}, {13, 2}}}, "fewer validity bits"},
      {{.Buffers = {{0, 1}, {1, 12}}}, "too few buffers"},
      {{.Buffers = {{0, 1}, {1, 12}, {13, 2}, {0, 0}}}, "too many buffers"},
      {{.Buffers = {{0, 1}, {1, 12}, {14, 2}}}, "outside of its bounds"},
      {{.Buffers = {{0, 1}, {-1, 12}, {13, 2}}}, "outside of its bounds"},
      {{.Buffers = {{0, 1}, {1, Largest}, {13, 2}}}, "outside of its bounds"},
      {{.Offsets = {0, 2, 1}}, "offsets of texts"},
      {{.Offsets = {-1, 2, 2}}, "offsets of texts"},
      {{.Offsets = {0, 2, 3}}, "offsets of texts"},
      {{.BlockOffset = Largest}, "outside of its bounds"},
      // What is used more than once would multiply the file.
      {{.Buffers = {{0, 1}, {1, 12}, {0, 15}}}, "overlap"},
      {{.BatchRepeats = 2}, "overlap"},
      {{.FieldName = std::string(1000, 'n'), .FieldRepeats = 2, .BatchRepeats = 0}, "overlap"},
      {{.FieldName = "", .FieldRepeats = 1000, .BatchRepeats = 0}, "invalid metadata"},
  };
  for (const auto& [draft, fault] : cases) {
    EXPECT_FAILS(UnmarshalArrowFrame(draft.File()), HasSubstr(fault));
  }
}

TEST(ArrowReader, GivesAnErrorOrASoundFrameWhateverByteIsWrong) {
  const FramePtr frame = testkit::FrameOfEveryType();
  // The loops below parse a file three times per byte, so the cost grows with the square of its
  // size and a few fields have to do.
  frame->Fields = {frame->Fields[0], frame->Fields[21], frame->Fields[23], frame->Fields[25]};
  const std::string file = MUST(MarshalArrow(*frame));
  for (size_t at = 0; at < file.size(); ++at) {
    // Even the longest prefix lacks the last byte of the closing magic.
    EXPECT_FALSE(UnmarshalArrowFrame(file.substr(0, at))) << at;
    // The first mask flips the lowest bit, the second also reaches the top bit, which in the
    // highest byte of a signed number changes its sign.
    for (const int flipped : {0x01, 0x84}) {
      std::string damaged = file;
      damaged[at] = static_cast<char>(damaged[at] ^ flipped);
      if (const Result<FramePtr> read = UnmarshalArrowFrame(damaged)) {
        // A flip within a text can go unnoticed, so success is allowed, but what was read must
        // then survive being written as JSON.
        EXPECT_OK((*read)->MarshalJSON()) << at;
      }
    }
  }
}

}  // namespace
}  // namespace lumeris::data
