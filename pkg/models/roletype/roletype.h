#pragma once

#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "base/text/text_type.h"

namespace lumeris::roletype {

/// A user's role in an organisation: "Viewer" < "Editor" < "Admin". It can hold other texts too, which are not valid.
struct RoleType : text::TextType<RoleType> {
  using TextType::TextType;

  bool IsValid() const;

  /// Whether this role may do what `other` may. An Admin includes every text and an Editor every text but "Admin",
  /// valid or not.
  bool Includes(const RoleType& other) const;

  /// The roles below this one, the highest first.
  std::vector<RoleType> Children() const;

  /// The roles above this one, the lowest first.
  std::vector<RoleType> Parents() const;

  /// Reads a role as people write it: "editor" is Editor and an empty text is Viewer. A text that is no role is stored
  /// all the same, and reported.
  Result<> UnmarshalText(std::string_view written);

  Result<> ReadJSON(json::Reader& reader);
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(RoleType);

inline const RoleType RoleViewer{"Viewer"};
inline const RoleType RoleEditor{"Editor"};
inline const RoleType RoleAdmin{"Admin"};

}  // namespace lumeris::roletype
