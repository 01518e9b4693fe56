/*
 * Checks the Arrow files of this library against those of the JavaScript one, and then against its
 * own reader. The ArrowPeer fixture has a Node script write sample files into a temporary folder,
 * from which Theirs and Read take them, while Shown sends a file back to the script and returns
 * its description as text. Comparing two such descriptions tests the writer, and comparing
 * FrameText of a read sample with a known frame tests the reader. The plain Arrow tests need no
 * script and cover round trips, clamped times and refused frames.
 */
#include "plugin-sdk/data/arrow.h"

#include <limits>

#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::data {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testkit::CellsText;
using testkit::FrameOfEveryType;
using testkit::FrameText;

/// Has the files that the JavaScript library writes, and lets it read ours.
class ArrowPeer : public testing::Test {
 protected:
  // Members are built before this body runs, so the folder exists when the script writes to it.
  // GoogleTest makes a new fixture for each test, and so the script runs anew each time.
  ArrowPeer() { Ask("write", folder.Path()); }

  std::string Theirs(std::string_view name) const { return MUST(os::ReadFile(folder / name)); }
  Result<FramePtr> Read(std::string_view name) const { return UnmarshalArrowFrame(Theirs(name)); }
  // One file name serves all calls, which works since the script has finished with it by the time
  // Ask returns.
  std::string Shown(std::string_view file) const { return Ask("show", folder.Write("shown", file)); }

 private:
  static std::string Ask(const std::string& command, const std::string& path) {
    // The script's path is relative, so the tests depend on the directory they are started in.
    const auto outcome = lumeris::testkit::Run({{"node", "plugin-sdk/data/testdata/arrow_peer.js", command, path}});
    // This does not stop the test: a script that fails is reported with its output, and the
    // comparisons after it still run.
    EXPECT_EQ(outcome.Status, 0) << outcome.Output;
    return outcome.Output;
  }

  lumeris::testkit::TempFolder folder;
};

TEST_F(ArrowPeer, SeesInOurFilesWhatItWouldHaveWritten) {
  const FramePtr frame = FrameOfEveryType();
  const std::string ours = MUST(MarshalArrow(*frame));
  const std::string expected = Shown(Theirs("one-batch"));
  // Two equal but empty descriptions would pass the comparison below, so the expected one is
  // checked first. 18446744073709551615 is the largest uint64, which a JavaScript double would
  // round up by one.
  ASSERT_THAT(expected, HasSubstr("2 0|null|1|0|18446744073709551615|1|0|18446744073709551615|null|0\n"));
  EXPECT_EQ(Shown(ours), expected);
  // Behind its magic a file is a stream, which begins with the schema and ends before the footer.
  EXPECT_EQ(Shown(ours.substr(8)), expected);

  // Deleting the rows keeps the fields and their types, so the writer has a full schema but no
  // batch to write.
  while (frame->Rows() > 0) {
    frame->DeleteRow(0);
  }
  EXPECT_EQ(Shown(MUST(MarshalArrow(*frame))), Shown(Theirs("no-batch")));
  // Name and refId are written even when empty, whereas metadata that the frame does not have
  // leaves no key.
  EXPECT_EQ(Shown(MUST(MarshalArrow(Frame()))), "[[\"name\",\"\"],[\"refId\",\"\"]]\n");
}

TEST_F(ArrowPeer, WritesFilesThatWeRead) {
  const FramePtr frame = FrameOfEveryType();
  EXPECT_EQ(FrameText(*MUST(Read("one-batch"))), FrameText(*frame));
  // The rows of several batches have to be joined, in order, into the columns of a single frame.
  EXPECT_EQ(FrameText(*MUST(Read("three-batches"))), FrameText(*frame));
  while (frame->Rows() > 0) {
    frame->DeleteRow(0);
  }
  EXPECT_EQ(FrameText(*MUST(Read("no-batch"))), FrameText(*frame));
  EXPECT_EQ(FrameText(*MUST(Read("no-field"))), FrameText(Frame()));
  // The field's own name counts, null is no labels, and a plain field has no nulls.
  EXPECT_EQ(FrameText(*MUST(Read("loose"))), "\"\" \"\" null\n\"own\" []int32 null null: 7 0\n");
}

TEST_F(ArrowPeer, CountsTimesInTheirUnitUnlessThatLeavesTheCalendar) {
  const FramePtr frame = MUST(Read("time-units"));
  std::vector<std::string> columns;
  for (const FieldPtr& field : frame->Fields) {
    columns.push_back(CellsText(*field));
    // Addresses are compared, so the times must refer to the very zone object that Local returns,
    // not to an equal one.
    EXPECT_EQ(&field->Find<Time>(0)->Location(), &Zone::Local());
  }
  // A row per unit, from seconds to nanoseconds. In the first, 253402300799 seconds is the last
  // second of 9999. One more leaves the calendar, so 253402300800 is taken as nanoseconds instead,
  // which gives 253.4023008 seconds or 4 minutes and 13.4 seconds past 1970. The last row holds
  // both ends of int64_t, which nanoseconds never take off the calendar.
  EXPECT_THAT(
      columns,
      ElementsAre("2023-11-14T22:13:20Z 9999-12-31T23:59:59Z 1970-01-01T00:04:13.4023008Z",
                  "2023-11-14T22:13:20.001Z 0001-01-01T00:00:00Z 2023-11-14T22:13:20.000000007Z",
                  "2023-11-14T22:13:20.000001Z 1969-12-31T23:59:59.999999Z 2023-11-14T22:13:20.000000007Z",
                  "2023-11-14T22:13:20.000000001Z 1677-09-21T00:12:43.145224192Z 2262-04-11T23:47:16.854775807Z"));
}

