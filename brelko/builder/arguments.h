#pragma once

#include <string>
#include <type_traits>

#include "base/records/records.h"
#include "base/sql/value.h"

namespace lumeris::brelko::builder {

/// The database value of a described number, text, time, byte list, optional or self-converting type.
Result<sql::Value> ToValue(records::ConstRef described);

/// An argument with a name. Placeholders go by position, so a statement takes only its value.
struct NamedArg {
  std::string Name;
  sql::Value Value;

  operator sql::Value() const { return Value; }
};

/// A container whose elements are separate values. Texts and byte lists are one value each.
template <class T>
concept ValueList = !std::is_convertible_v<const T&, sql::Value> &&
                    !std::is_convertible_v<const T&, std::string_view> && requires(const T& list) {
                      list.begin();
                      list.end();
                    };

/// Appends one value, or each element of a list. Besides what `sql::Value` takes, a value may be of a described type
/// over a number or a text.
template <class T>
void AppendArgument(sql::Values& values, const T& argument) {
  if constexpr (ValueList<T>) {
    for (const auto& element : argument) {
      builder::AppendArgument(values, element);
    }
  } else if constexpr (std::is_convertible_v<const T&, sql::Value>) {
    values.emplace_back(argument);
  } else {
    values.push_back(MUST(builder::ToValue(records::ConstRef::To(argument))));
  }
}

/// The values for the placeholders of a text, in order, with lists spread out.
template <class... Args>
sql::Values Arguments(const Args&... args) {
  sql::Values values;
  values.reserve(sizeof...(args));
  (builder::AppendArgument(values, args), ...);
  return values;
}

/// "?,?,?" for three.
std::string Placeholders(size_t count);

}  // namespace lumeris::brelko::builder
