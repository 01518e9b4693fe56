/*
 * Turns described values into database values and writes the matching run of placeholders.
 */
#include "brelko/builder/arguments.h"

#include "brelko/beans/convert.h"

namespace lumeris::brelko::builder {

Result<sql::Value> ToValue(records::ConstRef described) {
  const records::Type& type = *described.type;
  // The type's own hooks come before its kind, so an optional with a hook is converted whole, not
  // unwrapped.
  if (type.hooks.ToValue != nullptr) {
    sql::Value value;
    TRY(type.hooks.ToValue(described.value, value));
    return value;
  }
  if (type.hooks.ToDB != nullptr) {
    return sql::Value(TRY(type.hooks.ToDB(described.value)));
  }
  if (type.kind == records::Kind::Optional && type.length(described.value) > 0) {
    return ToValue({type.element(), type.at(described.value, 0)});
  }
  // An absent optional also ends here, still wrapped.
  return PlainValue(described);
}

std::string Placeholders(size_t count) {
  std::string text;
  for (size_t i = 0; i < count; ++i) {
    text += i == 0 ? "?" : ",?";
  }
  return text;
}

}  // namespace lumeris::brelko::builder
