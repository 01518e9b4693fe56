/*
 * Turns one loosely typed value into a cell of a fixed field type, or into an error. The functions
 * in the unnamed namespace do the work, and each constant at the end pairs one of them with the
 * type of the cells it yields. The two must agree, since a caller learns the cell type only from
 * the constant.
 */
#include "plugin-sdk/data/converters/converters.h"

#include <limits>

#include "base/text/numbers.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::converters {
namespace {

using data::FieldConverter;
using data::Optional;
using data::Value;
namespace types = data::types;

Error Unexpected(std::string_view wanted, const Value& input) {
  return errors::Format("expected %s input but got type %s for value \"%v\"", wanted, input.TypeName(), input);
}

Result<Value> TextOfAny(const Value& input) {
  return input.IsEmpty() ? Optional<std::string>() : Optional<std::string>(input.String());
}

// Empty bytes are not the empty input: they give the text "", while nullptr gives null.
Result<Value> TextOfBytes(const Value& input) {
  if (const auto* bytes = input.As<Bytes>()) {
    return Optional<std::string>(std::string(AsText(*bytes)));
  }
  if (!input.IsEmpty()) {
    return Unexpected("string", input);
  }
  return Optional<std::string>();
}

template <data::Element E>
Result<Value> NullableOf(const Value& input) {
  // The match is exact, without widening: an int32 1 is refused where E is int64_t.
  if (const E* element = input.As<E>()) {
    return Optional<E>(*element);
  }
  if (!input.IsEmpty()) {
    return Unexpected(data::FieldTypeOf<E>.ItemTypeString(), input);
  }
  return Optional<E>();
}

Result<Value> Float64Of(const Value& input) {
  if (input.Type() == types::Float64) {
    return input;
  }
  // An int64 beyond 2^53 may be rounded here.
  if (const auto* integer = input.As<int64_t>()) {
    return static_cast<double>(*integer);
  }
  if (const auto* text = input.As<std::string>()) {
    return TRY(text::ParseFloat(*text));
  }
  return Unexpected("float64", input);
}

Result<Value> Int64Of(const Value& input) {
  if (input.Type() == types::Int64) {
    return input;
  }
  if (const auto* text = input.As<std::string>()) {
    return TRY(text::ParseInt(*text, text::BaseFromPrefix));
  }
  if (const auto* number = input.As<double>()) {
    // -3.9 gives -3. 1e19 lies above the int64 range of about 9.22e18, so the fallback applies, as
    // it does for NaN.
    return data::Truncate<int64_t>(*number).value_or(std::numeric_limits<int64_t>::min());
  }
  return Unexpected("float64", input);
}

template <data::Element E, data::Converter Convert>
Result<Value> NullOnError(const Value& input) {
  const Result<Value> converted = Convert(input);
  // The dereference relies on Convert yielding a plain E whenever it succeeds, never an Optional
  // of it. The empty input becomes null because Convert refuses it.
  return converted ? Optional<E>(*converted->As<E>()) : Optional<E>();
}

}  // namespace

// A constexpr variable is local to its source file unless declared extern before, so these
// definitions need the header's declarations.
constexpr FieldConverter NullableStringFromAny{types::NullableString, TextOfAny};
constexpr FieldConverter NullableStringFromBytes{types::NullableString, TextOfBytes};
constexpr FieldConverter NullableFloat64FromFloat64{types::NullableFloat64, NullableOf<double>};
constexpr FieldConverter NullableInt64FromInt64{types::NullableInt64, NullableOf<int64_t>};
constexpr FieldConverter NullableUint64FromUint64{types::NullableUint64, NullableOf<uint64_t>};
constexpr FieldConverter NullableBoolFromBool{types::NullableBool, NullableOf<bool>};
constexpr FieldConverter Float64FromNumberOrText{types::Float64, Float64Of};
constexpr FieldConverter Int64FromNumberOrText{types::Int64, Int64Of};
constexpr FieldConverter NullableFloat64FromNumberOrText{types::NullableFloat64, NullOnError<double, Float64Of>};
constexpr FieldConverter NullableInt64FromNumberOrText{types::NullableInt64, NullOnError<int64_t, Int64Of>};

}  // namespace lumeris::converters
