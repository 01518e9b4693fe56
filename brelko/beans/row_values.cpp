/*
 * Reads rows into destinations that are not beans. ScanValues goes by the destination's type: a
 * list, or a map with text keys, takes the whole row through ScanElement, and anything else takes
 * the first column through ScanValue. ScanValue tries the type's own hooks before the general
 * conversion, and a FromDB hook gets the text that Value2String makes.
 */
#include "brelko/beans/row_values.h"

#include "base/sql/assign.h"
#include "base/text/numbers.h"
#include "brelko/beans/bean_access.h"
#include "brelko/engine.h"

namespace lumeris::brelko {
namespace {

using records::Kind;
using records::Ref;

// The order of the checks matters: a Scan hook is asked first and so has to deal with NULL itself,
// while a FromDB hook comes after the NULL check.
Result<> ScanValue(const Engine& engine, const sql::Value& value, Ref destination) {
  const records::Type& type = *destination.type;
  if (type.hooks.Scan != nullptr) {
    return type.hooks.Scan(destination.value, value);
  }
  if (value.IsNull()) {
    if (type.kind != Kind::Optional && type.kind != Kind::Bytes) {
      return errors::Format("converting NULL to %s is unsupported", records::TypeName(type));
    }
    type.reset(destination.value);
    return {};
  }
  if (type.hooks.FromDB != nullptr) {
    return type.hooks.FromDB(destination.value, Value2String(value));
  }
  if (type.kind == Kind::Optional) {
    return ScanValue(engine, value, MakePointee(destination));
  }
  if (type.kind == Kind::Time) {
    *static_cast<Time*>(destination.value) = TRY(value.ToTime(engine.GetTZDatabase())).In(engine.GetTZLocation());
    return {};
  }
  return sql::ConvertAssign(destination, value);
}

// The reset comes first so that an element in use does not keep its old value under NULL. NULL
// stops here, so a list of integers takes it although ScanValue would refuse it.
Result<> ScanElement(const Engine& engine, const sql::Value& value, Ref element) {
  element.type->reset(element.value);
  return value.IsNull() ? Result<>() : ScanValue(engine, value, element);
}

}  // namespace

std::string Value2String(const sql::Value& value) {
  switch (value.Kind()) {
    case sql::Kind::Null:
      return {};
    case sql::Kind::Int:
      return text::FormatInt(value.Int());
    case sql::Kind::Float:
      return text::FormatFloat(value.Float(), text::FloatLayout::Plain);
    case sql::Kind::Bool:
      return std::string(text::FormatBool(value.Bool()));
    case sql::Kind::Time:
      return value.Instant().Format(layouts::RFC3339Nano);
    case sql::Kind::Bytes:
      return value.Text() == std::string_view("\0", 1) ? "0" : value.Text();
    case sql::Kind::Text:
    case sql::Kind::Special:
      break;
  }
  return value.Text();
}

Result<> ScanValues(const Engine& engine, std::span<const sql::Column> columns, std::span<const sql::Value> row,
                    Ref destination) {
  const records::Type& type = *destination.type;
  // A list or map type with a hook of its own counts as one value, read from the first column.
  const bool readsItself = type.hooks.Scan != nullptr || type.hooks.FromDB != nullptr;
  if (type.kind == Kind::List && !readsItself) {
    for (size_t i = 0; i < row.size(); ++i) {
      // With two elements in the list and three columns, two are overwritten and one is appended.
      const bool exists = i < type.length(destination.value);
      TRY(ScanElement(engine, row[i], exists ? ElementAt(destination, i) : AppendElement(destination)));
    }
    return {};
  }
  if (type.kind == Kind::Map && type.key().kind == Kind::Text && !readsItself) {
    for (size_t i = 0; i < row.size(); ++i) {
      TRY(ScanElement(engine, row[i], {type.element(), type.insert(destination.value, &columns[i].Name)}));
    }
    return {};
  }
  if (row.empty()) {
    return errors::New("the row has no column");
  }
  return ScanValue(engine, row.front(), destination);
}

}  // namespace lumeris::brelko
