#include "pkg/services/ngalert/notifier/notifierimpl/registry.h"

#include <algorithm>

#include "alertmanager/cluster/peer.h"
#include "base/crypto/hash.h"
#include "base/os/file.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/services/ngalert/definitions/alertmanager_config.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/notifier/channels/sending.h"
#include "pkg/services/ngalert/notifier/notifierimpl/org_alertmanager.h"
#include "pkg/services/ngalert/store/alert_configurations.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::notifier {
namespace {

using alertmanager::cluster::Peer;

/// An instance without others.
class NilPeer final : public alertmanager::cluster::ClusterPeer {
 public:
  bool Ready() const override { return true; }
  void WaitReady(const Context& /*ctx*/, tasks::Then then) const override { then({}); }
  int Position() const override { return 0; }
  std::unique_ptr<alertmanager::cluster::ClusterChannel> AddState(std::string_view /*key*/,
                                                                  alertmanager::cluster::State& /*state*/,
                                                                  prom::Registry& /*registry*/) override {
    return std::make_unique<NilChannel>();
  }

 private:
  class NilChannel final : public alertmanager::cluster::ClusterChannel {
   public:
    void Broadcast(std::string /*change*/) override {}
  };
};

/// For notifications that are under way when the server stops. One that is cut off may have arrived, and would be sent
/// again after the restart.
constexpr Duration GracePeriod = 4s;

/// For saving the states of the alert managers when all notifications have ended, and then for leaving the cluster.
constexpr Duration FarewellTimeout = 10s;

/// How long `SyncNow` waits at most.
constexpr Duration SyncTimeout = 2s;

// Of the cluster.
constexpr Duration ReconnectInterval = 10s;
constexpr Duration ReconnectTimeout = 6h;
constexpr Duration SettleInterval = 2s;

Result<std::unique_ptr<Peer>> JoinCluster(const Services& services, const logging::Logger& logger) {
  const setting::UnifiedAlertingSettings& settings = services.Cfg.UnifiedAlerting;
  auto peer = TRY_OR(Peer::Create({}, logger, services.Clock, services.Metrics.Registerer,
                                  {.BindAddr = settings.HAListenAddr,
                                   .AdvertiseAddr = settings.HAAdvertiseAddr,
                                   .KnownPeers = settings.HAPeers,
                                   .Key = crypto::Hmac(crypto::Algorithm::Sha256, services.Cfg.SecretKey, "gossip"),
                                   .WaitIfEmpty = true,
                                   .AllowPublicAddress = true,
                                   .PushPullInterval = settings.HAPushPullInterval,
                                   .GossipInterval = settings.HAGossipInterval}),
                     errors::Format("unable to initialize gossip mesh: %w", error));
  if (const Result<> joined = peer->Join({}, ReconnectInterval, ReconnectTimeout); !joined) {
    logger.Error("unable to join gossip mesh while initializing cluster for high availability mode", "err",
                 joined.Err());
  }
  return peer;
}

}  // namespace

Result<std::unique_ptr<Registry>> Registry::New(const Services& services) {
  std::unique_ptr<Registry> registry(new Registry(services));
  if (!services.Cfg.UnifiedAlerting.HAPeers.empty()) {
    auto peer = TRY(JoinCluster(services, registry->clusterLogger));
    registry->settling = Context::Background().WithTimeout(SettleTimeout);
    peer->Settle(registry->settling, SettleInterval);
    registry->cluster = peer.get();
    registry->peer = std::move(peer);
  }
  return registry;
}

Registry::Registry(const Services& services)
    : services(services),
      crypto(services.Secrets, services.Configurations),
      client(channels::NewClient()),
      peer(std::make_unique<NilPeer>()) {}

Registry::~Registry() = default;

Result<> Registry::Run(const Context& ctx) {
  isRunning = true;
  logger.Info("starting MultiOrg Alertmanager");
  tasks::Timer poll(services.Clock, [this] { calls.Offer(std::make_shared<tasks::Signal>()); });
  // The first time at once: whoever has made an organisation before this could not ask for it.
  for (Result<> going = ctx.Check(); going; going = tasks::WaitForAny(ctx, {&calls}).Status()) {
    std::vector<std::shared_ptr<tasks::Signal>> waiting;
    while (const auto call = calls.Poll()) {
      waiting.push_back(*call);
    }
    if (const Result<> synchronised = LoadAndSyncAlertmanagersForOrgs(ctx); !synchronised) {
      logger.Error("error while synchronizing Alertmanager orgs", "err", synchronised.Err());
    }
    for (const std::shared_ptr<tasks::Signal>& over : waiting) {
      over->Set();
    }
    poll.Set(services.Cfg.UnifiedAlerting.AlertmanagerConfigPollInterval);
  }
  isRunning = false;
  StopAndWait();
  return {};
}

