#pragma once

#include <string>
#include <string_view>

#include "base/records/records.h"
#include "base/text/text_type.h"

namespace lumeris::ngalert::models {

/// Who made a resource of alerting and alone may change it.
struct Provenance : text::TextType<Provenance> {
  using TextType::TextType;
};
RECORD(Provenance);

inline const Provenance ProvenanceNone;  ///< Whoever may use the editor.
inline const Provenance ProvenanceAPI{"api"};
inline const Provenance ProvenanceFile{"file"};

/// Names a resource that can have a provenance. A record that has `ResourceType` and `ResourceID` passes for one.
struct Provisionable {
  template <class Resource>
    requires requires(const Resource& resource) { resource.ResourceType(), resource.ResourceID(); }
  Provisionable(const Resource& resource) : Type(resource.ResourceType()), ID(resource.ResourceID()) {}

  std::string Type;
  std::string ID;  ///< Empty where an organisation has only one of the type.
};

}  // namespace lumeris::ngalert::models
