/*
 * Turns SQL values into the cells of one field. ConverterTo picks the AppendAs for the field's
 * element type. That sends each value through ElementFrom, which parses, converts and range-checks
 * it, and pushes the result.
 */
#include "plugin-sdk/data/sqlutil/converter.h"

#include <utility>

#include "base/text/numbers.h"

namespace lumeris::sqlutil {
namespace {

template <data::Element E>
Result<E> ElementFrom(const sql::Value& value) {
  if constexpr (std::same_as<E, bool>) {
    return value.ToBool();
  } else if constexpr (std::same_as<E, std::string>) {
    return value.ToText();
  } else if constexpr (std::same_as<E, Time>) {
    return value.ToTime(Zone::UTC());
  } else if constexpr (std::floating_point<E>) {
    return static_cast<E>(TRY(value.ToFloat()));
  } else if constexpr (std::integral<E>) {
    // Drivers deliver unsigned numbers beyond the signed range as texts.
    if (std::same_as<E, uint64_t> && value.Kind() == sql::Kind::Text) {
      return static_cast<E>(TRY(text::ParseUint(value.Text())));
    }
    const int64_t number = TRY(value.ToInt());
    // 300 for an int8 fails here instead of wrapping around to 44.
    if (!std::in_range<E>(number)) {
      return errors::Format("the value %d is out of range for the type %s", number,
                            data::FieldTypeOf<E>.ItemTypeString());
    }
    return static_cast<E>(number);
  } else {
    return errors::New("a value of SQL does not become JSON");
  }
}

template <data::Element E>
Result<> AppendAs(const sql::Value& value, const sql::Column& /*column*/, data::Field& field) {
  E element = TRY(ElementFrom<E>(value));
  // Nullable and plain fields of one element type share this function, so the kind of cell is
  // asked of the field, which must have the converter's type.
  if (field.Nullable()) {
    field.As<data::Optional<E>>().PushRun(std::move(element));
  } else {
    field.As<E>().Push(std::move(element));
  }
  return {};
}

}  // namespace

FrameConverter ConverterTo(data::FieldType type) {
  return data::VisitElementType(type, [&]<class E>() { return FrameConverter{type, AppendAs<E>}; });
}

}  // namespace lumeris::sqlutil
