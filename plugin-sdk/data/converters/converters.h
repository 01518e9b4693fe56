#pragma once

#include "plugin-sdk/data/field_converter.h"

/// Ready-made converters. They match the type of their input exactly, and the nullable ones turn the empty input into
/// null.
namespace lumeris::converters {

/// A text as it is, anything else as "%v" prints it.
extern const data::FieldConverter NullableStringFromAny;

/// Each of these takes one type, and fails for any other.
extern const data::FieldConverter NullableStringFromBytes;
extern const data::FieldConverter NullableFloat64FromFloat64;
extern const data::FieldConverter NullableInt64FromInt64;
extern const data::FieldConverter NullableUint64FromUint64;
extern const data::FieldConverter NullableBoolFromBool;

/// These take a float64, an int64 or a text. The base of an integer's text follows from its prefix; a float is cut
/// toward zero, and becomes the smallest integer when none can hold it.
extern const data::FieldConverter Float64FromNumberOrText;
extern const data::FieldConverter Int64FromNumberOrText;

/// Like the two above, but null in place of any error.
extern const data::FieldConverter NullableFloat64FromNumberOrText;
extern const data::FieldConverter NullableInt64FromNumberOrText;

}  // namespace lumeris::converters