void Registry::SyncNow(const Context& ctx) {
  const auto over = std::make_shared<tasks::Signal>();
  if (isRunning && calls.Offer(over)) {
    over->Wait(ctx.WithTimeout(SyncTimeout)).Ignore();
  }
}

int Registry::Position() const {
  return peer->Position();
}

Result<> Registry::LoadAndSyncAlertmanagersForOrgs(const Context& ctx) {
  logger.Debug("synchronizing Alertmanagers for orgs");
  const std::vector<int64_t> orgIDs = TRY(services.Orgs.GetOrgs(ctx));
  services.Metrics.DiscoveredConfigurations.Set(double(orgIDs.size()));
  SyncAlertmanagersForOrgs(ctx, orgIDs);
  logger.Debug("done synchronizing Alertmanagers for orgs");
  return {};
}

void Registry::SyncAlertmanagersForOrgs(const Context& ctx, std::vector<int64_t> orgIDs) {
  const auto rows = services.Configurations.GetAllLatestAlertmanagerConfiguration(ctx);
  if (!rows) {
    logger.Error("failed to load Alertmanager configurations", "err", rows.Err());
    return;
  }
  std::map<int64_t, const models::AlertConfiguration*> configs;
  for (const models::AlertConfiguration& row : *rows) {
    configs[row.OrgID] = &row;
  }

  // New ones first: somebody may be waiting for them.
  std::ranges::stable_partition(orgIDs, [this](int64_t orgID) { return Find(orgID) == nullptr; });
  std::set<int64_t> activeOrgs;
  for (const int64_t orgID : orgIDs) {
    if (ctx.IsDone()) {
      return;
    }
    if (services.Cfg.UnifiedAlerting.DisabledOrgs.contains(orgID)) {
      logger.Debug("skipping syncing Alertmanger for disabled org", "org", orgID);
      continue;
    }
    activeOrgs.insert(orgID);
    Sync(ctx, orgID, configs[orgID]);
  }
  StopAllBut(ctx, activeOrgs);
  CleanupOrphanLocalOrgState(ctx, activeOrgs);
}

void Registry::Sync(const Context& ctx, int64_t orgID, const models::AlertConfiguration* config) {
  std::shared_ptr<OrgAlertmanager> alertmanager = Find(orgID);
  const bool isNew = alertmanager == nullptr;
  if (isNew) {
    Result<std::shared_ptr<OrgAlertmanager>> created =
        OrgAlertmanager::New(ctx, orgID, services, client, sendTurns, *peer);
    if (!created) {
      logger.Error("unable to create Alertmanager for org", "org", orgID, "err", created.Err());
      services.Metrics.Registries.RemoveOrgRegistry(orgID);
      return;
    }
    alertmanager = std::move(*created);
    const std::lock_guard lock(mutex);
    alertmanagers[orgID] = alertmanager;
  }
  if (config != nullptr) {
    if (const Result<> applied = alertmanager->ApplyConfig(ctx, *config); !applied) {
      logger.Error("failed to apply Alertmanager config for org", "org", orgID, "id", config->ID, "err", applied.Err());
    }
    return;
  }
  if (!isNew) {
    logger.Warn("Alertmanager exists for org but the configuration is gone. Applying the default configuration", "org",
                orgID);
  }
  if (const Result<> applied = alertmanager->SaveAndApplyDefaultConfig(ctx); !applied) {
    logger.Error("failed to apply the default Alertmanager configuration", "org", orgID, "err", applied.Err());
  }
}

