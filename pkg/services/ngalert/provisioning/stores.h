#pragma once

// clang-format off
namespace lumeris::db { class DB; }
namespace lumeris::ngalert::store { class AMConfigStore; class ProvisioningStore; }
// clang-format on

/// Lets programs and files look after the resources of alerting, and remembers who looks after which.
///
/// All but the rules are parts of the organisation's alert manager configuration. A change reads its latest version and
/// stores the next one whole, or fails with `store::ErrConfigurationHashMismatch` when somebody else was quicker. The
/// alert managers take it up with their next synchronisation.
namespace lumeris::ngalert::provisioning {

/// What the services that change the configuration need.
struct Stores {
  db::DB& DB;
  store::AMConfigStore& Configurations;
  store::ProvisioningStore& Provenances;
};

}  // namespace lumeris::ngalert::provisioning
