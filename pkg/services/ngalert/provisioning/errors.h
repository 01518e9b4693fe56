#pragma once

#include "base/errors/result.h"
#include "pkg/services/ngalert/models/provenance.h"

namespace lumeris::ngalert::provisioning {

/// What was given is malformed, or doesn't fit the rest of the configuration. The text goes on with the reason.
inline constexpr errors::Named InvalidObjectSpecError{"invalid object specification"};
inline constexpr errors::Named ObjectNotFoundError{"object not found"};

/// `InvalidObjectSpecError` with the text of the reason, which `Is` doesn't find in it.
inline Error InvalidObjectSpec(const Error& reason) {
  return errors::Format("%w: %s", InvalidObjectSpecError, reason.Text());
}

/// Whether the owner of a resource lets somebody else change it.
inline bool MayChange(const models::Provenance& owner, const models::Provenance& other) {
  return owner == models::ProvenanceNone || owner == other;
}

}  // namespace lumeris::ngalert::provisioning
