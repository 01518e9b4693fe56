#pragma once

#include <algorithm>

#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/provisioning/stores.h"

namespace lumeris::ngalert::provisioning {

/// A version of an organisation's configuration, to be changed and stored as the next.
struct CfgRevision {
  int64_t OrgID = 0;
  definitions::PostableUserConfig Cfg;
  std::string ConcurrencyToken;  ///< Tells whether it is still the latest.
  std::string Version;           ///< Of the document's format.
};

Result<definitions::PostableUserConfig> DeserializeAlertmanagerConfig(std::string_view config);

/// `store::ErrAlertmanagerConfigurationNotFound` when the organisation has none.
Result<CfgRevision> GetLastConfiguration(const Context& ctx, const Stores& stores, int64_t orgID);

/// Stores the changed configuration and, in the same transaction, to whom the changed resource belongs from now on.
/// Writes nothing if all that is stored already.
Result<> PersistConfig(const Context& ctx, const Stores& stores, const CfgRevision& revision,
                       const models::Provisionable& resource, const models::Provenance& owner);

/// The first receiver or interval of that name; null if there is none.
template <class Items>
auto FindNamed(Items& items, std::string_view name) {
  const auto found = std::ranges::find_if(items, [&](const auto& item) { return item.Name == name; });
  return found != items.end() ? &*found : nullptr;
}

/// Whether the policy or one below it passes the test.
template <class Test>
bool AnyPolicy(const definitions::Route& policy, const Test& test) {
  return test(policy) || std::ranges::any_of(policy.Routes, [&](const auto& child) { return AnyPolicy(child, test); });
}

}  // namespace lumeris::ngalert::provisioning
