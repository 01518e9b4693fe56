/*
 * Moves one text between memory and YAML or JSON, with null in JSON carried as `std::nullopt`. The
 * writers take a whole `Result`, so that a failed conversion is returned before anything is
 * written.
 */
#include "alertmanager/textform/text_form.h"

#include "base/json/json.h"
#include "base/yaml/yaml.h"

namespace lumeris::alertmanager::textform {

Result<std::string> ReadText(const yaml::Node& node) {
  std::string text;
  TRY(yaml::Read(node, text));
  return text;
}

Result<std::optional<std::string>> ReadText(json::Reader& reader, FromJson accepted) {
  if (reader.SkipNull()) {
    return std::optional<std::string>();
  }
  // A number becomes its text, so that -1 is parsed just as "-1" is, but only for types that
  // accept numbers.
  const bool isNumber = accepted == FromJson::TextOrNumber && reader.Peek() == json::Kind::Number;
  std::string text(isNumber ? reader.ReadNumber() : reader.ReadString());
  TRY(reader.Status());
  return std::optional(std::move(text));
}

Result<> WriteText(yaml::Writer& writer, const Result<std::optional<std::string>>& text) {
  const std::optional<std::string> written = TRY(text);
  written ? writer.Text(*written) : writer.Null();
  return {};
}

Result<> WriteText(json::Writer& writer, const Result<std::optional<std::string>>& text) {
  const std::optional<std::string> written = TRY(text);
  written ? writer.String(*written) : writer.Null();
  return {};
}

}  // namespace lumeris::alertmanager::textform
