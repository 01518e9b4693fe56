#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "pkg/services/ngalert/models/provenance.h"

namespace lumeris::ngalert::store {

/// Who owns which resource of alerting. Write a resource and its provenance in one transaction.
class ProvisioningStore {
 public:
  virtual ~ProvisioningStore() = default;

  /// `ProvenanceNone` for a resource that nobody has provisioned.
  virtual Result<models::Provenance> GetProvenance(const Context& ctx, const models::Provisionable& resource,
                                                   int64_t orgID) = 0;

  /// By the ids of the resources.
  virtual Result<std::map<std::string, models::Provenance>> GetProvenances(const Context& ctx, int64_t orgID,
                                                                           std::string_view resourceType) = 0;

  virtual Result<> SetProvenance(const Context& ctx, const models::Provisionable& resource, int64_t orgID,
                                 const models::Provenance& provenance) = 0;
  virtual Result<> DeleteProvenance(const Context& ctx, const models::Provisionable& resource, int64_t orgID) = 0;
};

}  // namespace lumeris::ngalert::store