void Registry::StopAllBut(const Context& ctx, const std::set<int64_t>& activeOrgs) {
  std::vector<std::pair<int64_t, std::shared_ptr<OrgAlertmanager>>> gone;
  {
    const std::lock_guard lock(mutex);
    for (const auto& entry : alertmanagers) {
      if (!activeOrgs.contains(entry.first)) {
        gone.push_back(entry);
      }
    }
    for (const auto& [orgID, alertmanager] : gone) {
      alertmanagers.erase(orgID);
      services.Metrics.Registries.RemoveOrgRegistry(orgID);
    }
    services.Metrics.ActiveConfigurations.Set(double(alertmanagers.size()));
  }
  for (const auto& [orgID, alertmanager] : gone) {
    logger.Info("stopping Alertmanager", "org", orgID);
    alertmanager->StopAndWait(ctx);
    logger.Info("stopped Alertmanager", "org", orgID);
    alertmanager->Files().CleanUp();
  }
}

void Registry::CleanupOrphanLocalOrgState(const Context& ctx, const std::set<int64_t>& activeOrgs) {
  const std::string folder = WorkingDirsPath(services.Cfg.DataPath);
  const Result<std::vector<os::FileInfo>> entries = os::ReadDirectory(folder);
  if (!entries) {
    // Without the folder, this server may never have had an alert manager, and what is saved is that of other servers.
    logger.Error("failed to list local working directory", "dir", folder, "err", entries.Err());
    return;
  }
  for (const os::FileInfo& entry : *entries) {
    if (!entry.IsDirectory()) {
      logger.Warn("ignoring unexpected file while scanning local working directory", "filename",
                  path::Join(folder, entry.Name));
      continue;
    }
    const Result<int64_t> orgID = text::ParseInt(entry.Name);
    if (!orgID) {
      logger.Error("unable to parse orgID from directory name", "name", entry.Name, "err", orgID.Err());
    } else if (!activeOrgs.contains(*orgID)) {
      logger.Info("found orphan organization directory", "orgID", *orgID);
      FileStore(*orgID, services.KVStore, services.Cfg.DataPath).CleanUp();
    }
  }

  for (const std::string_view name : {NotificationLogFilename, SilencesFilename}) {
    const auto keys = services.KVStore.Keys(ctx, kvstore::AllOrganizations, KVNamespace, name);
    if (!keys) {
      logger.Error("failed to fetch items from kvstore", "err", keys.Err(), "namespace", KVNamespace, "key", name);
      continue;
    }
    for (const kvstore::Key& key : *keys) {
      if (activeOrgs.contains(key.OrgId)) {
        continue;
      }
      if (const Result<> deleted = services.KVStore.Del(ctx, key.OrgId, key.Namespace, key.Key); !deleted) {
        logger.Error("failed to delete item from kvstore", "err", deleted.Err(), "orgID", key.OrgId, "namespace",
                     KVNamespace, "key", key.Key);
      }
    }
  }
}

void Registry::StopAndWait() {
  const auto all = [this] {
    const std::shared_lock lock(mutex);
    return alertmanagers;
  }();
  const CancelScope grace = Context::Background().WithTimeout(GracePeriod);
  for (const auto& [orgID, alertmanager] : all) {
    alertmanager->FinishNotifications(grace);
  }
  const CancelScope farewell = Context::Background().WithTimeout(FarewellTimeout);
  for (const auto& [orgID, alertmanager] : all) {
    alertmanager->StopAndWait(farewell);
  }
  if (cluster != nullptr) {
    settling.Cancel();
    if (const Result<> left = cluster->Leave({}, FarewellTimeout); !left) {
      logger.Warn("unable to leave the gossip mesh", "err", left.Err());
    }
  }
}

std::shared_ptr<OrgAlertmanager> Registry::Find(int64_t orgID) const {
  const std::shared_lock lock(mutex);
  const auto found = alertmanagers.find(orgID);
  return found != alertmanagers.end() ? found->second : nullptr;
}

Result<std::shared_ptr<Alertmanager>> Registry::AlertmanagerFor(int64_t orgID) {
  std::shared_ptr<OrgAlertmanager> found = Find(orgID);
  if (found == nullptr) {
    return ErrOrgAlertmanagerMissing;
  }
  if (!found->Ready()) {
    return ErrOrgAlertmanagerNotReady;
  }
  return std::shared_ptr<Alertmanager>(std::move(found));
}

Result<std::shared_ptr<Alertmanager>> Registry::IntakeFor(int64_t orgID) {
  std::shared_ptr<OrgAlertmanager> found = Find(orgID);
  if (found == nullptr) {
    return ErrOrgAlertmanagerMissing;
  }
  return std::shared_ptr<Alertmanager>(std::move(found));
}

}  // namespace lumeris::ngalert::notifier