TEST_F(ArrowPeer, WritesTypesAndMetadataThatWeRefuse) {
  // Each identifier is both the name of the sample file and the end of the expected message.
  for (const std::string identifier : {"NULL",
                                       "FLOAT16",
                                       "FIXED_SIZE_BINARY",
                                       "DATE32",
                                       "DATE64",
                                       "TIME32",
                                       "TIME64",
                                       "INTERVAL_MONTHS",
                                       "INTERVAL_DAY_TIME",
                                       "INTERVAL_MONTH_DAY_NANO",
                                       "DECIMAL128",
                                       "DECIMAL256",
                                       "LIST",
                                       "STRUCT",
                                       "SPARSE_UNION",
                                       "DENSE_UNION",
                                       "DICTIONARY",
                                       "MAP",
                                       "EXTENSION",
                                       "FIXED_SIZE_LIST",
                                       "DURATION",
                                       "LARGE_STRING",
                                       "LARGE_BINARY",
                                       "LARGE_LIST",
                                       "number 24"}) {
    EXPECT_FAILS(Read(identifier), "unsupported conversion from arrow to sdk type for arrow type " + identifier);
  }
  EXPECT_FAILS(Read("bad-meta"), "unexpected end of JSON input");
  EXPECT_FAILS(Read("bad-labels"), HasSubstr("cannot read number"));
  EXPECT_FAILS(Read("bad-config"), HasSubstr("unexpected end of JSON input"));
}

TEST(Arrow, GivesEqualBytesForEqualFramesAndKeepsBytesAsTheyAre) {
  // The explicit length of 2 keeps the zero byte, at which a plain literal would end. Neither the
  // lone 0xff, which is no UTF-8, nor the broken JSON may be refused or altered.
  const FramePtr odd = NewFrame("", {NewField<std::string>("", {}, {std::string("\xff\0", 2)}),
                                     NewField<RawMessage>("", {}, {RawMessage("{not json")})});
  const std::vector<std::string> files = MUST(MarshalArrow(Frames{FrameOfEveryType(), odd}));
  const Frames read = MUST(UnmarshalArrowFrames(files));
  ASSERT_EQ(read.size(), 2U);
  EXPECT_EQ(FrameText(*read[0]), FrameText(*FrameOfEveryType()));
  EXPECT_EQ(FrameText(*read[1]), FrameText(*odd));
  // Writing what was read must give the same bytes, so nothing in a file may depend on chance,
  // such as the order in which its parts are built.
  EXPECT_EQ(MUST(MarshalArrow(read)), files);

  EXPECT_THAT(MUST(MarshalArrow(Frames())), testing::IsEmpty());
  // One bad file fails the whole list, although the first could be read.
  EXPECT_FAILS(UnmarshalArrowFrames({files[0], "text"}), HasSubstr("not an Arrow file"));
}

TEST(Arrow, ClampsTimesThatNanosecondsCannotCount) {
  // Both times lie outside of what int64_t nanoseconds reach, one before 1677 and one after 2262,
  // and come back as the nearest end of that range.
  const FramePtr frame = NewFrame("", {NewField<Time>("", {}, {Time(), Time::FromCivil({9999, 12, 31}, Zone::UTC())})});
  EXPECT_EQ(CellsText(*MUST(UnmarshalArrowFrame(MUST(MarshalArrow(*frame))))->Fields[0]),
            "1677-09-21T00:12:43.145224192Z 2262-04-11T23:47:16.854775807Z");
}

TEST(Arrow, RefusesFramesThatNoFileCanHold) {
  EXPECT_FAILS(MarshalArrow(*NewFrame("", {NewField<bool>("", {}, {true}), NewField<bool>("")})),
               "frame has different field lengths, field 0 is len 1 but field 1 is len 0");
  EXPECT_FAILS(MarshalArrow(Frames{NewFrame(""), nullptr}), "frame at index 1 is nil");

  Frame frame;
  // JSON has no infinity, so the metadata cannot be written, and that error must come through
  // unchanged.
  frame.EnsureMeta().Stats.emplace_back().Value = std::numeric_limits<double>::infinity();
  EXPECT_FAILS(MarshalArrow(frame), "json: unsupported value: +Inf");

  // 2048 cells of 1 MiB make 2^31 bytes, one more than the largest int32_t offset of 2147483647.
  const std::vector<RawMessage> twoGibibytes(2048, RawMessage(std::string(1 << 20, ' ')));
  EXPECT_FAILS(MarshalArrow(*NewFrame("", {NewField("", {}, twoGibibytes)})), HasSubstr("at most 2 GiB"));
}

}  // namespace
}  // namespace lumeris::data
