#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/records/type.h"

/// Types that documents show as one text.
namespace lumeris::alertmanager::textform {

/// The text of a scalar.
Result<std::string> ReadText(const yaml::Node& node);

/// What stands for a text in JSON. In YAML it is any scalar.
enum class FromJson : uint8_t { Text, TextOrNumber };

/// Returns `std::nullopt` for null.
Result<std::optional<std::string>> ReadText(json::Reader& reader, FromJson accepted);

/// `std::nullopt` is written as null.
Result<> WriteText(yaml::Writer& writer, const Result<std::optional<std::string>>& text);
Result<> WriteText(json::Writer& writer, const Result<std::optional<std::string>>& text);

/// Gives T the hooks of YAML and JSON. T has
///
///   Result<> FromText(std::string_view text);
///   Result<std::optional<std::string>> ToText() const;     // or just a text
template <class T, FromJson Accepted = FromJson::Text>
struct TextForm {
  Result<> ReadYAML(const yaml::Node& node) { return static_cast<T*>(this)->FromText(TRY(ReadText(node))); }

  Result<> ReadJSON(json::Reader& reader) {
    const std::optional<std::string> text = TRY(ReadText(reader, Accepted));
    return text ? static_cast<T*>(this)->FromText(*text) : Result<>();
  }

  Result<> WriteYAML(yaml::Writer& writer) const { return WriteText(writer, static_cast<const T*>(this)->ToText()); }
  Result<> WriteJSON(json::Writer& writer) const { return WriteText(writer, static_cast<const T*>(this)->ToText()); }
};

}  // namespace lumeris::alertmanager::textform
