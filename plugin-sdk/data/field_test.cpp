/*
 * Tests fields, their types and the number conversions beneath them. Most cases use the interface
 * that passes cells as `Value`, whatever the type of the field, and compare what comes back;
 * others go through typed `Push`, `Cells` and `PointerAt`. Misuse is expected to throw and is
 * matched by a part of its message, while bad data is expected as an error result. The sharing
 * tests rest on nullable cells referring to their element, and fix which calls hand out that
 * element and which copy it.
 */
#include "plugin-sdk/data/field.h"

#include <cmath>
#include <limits>
#include <thread>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/numbers.h"
#include "plugin-sdk/data/numbers.h"
#include "plugin-sdk/data/testkit/frames.h"

namespace lumeris::data {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;
using testkit::CellsText;

auto FailsHard(const std::string& text) {
  return ThrowsMessage<errors::HardFailure>(HasSubstr(text));
}

TEST(FieldType, HasItsNamesAndTwins) {
  const std::string_view names[] = {"int8",   "int16",   "int32",   "int64",  "uint8", "uint16",    "uint32",
                                    "uint64", "float32", "float64", "string", "bool",  "time.Time", "json.RawMessage"};
  // Kinds count from 0 and type numbers from 1, so kind 9, "float64", gives 19 for the plain type
  // and 20 for the nullable one.
  for (int kind = 0; kind < 14; ++kind) {
    const FieldType plain(2 * kind + 1);
    const FieldType nullable(2 * kind + 2);
    const std::string name(names[kind]);
    EXPECT_EQ(plain.String(), "[]" + name);
    EXPECT_EQ(MUST(json::Marshal(nullable)), "\"*" + name + "\"");
    EXPECT_EQ(FieldTypeFromItemTypeString(name), plain);
    EXPECT_EQ(MUST(json::Unmarshal<FieldType>("\"*" + name + "\"")), nullable);
    for (const FieldType twin : {plain, nullable}) {
      EXPECT_EQ(twin.NullableType(), nullable);
      EXPECT_EQ(twin.NonNullableType(), plain);
      // The ten numeric kinds come first in the list, so kind 9 is the last for which this holds.
      EXPECT_EQ(twin.Numeric(), kind < 10);
      EXPECT_EQ(NewFieldFromFieldType(twin, 1)->At(0).Type(), twin);
    }
    EXPECT_EQ(NewFieldFromFieldType(plain, 1)->At(0).TypeName(), name);
    // A nullable cell maps to no type here, although the `Value` itself reports the nullable type.
    EXPECT_EQ(FieldTypeFor(NewFieldFromFieldType(plain, 1)->At(0)), plain);
    EXPECT_EQ(FieldTypeFor(NewFieldFromFieldType(nullable, 1)->At(0)), FieldType());
  }
  // The argument stands for a whole vector, not for an element: a lone integer is refused although
  // integers are a kind of element.
  EXPECT_TRUE(ValidFieldType(std::vector<Optional<Time>>()));
  EXPECT_FALSE(ValidFieldType(std::vector<Bytes>()) || ValidFieldType(1));
}

TEST(FieldType, KnowsOtherSpellingsAndRefusesTheRest) {
  const std::pair<std::string_view, std::optional<FieldType>> cases[] = {
      {"int", types::Int64}, {"float", types::Float64}, {"double", types::Float64}, {"boolean", types::Bool},
      {"time", types::Time}, {"json", types::JSON},     {"uint", std::nullopt},     {"*int", std::nullopt},
  };
  // The other spellings match as they stand: "int" is known, but a star before it is not
  // understood.
  for (const auto& [text, type] : cases) {
    EXPECT_EQ(FieldTypeFromItemTypeString(text), type) << text;
  }
  // 29 lies just past the valid numbers. It prints with brackets, while the default type, 0,
  // prints without them, as the message of `NullableType` below shows.
  EXPECT_EQ(FieldType(29).String(), "[]invalid/unsupported type");
  // A type that is not valid can be written, but the text it gives is refused on reading.
  EXPECT_FAILS(json::Unmarshal<FieldType>(MUST(json::Marshal(FieldType()))),
               "unknown field type: invalid/unsupported type");
  EXPECT_FAILS(json::Unmarshal<FieldType>("null"), "unknown field type: ");
  EXPECT_THAT([] { FieldType().NullableType(); }, FailsHard("unsupported vector ptype: invalid/unsupported"));
  EXPECT_THAT([] { NewFieldFromFieldType(FieldType(29), 0); }, FailsHard("unsupported FieldType"));
}

TEST(Field, MovesTheRowsOfEveryType) {
  const FramePtr samples = testkit::FrameOfEveryType();
  for (const FieldPtr& sample : samples->Fields) {
    SCOPED_TRACE(sample->Name);
    const Value first = sample->At(0);
    const Value second = sample->At(4);
    const FieldPtr field = NewFieldFromFieldType(sample->Type(), 0);
    // With f for the first and s for the second value, the cells become f, then f f, then f s f,
    // then s f s f, and deleting row 1 leaves s s f.
    field->Insert(0, first);
    field->Append(first);
    field->Insert(1, second);
    field->Insert(0, second);
    field->Delete(1);
    ASSERT_EQ(field->Len(), 3);
    EXPECT_THAT((std::vector{field->At(0), field->At(1), field->CopyAt(2)}),
                testing::ElementsAre(second, second, first));

    // A new row does not bring back what was deleted.
    field->Delete(2);
    field->Extend(1);
    // A row added to a nullable field is null, yet its concrete value is still the zero of the
    // plain type; `Present` tells the two cases apart.
    const Concrete added = field->ConcreteAt(2);
    EXPECT_EQ(added.Value, NewFieldFromFieldType(sample->Type().NonNullableType(), 1)->At(0));
    EXPECT_EQ(added.Present, !field->Nullable());
    field->SetConcrete(2, sample->ConcreteAt(0).Value);
    EXPECT_EQ(field->At(2), first);
  }
}

TEST(Field, FailsHardOnMisuseAndChangesNothing) {
  const FieldPtr plain = NewField<int64_t>("plain", {}, {1, 2});
  const FieldPtr nullable = NewField<Optional<double>>("", {}, {1.5, nullptr});
  const std::string pastTheEnd = "Invalid index; vector length should be greater or equal to that index";
  // The texts also fix which check comes first. `Insert` at 3 with a text has a bad index and a
  // bad type and reports the index, while `Set` at 5 with an `int32_t` reports the type. `Insert`
  // may go at the length itself, here 2, so 3 is the first index past the end.
  const std::pair<std::function<void()>, std::string> cases[] = {
      {[&] { plain->At(2); }, "out of range"},
      {[&] { plain->Delete(2); }, "out of range"},
      {[&] { nullable->ConcreteAt(-1); }, "out of range"},
      {[&] { nullable->Put(2, 1.0); }, "out of range"},
      {[&] { plain->Insert(-1, int64_t{5}); }, "out of range"},
      {[&] { plain->Insert(3, "text"); }, pastTheEnd},
      {[&] { plain->Insert(1, "text"); }, "type mismatch"},
      {[&] { plain->Set(5, int32_t{1}); }, "type mismatch"},
      {[&] { plain->Append(nullptr); }, "type mismatch"},
      {[&] { plain->Push(1.0); }, "type mismatch"},
      {[&] { plain->Cells<Optional<int64_t>>(); }, "type mismatch"},
      {[&] { nullable->Append(1.5); }, "type mismatch"},
      {[&] { nullable->SetConcrete(0, nullptr); }, "type mismatch"},
      {[&] { nullable->SetConcrete(5, Optional<double>(1)); }, "type mismatch"},
      {[&] { nullable->Extend(-1); }, "negative count"},
      {[] { NewField<RawMessage>("")->Append(ToBytes("1")); }, "type mismatch"},
  };
  // Both fields are compared after each case, so a call that threw halfway through a change would
  // show.
  for (const auto& [misuse, text] : cases) {
    EXPECT_THAT(misuse, FailsHard(text));
    EXPECT_EQ(CellsText(*plain) + ", " + CellsText(*nullable), "1 2, 1.5 null");
  }
}

TEST(Field, SharesNullableValuesWithWhoeverGaveOrTookThem) {
  const Optional<double> given = 1.5;
  // Row 0 refers to the element of `given`, and `Set` with `At(0)` makes row 1 refer to it too.
  // The row appended from `CopyAt` has an element of its own, so writing 2.5 through `given`
  // changes rows 0 and 1 and leaves the last at 1.5.
  const FieldPtr field = NewField<Optional<double>>("", {}, {given, nullptr, 9});
  field->Set(1, field->At(0));
  field->Append(field->CopyAt(0));
  *given = 2.5;
  EXPECT_EQ(CellsText(*field), "2.5 2.5 9 1.5");

  // `SetConcrete` gives the row a new element instead of writing into the shared one: row 0
  // becomes 7 while row 1 keeps 2.5.
  field->SetConcrete(0, 7.0);
  field->Set(2, nullptr);
  *field->PointerAt<Optional<double>>(3) = given;
  EXPECT_EQ(CellsText(*field), "7 2.5 null 2.5");
  EXPECT_EQ(field->At(2), Value(Optional<double>()));

  // `CopyAt` copies the message but not the bytes behind it. Writing '2' through `SharedBytes`
  // therefore reaches the field, while assigning another message changes the copy alone.
  const FieldPtr documents = NewField<Optional<RawMessage>>("", {}, {RawMessage("[1]")});
  Value copy = documents->CopyAt(0);
  RawMessage& copied = **copy.As<Optional<RawMessage>>();
  copied.SharedBytes()[1] = '2';
  copied = RawMessage("3");
  EXPECT_EQ(CellsText(*documents), "[2]");
}

TEST(Field, SharesItsCellsWithAFieldOfAnotherName) {
  FieldPtr field = NewField<double>("a", Labels{{"host", "a"}}, {1, 2});
  // Rows are held in common, so a push through either field lengthens both, but name and labels
  // belong to each field. The cells live on when the field they came from is gone.
  const FieldPtr other = field->ShareCells();
  EXPECT_EQ(other->Labels, field->Labels);
  other->Name = "b";
  other->Labels.reset();
  other->Push(3.0);
  EXPECT_EQ(field->Len(), 3);
  EXPECT_EQ(field->Name, "a");
  EXPECT_TRUE(field->Labels);
  field.reset();
  EXPECT_THAT(other->Cells<double>(), testing::ElementsAre(1, 2, 3));
}

TEST(Field, HasCellsThatTasksCopyTogetherAndThatOutliveIt) {
  const auto textOf = [](size_t row) { return text::Format("a text too long to lie in the string itself %d", row); };
  FieldPtr field = NewField<Optional<std::string>>("");
  for (size_t row = 0; row < 3000; ++row) {
    field->Push(textOf(row));
  }
  std::vector<std::jthread> tasks;
  for (int i = 0; i < 4; ++i) {
    // Each task owns a pointer to the field, copies the cells at the same time as the others, then
    // drops its pointer. The span must not be used after that; the copied cells have to keep their
    // strings alive alone. The `jthread` destructors join the tasks before the test ends.
    tasks.emplace_back([field, textOf]() mutable {
      const std::span shared = field->Cells<Optional<std::string>>();
      const std::vector cells(shared.begin(), shared.end());
      field.reset();
      for (size_t row = 0; row < cells.size(); ++row) {
        ASSERT_EQ(*cells[row], textOf(row));
      }
    });
  }
  field.reset();
}

TEST(Field, ConvertsCellsToFloats) {
  // The largest `uint64_t` has no exact double and rounds up to 2^64. Times become milliseconds,
  // cut toward zero: -1'500'000 ns gives -1, not -2. The date in the year 9999 is beyond the reach
  // of 64-bit nanoseconds, so the conversion must not pass through them.
  const std::pair<Value, double> cases[] = {
      {int8_t{-3}, -3},
      {std::numeric_limits<uint64_t>::max(), 0x1p64},
      {0.1F, static_cast<double>(0.1F)},
      {"1e3", 1000},
      {true, 1},
      {Time::FromUnixNano(1'999'999), 1},
      {Time::FromUnixNano(-1'500'000), -1},
      {Time::FromCivil({9999, 12, 31}, Zone::UTC()), 253'402'214'400'000},
  };
  for (const auto& [element, number] : cases) {
    for (const FieldType type : {element.Type(), element.Type().NullableType()}) {
      const FieldPtr field = NewFieldFromFieldType(type, 1);
      field->SetConcrete(0, element);
      EXPECT_EQ(MUST(field->FloatAt(0)), number) << type.String();
      EXPECT_EQ(MUST(field->NullableFloatAt(0)), number) << type.String();
    }
  }
  const FieldPtr texts = NewField<Optional<std::string>>("", {}, {nullptr, "abc"});
  // `FloatAt` has no other way to tell of a null than NaN, while `NullableFloatAt` gives an empty
  // optional.
  EXPECT_TRUE(std::isnan(MUST(texts->FloatAt(0))));
  EXPECT_EQ(MUST(texts->NullableFloatAt(0)), std::nullopt);
  EXPECT_FAILS(texts->FloatAt(1), text::ErrSyntax);
  EXPECT_FAILS(NewFieldFromFieldType(types::JSON, 1)->FloatAt(0), "unsupported field type []json.RawMessage");
  // `FloatAt` refuses the type even for a null cell. `NullableFloatAt` answers for the null first
  // and refuses the type once the cell has a value.
  const FieldPtr nullDocument = NewFieldFromFieldType(types::NullableJSON, 1);
  EXPECT_FAILS(nullDocument->FloatAt(0), "unsupported field type []*json.RawMessage");
  EXPECT_EQ(MUST(nullDocument->NullableFloatAt(0)), std::nullopt);
  nullDocument->Put(0, RawMessage("1"));
  EXPECT_FAILS(nullDocument->NullableFloatAt(0), "unsupported field type []*json.RawMessage");
}

// The fraction is cut before the range counts, so -128.9 fits `int8_t` and -0.9 fits `uint8_t`.
// The upper bounds need care: the largest `int64_t` rounds to 2^63 as a double, so comparing with
// that as an inclusive limit would let 2^63 through.
TEST(Truncate, TakesExactlyWhatTheIntegerHolds) {
  EXPECT_EQ(Truncate<int8_t>(-128.9), -128);
  EXPECT_EQ(Truncate<int8_t>(128), std::nullopt);
  EXPECT_EQ(Truncate<uint8_t>(-0.9), 0);
  EXPECT_EQ(Truncate<int64_t>(-0x1p63), std::numeric_limits<int64_t>::min());
  EXPECT_EQ(Truncate<int64_t>(0x1p63), std::nullopt);
  EXPECT_EQ(Truncate<uint64_t>(0x1p63), uint64_t{1} << 63);
  EXPECT_EQ(Truncate<uint64_t>(0x1p64), std::nullopt);
  EXPECT_EQ(Truncate<int32_t>(std::nan("")), std::nullopt);
}

}  // namespace
}  // namespace lumeris::data
