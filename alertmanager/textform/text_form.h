#pragma once

#include <optional>
#include <string>

#include "base/records/type.h"

namespace lumeris::yaml {
class Writer;
}

namespace lumeris::alertmanager::textform {

/// The text of a scalar.
Result<std::string> Read(const yaml::Node& node);
/// A number counts as its text, as in YAML. Nothing for null.
Result<std::optional<std::string>> Read(json::Reader& reader);

Result<> Write(yaml::Writer& writer, const Result<std::string>& text);
Result<> Write(json::Writer& writer, const Result<std::string>& text);

/// Gives T the hooks of YAML and JSON, in which it is one text. T has
///
///   Result<> FromText(std::string_view text);
///   std::string ToText() const;                 // or a Result of it
template <class T>
struct TextForm {
  Result<> ReadYAML(const yaml::Node& node) { return static_cast<T*>(this)->FromText(TRY(Read(node))); }

  Result<> ReadJSON(json::Reader& reader) {
    const std::optional<std::string> text = TRY(Read(reader));
    return text ? static_cast<T*>(this)->FromText(*text) : Result<>();
  }

  Result<> WriteYAML(yaml::Writer& writer) const { return Write(writer, static_cast<const T*>(this)->ToText()); }
  Result<> WriteJSON(json::Writer& writer) const { return Write(writer, static_cast<const T*>(this)->ToText()); }

  bool operator==(const TextForm&) const = default;
};

}  // namespace lumeris::alertmanager::textform
