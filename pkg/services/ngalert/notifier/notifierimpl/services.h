#pragma once

#include "base/http/client.h"

// clang-format off
namespace lumeris {
namespace alertmanager::cluster { class ClusterPeer; }
namespace kvstore { class KVStore; }
namespace ngalert::metrics { struct MultiOrgAlertmanager; }
namespace ngalert::store { class AlertingStore; class ImageStore; class OrgStore; class ProvisioningStore; }
namespace notifications { class Service; }
namespace secrets { class Service; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::ngalert::notifier {

/// What the alert managers stand on. All of it outlives them.
struct Services {
  const setting::Cfg& Cfg;
  store::AlertingStore& Configurations;
  store::OrgStore& Orgs;
  store::ProvisioningStore& Provenances;
  store::ImageStore& Images;
  kvstore::KVStore& KVStore;
  secrets::Service& Secrets;
  notifications::Service& Notifications;
  metrics::MultiOrgAlertmanager& Metrics;
  tasks::Clock& Clock;
};

/// The longest that notifications wait after the start for the cluster to settle.
inline constexpr Duration SettleTimeout = 30s;

}  // namespace lumeris::ngalert::notifier
