#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "alertmanager/api/metrics/alerts.h"
#include "alertmanager/cluster/cluster_peer.h"
#include "alertmanager/dispatch/dispatcher.h"
#include "alertmanager/dispatch/turns.h"
#include "alertmanager/nflog/notification_log.h"
#include "alertmanager/notify/sending_stages.h"
#include "alertmanager/provider/alerts.h"
#include "alertmanager/silence/silences.h"
#include "alertmanager/types/marker.h"
#include "base/tasks/group.h"
#include "base/tasks/mutex.h"
#include "pkg/services/ngalert/notifier/alertmanagers.h"
#include "pkg/services/ngalert/notifier/notifierimpl/contact_points.h"
#include "pkg/services/ngalert/notifier/notifierimpl/file_store.h"

namespace lumeris::ngalert::definitions {
struct PostableUserConfig;
}
namespace lumeris::ngalert::models {
struct AlertConfiguration;
struct SaveAlertmanagerConfigurationCmd;
}  // namespace lumeris::ngalert::models

namespace lumeris::ngalert::notifier {

class Pipeline;

class OrgAlertmanager final : public Alertmanager {
 public:
  /// Restores silences and notification log. Without a configuration it only stores alerts. All that it is given
  /// outlives it.
  static Result<std::shared_ptr<OrgAlertmanager>> New(const Context& ctx, int64_t orgID, const Services& services,
                                                      const http::Client& client,
                                                      alertmanager::notify::SendTurns& sendTurns,
                                                      alertmanager::cluster::ClusterPeer& peer);
  ~OrgAlertmanager() override;

  /// Begins no notification any more, and lets those that are under way come to their end, until the context ends.
  void FinishNotifications(const Context& ctx);

  /// Ends all notifications, and saves silences and notification log a last time.
  void StopAndWait(const Context& ctx);

  /// Whether a configuration is in force.
  bool Ready() const { return Current() != nullptr; }

  /// Puts a stored configuration in force, unless it is already.
  Result<> ApplyConfig(const Context& ctx, models::AlertConfiguration row);
  /// Saves a configuration, which is ready for the database, and puts it in force, or does neither. It replaces the one
  /// with that hash; without a hash, whatever there is. Fails if a contact point can't be built, unless it `isStored`.
  Result<> SaveAndApplyConfig(const Context& ctx, const definitions::PostableUserConfig& config,
                              const std::string& replacedHash, const IsStored& isStored);
  Result<> SaveAndApplyDefaultConfig(const Context& ctx) override;

  const FileStore& Files() const { return fileStore; }

  Result<> PutAlerts(const definitions::PostableAlerts& alerts) override { return Put(alerts, false); }
  Result<> UpdateAlerts(const definitions::PostableAlerts& alerts) override;
  Result<> RestoreAlerts(const FormerAlerts& alerts) override;

  Result<std::vector<alertmanager::models::GettableAlert>> GetAlerts(const Context& ctx,
                                                                     const AlertsQuery& query) override;
  Result<std::vector<alertmanager::models::AlertGroup>> GetAlertGroups(const Context& ctx,
                                                                       const AlertsQuery& query) override;

  Result<std::vector<alertmanager::models::GettableSilence>> ListSilences(
      const Context& ctx, const std::vector<std::string>& filter) override;
  Result<alertmanager::models::GettableSilence> GetSilence(std::string_view id) override;
  Result<std::string> CreateSilence(const Context& ctx, const alertmanager::models::PostableSilence& silence) override;
  Result<> DeleteSilence(std::string_view id) override;

  definitions::GettableStatus GetStatus() override;
  std::vector<alertmanager::models::Receiver> GetReceivers() override;
  Result<TestReceiversResult> TestReceivers(const Context& ctx,
                                            const definitions::TestReceiversConfigBodyParams& params) override;

 private:
  OrgAlertmanager(int64_t orgID, const Services& services, const http::Client& client,
                  alertmanager::notify::SendTurns& sendTurns, alertmanager::cluster::ClusterPeer& peer);

  /// What outlives a restart and is shared with other instances.
  template <class State>
  struct Persistent {
    /// `Channel` is destroyed first, but a save that is under way may still find changes to send.
    ~Persistent() {
      if (Store) {
        Store->SetBroadcast([](std::string) {});
      }
    }

    std::unique_ptr<State> Store;
    std::unique_ptr<alertmanager::cluster::ClusterChannel> Channel;
  };

  Result<> Restore(const Context& ctx);
  /// `open` makes the state from a file.
  template <class State, class Open>
  Result<> Restore(const Context& ctx, Persistent<State>& state, std::string_view filename, std::string_view channel,
                   const Open& open);
  template <class State, class Open>
  Result<std::unique_ptr<State>> Read(const Context& ctx, std::string_view filename, const Open& open) const;

  Result<> Put(const definitions::PostableAlerts& alerts, bool unconfirmed);

  std::shared_ptr<Pipeline> Current() const;
  std::shared_ptr<Pipeline> Exchange(std::shared_ptr<Pipeline> next);
  /// Lets a former pipeline finish its last notifications, in a task of its own.
  void Retire(std::shared_ptr<Pipeline> former);

  /// For one who changes the configuration. Fails once the alert manager has stopped.
  Result<tasks::Mutex::Guard> Lock(const Context& ctx);
  /// Null when that configuration is in force already, as `hash` shows.
  Result<std::shared_ptr<Pipeline>> Prepare(definitions::PostableUserConfig config, const std::string& hash,
                                            const IsStored& isStored);
  void Publish(std::shared_ptr<Pipeline> next, const std::string& hash);
  Result<> SaveAndApply(const Context& ctx, const models::SaveAlertmanagerConfigurationCmd& command,
                        const IsStored& isStored);

  const int64_t orgID;
  const Services& services;
  alertmanager::notify::SendTurns& sendTurns;
  alertmanager::cluster::ClusterPeer& peer;
  const ContactPointBuilder builder;
  const FileStore fileStore;
  const log::Logger logger;

  const std::shared_ptr<prom::Registry> registry;
  prom::Registry prefixedRegistry;
  alertmanager::metrics::Alerts alertMetrics;
  alertmanager::notify::Metrics stageMetrics;
  alertmanager::dispatch::DispatcherMetrics dispatcherMetrics;
  alertmanager::dispatch::GroupTurns turns;
  alertmanager::types::Marker marker;

  Persistent<alertmanager::nflog::NotificationLog> notificationLog;
  Persistent<alertmanager::silence::Silences> silences;
  alertmanager::provider::Alerts alerts;

  tasks::Mutex applying;
  // Guarded by `applying`.
  bool stopped = false;
  std::string appliedHash;  // Of the configuration in `current`.
  std::string storedHash;   // Of the database row that was saved or applied last.
  mutable std::mutex mutex;
  std::shared_ptr<Pipeline> current;
  tasks::Group retirements;
};

}  // namespace lumeris::ngalert::notifier
