/*
 * Exercises frames as a whole: rows that are changed across fields, lookups and length checks,
 * notices, filtering and the drawn table. Several expectations compare cells or a whole frame as
 * one text, which covers values, nulls and their order at once. Each test builds its own frame,
 * and later steps within a test rely on what the earlier ones did to it.
 */
#include "plugin-sdk/data/frame.h"

#include "base/testkit/expect.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::data {
namespace {

using testing::ElementsAre;
using testkit::CellsText;
using testkit::FrameText;

TEST(Frame, ChangesRowsAcrossItsFields) {
  // The first field goes 0, then 0 1, 0 2 1, 3 2 1, 3 2 1 0 and, without row 1, 3 1 0. The row
  // given to SetRow is one value short, and the second field keeps its null there.
  const FramePtr frame = NewFrameOfFieldTypes("", 1, {types::Int32, types::NullableString});
  frame->AppendRow({1, Optional<std::string>("a")});
  frame->InsertRow(1, {2, nullptr});
  frame->SetRow(0, {3});
  frame->Extend(1);
  frame->SetConcrete(1, 3, "b");
  frame->DeleteRow(1);
  EXPECT_EQ(CellsText(*frame->Fields[0]), "3 1 0");
  EXPECT_EQ(CellsText(*frame->Fields[1]), "null a b");
  EXPECT_THAT(frame->RowCopy(1), ElementsAre(1, Optional<std::string>("a")));
  EXPECT_THROW(frame->SetRow(0, {1, nullptr, 1}), errors::HardFailure);
  EXPECT_THROW(frame->At(-1, 0), errors::HardFailure);
}

TEST(Frame, TellsItsShape) {
  Frame frame;
  EXPECT_EQ(MUST(frame.RowLen()), 0);
  frame.Fields = {NewField<bool>("a", {}, {true, true}), NewField<Time>("b"), NewField<bool>("b")};
  // Rows still answers when the lengths differ; RowLen is the one that checks them.
  EXPECT_EQ(frame.Rows(), 2);
  EXPECT_FAILS(frame.RowLen(), "frame has different field lengths, field 0 is len 2 but field 1 is len 0");
  // A nullable type does not stand for the plain one, so the time field at index 1 is left out.
  EXPECT_THAT(frame.TypeIndices({types::NullableTime, types::Bool}), ElementsAre(0, 2));
  EXPECT_EQ(frame.FieldByName("b").Field, frame.Fields[1]);
  EXPECT_EQ(frame.FieldByName("B").Index, -1);

  // A refused list changes nothing: the first field is still called "a".
  EXPECT_FAILS(frame.SetFieldNames({"x", "y"}),
               "can not set field names, number of names 2 does not match frame field length 3");
  EXPECT_EQ(frame.FieldByName("a").Index, 0);
  EXPECT_OK(frame.SetFieldNames({"x", "y", "z"}));
  EXPECT_EQ(frame.FieldByName("z").Index, 2);

  frame.Fields[1] = nullptr;
  EXPECT_FAILS(frame.RowLen(), "frame's field at index 1 is nil");
}

TEST(Frame, AppendsNoticesToMetadataThatItMakes) {
  Frame frame;
  // Even an empty list makes the metadata, which then reads {} rather than the null of a frame
  // without any.
  frame.AppendNotices({});
  EXPECT_EQ(FrameText(frame), "\"\" \"\" {}\n");
  frame.AppendNotices({{.Text = "a"}});
  frame.AppendNotices({{.Text = "b"}});
  EXPECT_EQ(FrameText(frame), R"("" "" {"notices":[{"text":"a"},{"text":"b"}]})"
                              "\n");
}

TEST(Frame, FiltersIntoCopiesWithoutMetadataAndConfiguration) {
  const FramePtr frame = NewFrame("f", {NewField<int32_t>("n", {}, {1, 2, 3}),
                                        NewField<Optional<double>>("v", Labels{{"a", "b"}}, {0.5, 1.5, nullptr})});
  frame->SetMeta({.Path = "p"}).RefID = "A";
  frame->Fields[0]->SetConfig({.Unit = "s"});
  const auto isOdd = [](const Value& cell) { return *cell.As<int32_t>() % 2 == 1; };
  const FramePtr odd = MUST(frame->FilterRowsByField(0, isOdd));
  *frame->Fields[1]->Cells<Optional<double>>()[0] = 9;
  // The original's first value became 9 after the filtering, yet the copy keeps 0.5: copied
  // Optional cells would refer to the same value and show 9. Name, RefID and labels are carried
  // over.
  EXPECT_EQ(FrameText(*odd), R"("f" "A" null
"n" []int32 {} null: 1 3
"v" []*float64 {"a":"b"} null: 0.5 null
)");

  EXPECT_FAILS(frame->FilterRowsByField(0, [](const Value&) { return errors::New("refused"); }), "refused");
  frame->Fields[0]->Delete(0);
  EXPECT_FAILS(frame->FilterRowsByField(0, isOdd), testing::HasSubstr("different field lengths"));
}

TEST(Frame, DrawsATableWithinItsLimits) {
  const Time noon = Time::FromCivil({2023, 1, 2, 12, 4, 5, 500'000'000}, Zone::UTC());
  const FramePtr frame =
      NewFrame("f", {NewField<Optional<std::string>>("s", Labels{{"a", "1"}}, {"grün\ntwo", nullptr, ""}),
                     NewField<double>("", {}, {1e6, 0.5, 123456}), NewField<Time>("t", {}, {noon, noon, Time()}),
                     NewField<RawMessage>("j", {}, {RawMessage("[ ]"), RawMessage(), RawMessage("1")})});
  // Limits equal to the frame's size hide nothing, so no ellipsis appears. A null cell reads
  // "null", while an empty text and an empty JSON message leave blanks.
  EXPECT_EQ(MUST(frame->StringTable(4, 3)), R"(Name: f
Dimensions: 4 Fields by 3 Rows
+-----------------+-----------------+---------------------------------+-------------------------+
| Name: s         | Name:           | Name: t                         | Name: j                 |
| Labels: a=1     | Labels:         | Labels:                         | Labels:                 |
| Type: []*string | Type: []float64 | Type: []time.Time               | Type: []json.RawMessage |
+-----------------+-----------------+---------------------------------+-------------------------+
| grün            | 1e+06           | 2023-01-02 12:04:05.5 +0000 UTC | [ ]                     |
| two             |                 |                                 |                         |
| null            | 0.5             | 2023-01-02 12:04:05.5 +0000 UTC |                         |
|                 | 123456          | 0001-01-01 00:00:00 +0000 UTC   | 1                       |
+-----------------+-----------------+---------------------------------+-------------------------+
)");
  EXPECT_EQ(MUST(frame->StringTable(0, -1)), MUST(frame->StringTable(4, 3)));

  // Both columns get their widths from the header, 15 and 14, so head and rule serve both drawings
  // with two fields at most.
  const std::string head = R"(Name: f
Dimensions: 4 Fields by 3 Rows
+-----------------+----------------+
| Name: s         | ...+3 field... |
| Labels: a=1     |                |
| Type: []*string |                |
+-----------------+----------------+
)";
  const std::string rule = "+-----------------+----------------+\n";
  EXPECT_EQ(MUST(frame->StringTable(2, 2)), head + R"(| grün            | ...            |
| two             |                |
| ...             | ...            |
)" + rule);
  // Without rows the closing rule follows the header's at once, and the dimensions still count all
  // 3.
  EXPECT_EQ(MUST(frame->StringTable(2, 0)), head + rule);
  EXPECT_EQ(MUST(Frame().StringTable(-1, -1)), "Name: \nDimensions: 0 Fields by 0 Rows\n+\n+\n");
  EXPECT_FAILS(frame->StringTable(1, -1), "maxFields must be less than 0 (unlimited) or greather than 2, got 1");
}

}  // namespace
}  // namespace lumeris::data
