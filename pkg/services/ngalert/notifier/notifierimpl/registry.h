#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <set>
#include <shared_mutex>
#include <vector>

#include "alertmanager/notify/sending_stages.h"
#include "base/logging/tagged.h"
#include "base/tasks/queue.h"
#include "base/tasks/signal.h"
#include "pkg/services/ngalert/notifier/notifierimpl/crypto.h"
#include "pkg/services/ngalert/notifier/notifierimpl/services.h"

namespace lumeris::alertmanager::cluster {
class Peer;
}
namespace lumeris::ngalert::models {
struct AlertConfiguration;
}

namespace lumeris::ngalert::notifier {

class OrgAlertmanager;

/// See `MultiOrgAlertmanager`. The first synchronisations and `Run` come one after another.
class Registry final : public MultiOrgAlertmanager {
 public:
  /// Fails when other instances are configured, but the membership in their cluster can't be set up.
  static Result<std::unique_ptr<Registry>> New(const Services& services);
  ~Registry() override;

  Result<> LoadAndSyncAlertmanagersForOrgs(const Context& ctx) override;
  Result<> Run(const Context& ctx) override;
  void SyncNow(const Context& ctx) override;

  Result<std::shared_ptr<Alertmanager>> AlertmanagerFor(int64_t orgID) override;
  Result<std::shared_ptr<Alertmanager>> IntakeFor(int64_t orgID) override;
  int Position() const override;
  notifier::Crypto& Crypto() override { return crypto; }

  Result<definitions::GettableUserConfig> GetAlertmanagerConfiguration(const Context& ctx, int64_t orgID) override;
  Result<> ApplyAlertmanagerConfiguration(const Context& ctx, int64_t orgID,
                                          const definitions::PostableUserConfig& config,
                                          const ConfigurationGuard& guard) override;

 private:
  explicit Registry(const Services& services);

  Result<definitions::GettableUserConfig> ToGettable(const Context& ctx, const models::AlertConfiguration& row) const;
  /// `store::ErrConfigurationHashMismatch` when somebody else has changed the configuration meanwhile.
  Result<> TryToApply(const Context& ctx, int64_t orgID, definitions::PostableUserConfig config,
                      const ConfigurationGuard& guard);

  void SyncAlertmanagersForOrgs(const Context& ctx, std::vector<int64_t> orgIDs);
  /// `config` is null when the organisation has none.
  void Sync(const Context& ctx, int64_t orgID, const models::AlertConfiguration* config);
  void StopAllBut(const Context& ctx, const std::set<int64_t>& activeOrgs);
  /// Removes what organisations that are not active have left behind.
  void CleanupOrphanLocalOrgState(const Context& ctx, const std::set<int64_t>& activeOrgs);
  void StopAndWait();

  /// Null when there is none.
  std::shared_ptr<OrgAlertmanager> Find(int64_t orgID) const;

  const Services services;
  AlertmanagerCrypto crypto;
  const http::Client client;
  alertmanager::notify::SendTurns sendTurns;
  const log::Logger logger = log::New("ngalert.multiorg.alertmanager");
  const logging::TaggedLogger clusterLogger{logger, "component", "cluster"};
  CancelScope settling;  ///< Of the cluster.
  std::unique_ptr<alertmanager::cluster::ClusterPeer> peer;
  alertmanager::cluster::Peer* cluster = nullptr;  ///< The peer, if there are others.

  mutable std::shared_mutex mutex;
  std::map<int64_t, std::shared_ptr<OrgAlertmanager>> alertmanagers;

  /// Each asks for a synchronisation, and is set when one that began after that is over.
  tasks::Queue<std::shared_ptr<tasks::Signal>> calls{1000};
  std::atomic<bool> isRunning = false;
};

}  // namespace lumeris::ngalert::notifier
