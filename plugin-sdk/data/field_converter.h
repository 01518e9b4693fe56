#pragma once

#include "base/errors/result.h"
#include "plugin-sdk/data/field_type.h"
#include "plugin-sdk/data/value.h"

namespace lumeris::data {

/// Turns what a source holds into a cell. Any number of tasks may call it at once.
using Converter = Result<Value> (*)(const Value& input);

/// How one column of a source becomes a field. What the converter gives can be handed as it is to `Set` or `Append` of
/// a field of the type; its null is a null `Optional`, never the empty value.
struct FieldConverter {
  FieldType OutputFieldType;
  data::Converter Converter = nullptr;
};

}  // namespace lumeris::data
