/*
 * Supplies tests with a frame that covers the field types, and with text forms of values, cells
 * and frames to compare. `FrameText` builds on `CellsText`, so both show cells alike.
 */
#include "plugin-sdk/data/testkit/frames.h"

#include <array>
#include <limits>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::data {

// GoogleTest finds this by argument-dependent lookup, so it must stay in the namespace of `Value`
// and not move into `testkit`.
void PrintTo(const Value& value, std::ostream* out) {
  *out << value.TypeName() << " " << value.String();
}

namespace testkit {
namespace {

template <Element E>
std::array<E, 3> Samples() {
  if constexpr (std::same_as<E, bool>) {
    return {true, false, true};
  } else if constexpr (std::integral<E>) {
    return {std::numeric_limits<E>::min(), std::numeric_limits<E>::max(), 1};
  } else if constexpr (std::floating_point<E>) {
    // NaN does not equal itself, so cells with it have to be compared as text.
    return {-1.5, std::numeric_limits<E>::infinity(), std::numeric_limits<E>::quiet_NaN()};
  } else if constexpr (std::same_as<E, std::string>) {
    return {"<grüße> from further away", "", "x"};
  } else if constexpr (std::same_as<E, Time>) {
    return {Time::FromUnixMilli(1'700'000'000'123), Time::FromUnixMilli(-1), Time::FromUnix(0)};
  } else {
    // Reached by each element type not named above, which must therefore be constructible from
    // `RawMessage`.
    return {RawMessage(R"({"a": "<"})"), RawMessage("[]"), RawMessage("1.0")};
  }
}

template <Element E>
void AddSamples(Field& field) {
  // Nulls replace the samples in rows 1 and 8. Each of the three samples still occurs elsewhere,
  // the second in rows 4 and 7 and the third in rows 2 and 5.
  for (size_t row = 0; row < 10; ++row) {
    field.Nullable() && row % 7 == 1 ? field.PushNull() : field.Push(Samples<E>()[row % 3]);
  }
}

}  // namespace

FramePtr FrameOfEveryType() {
  FramePtr frame = NewFrame("every <type>");
  frame->RefID = "A";
  frame->EnsureMeta().ExecutedQueryString = "a < b";
  // Type numbers start at 1, so type n is at index n - 1.
  for (int number = 1; number <= FieldType::Count; ++number) {
    Field& field = *frame->Fields.emplace_back(NewFieldFromFieldType(FieldType(number), 0));
    field.Name = field.Type().ItemTypeString();
    VisitElementType(field.Type(), [&]<class E>() { AddSamples<E>(field); });
  }
  // Empty labels on the second field and an empty configuration on the third differ from having
  // none, which the later fields show.
  frame->Fields[0]->Labels = Labels{{"b", "<2>"}, {"a", "1"}};
  frame->Fields[0]->EnsureConfig().Unit = "a&b";
  frame->Fields[1]->Labels = Labels();
  frame->Fields[2]->EnsureConfig();
  return frame;
}

std::string CellsText(const Field& field) {
  std::vector<std::string> texts;
  for (int64_t row = 0; row < field.Len(); ++row) {
    const auto [element, present] = field.ConcreteAt(row);
    const Time* time = element.As<Time>();
    // UTC makes the text independent of the zone a time carries. An empty string leaves nothing
    // between the spaces, and the text "null" looks like a null.
    texts.push_back(!present ? "null" : time != nullptr ? time->UTC().Format(layouts::RFC3339Nano) : element.String());
  }
  return text::Join(texts, " ");
}

std::string FrameText(const Frame& frame) {
  std::string text = text::Format("%q %q %s\n", frame.Name, frame.RefID, MUST(json::Marshal(frame.Meta)));
  for (const FieldPtr& field : frame.Fields) {
    text += text::Format("%q %s %s %s: %s\n", field->Name, field->Type(), MUST(json::Marshal(field->Labels)),
                         MUST(json::Marshal(field->Config)), CellsText(*field));
  }
  return text;
}

}  // namespace testkit
}  // namespace lumeris::data
