/*
 * Ranks the three roles by comparing their texts, and reads them from JSON and YAML. Both readers
 * hand their text to `UnmarshalText`, so capitals, empty texts and invalid roles are treated alike
 * in both formats.
 */
#include "pkg/models/roletype/roletype.h"

#include "base/json/reader.h"
#include "base/text/unicode.h"
#include "base/yaml/yaml.h"

namespace lumeris::roletype {

DESCRIBE_AS(RoleType, std::string);

bool RoleType::IsValid() const {
  return IsOneOf(RoleViewer, RoleEditor, RoleAdmin);
}

bool RoleType::Includes(const RoleType& other) const {
  if (*this == RoleAdmin) {
    return true;
  }
  // Apart from Admin and Editor, a role includes just its own text: "Owner" includes "Owner" but
  // not Viewer.
  return *this == RoleEditor ? other != RoleAdmin : *this == other;
}

std::vector<RoleType> RoleType::Children() const {
  if (*this == RoleAdmin) {
    return {RoleEditor, RoleViewer};
  }
  if (*this == RoleEditor) {
    return {RoleViewer};
  }
  return {};
}

std::vector<RoleType> RoleType::Parents() const {
  if (*this == RoleViewer) {
    return {RoleEditor, RoleAdmin};
  }
  if (*this == RoleEditor) {
    return {RoleAdmin};
  }
  return {};
}

// Only first letters are raised: "admin" becomes Admin, but "aDMIN" becomes "ADMIN" and is
// refused.
Result<> RoleType::UnmarshalText(std::string_view written) {
  *this = written.empty() ? RoleViewer : RoleType(text::CapitalizeWords(written));
  if (!IsValid()) {
    return errors::Format("invalid role value: %s", *this);
  }
  return {};
}

Result<> RoleType::ReadJSON(json::Reader& reader) {
  // A null leaves the role as it was, whereas "" makes it Viewer.
  if (reader.SkipNull()) {
    return {};
  }
  const std::string_view written = reader.ReadString();
  // A value that is no string, such as 1, has to fail here and not be read as a role.
  TRY(reader.Status());
  return UnmarshalText(written);
}

Result<> RoleType::ReadYAML(const yaml::Node& node) {
  std::string written;
  TRY(yaml::Read(node, written));
  return UnmarshalText(written);
}

}  // namespace lumeris::roletype
