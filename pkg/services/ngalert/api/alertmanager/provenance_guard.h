#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::ngalert::definitions {
struct GettableUserConfig;
struct PostableUserConfig;
}  // namespace lumeris::ngalert::definitions

namespace lumeris::ngalert::api {

/// The payload of the refusal to change what has been provisioned.
struct ProvisionedError {
  std::string What;

  const std::string& Text() const { return What; }
};

/// Refuses a posted configuration that changes or leaves out what has been provisioned. There, an empty secret stands
/// for the stored one. In mute timings an empty list equals an absent one, and `posted` gets them as they are stored.
Result<> ProvenanceGuard(const definitions::GettableUserConfig& current, definitions::PostableUserConfig& posted);

}  // namespace lumeris::ngalert::api
