/*
 * Runs the alert manager of one organisation: it restores silences and notification log, builds a
 * `Pipeline` from each configuration and swaps it in while alerts and state stay in place. A
 * change takes the `applying` lock, then goes through `Prepare`, which may fail, and `Publish`,
 * which can't. The separate `mutex` guards only the pointer to the current pipeline, so readers
 * needn't wait for a change. Replaced pipelines finish in `retirements`, and `StopAndWait` ends
 * them before the last save.
 */
#include "pkg/services/ngalert/notifier/notifierimpl/org_alertmanager.h"

#include "base/crypto/hash.h"
#include "base/os/file.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/models/alert_configuration.h"
#include "pkg/services/ngalert/notifier/channels/template_data.h"
#include "pkg/services/ngalert/notifier/notifierimpl/load.h"
#include "pkg/services/ngalert/notifier/notifierimpl/pipeline.h"
#include "pkg/services/ngalert/notifier/notifierimpl/silence_matchers.h"
#include "pkg/services/ngalert/notifier/notifierimpl/template_files.h"
#include "pkg/services/ngalert/notifier/template_name.h"
#include "pkg/services/ngalert/store/alert_configurations.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::notifier {
namespace {

// Five days, for the notification log and the silences alike.
constexpr Duration Retention = 120h;
constexpr Duration MaintenanceInterval = 15min;
constexpr Duration AlertCollectionInterval = 30min;

constexpr std::string_view ConfigurationVersion = "v1";
constexpr std::string_view DefaultTemplateFile = "__default__.tmpl";

/// The same whether a configuration was just saved here or is read again.
Result<std::string> HashOf(const definitions::PostableUserConfig& config) {
  // Hashing the parsed document written out again makes differences in spacing vanish.
  // `storedHash` is about the raw text instead, so the two hashes can't be compared with each
  // other.
  return crypto::Md5Hex(TRY(json::Marshal(config)));
}

/// The default templates come first, so that users can define them anew whatever their file is called.
Result<alertmanager::templates::Template> ParseTemplates(const std::map<std::string, std::string>& files) {
  auto tmpl = TRY(alertmanager::templates::Template::FromGlobs({}));
  // `at` throws if the default file is absent, so `Prepare` has to add it before this call.
  TRY(tmpl.Parse(DefaultTemplateFile, files.at(std::string(DefaultTemplateFile))));
  for (const auto& [name, text] : files) {
    if (name != DefaultTemplateFile) {
      TRY(tmpl.Parse(name, text));
    }
  }
  return tmpl;
}

// For a configuration read from the database: a contact point that can't be built doesn't keep the
// rest from being applied.
bool AllAreStored(const definitions::PostableZephrinReceiver& /*contactPoint*/) {
  return true;
}

// For the default configuration, where a contact point that can't be built makes the save fail.
bool NoneIsStored(const definitions::PostableZephrinReceiver& /*contactPoint*/) {
  return false;
}

}  // namespace

Result<std::shared_ptr<OrgAlertmanager>> OrgAlertmanager::New(const Context& ctx, int64_t orgID,
                                                              const Services& services, const http::Client& client,
                                                              alertmanager::notify::SendTurns& sendTurns,
                                                              alertmanager::cluster::ClusterPeer& peer) {
  std::shared_ptr<OrgAlertmanager> created(new OrgAlertmanager(orgID, services, client, sendTurns, peer));
  // If this fails, the pointer destroys the half-restored object and the caller gets only the
  // error.
  TRY(created->Restore(ctx));
  return created;
}

OrgAlertmanager::OrgAlertmanager(int64_t orgID, const Services& services, const http::Client& client,
                                 alertmanager::notify::SendTurns& sendTurns, alertmanager::cluster::ClusterPeer& peer)
    : orgID(orgID),
      services(services),
      sendTurns(sendTurns),
      peer(peer),
      builder(services, client, orgID),
      fileStore(orgID, services.KVStore, services.Cfg.DataPath),
      logger(log::New("alertmanager").New("org", orgID)),
      registry(services.Metrics.Registries.GetOrCreateOrgRegistry(orgID)),
      prefixedRegistry(registry->WithPrefix("zephrin_alerting_")),
      alertMetrics("zephrin", prefixedRegistry),
      stageMetrics(*registry),
      dispatcherMetrics(*registry, false),
      marker(*registry),
      alerts(marker, AlertCollectionInterval, nullptr, logger, *registry, services.Clock) {}

// Members go in reverse order of declaration, so retirements and the current pipeline are gone
// before the alerts, silences, log and marker that they work with.
OrgAlertmanager::~OrgAlertmanager() = default;

template <class State, class Open>
Result<std::unique_ptr<State>> OrgAlertmanager::Read(const Context& ctx, std::string_view filename,
                                                     const Open& open) const {
  const FileStore::StateFile file = TRY(fileStore.FilepathFor(ctx, filename));
  // This tests whether there is a value, not whether it has content. An empty string also comes
  // here, and the state is opened without a file.
  if (file.Unwritten) {
    std::unique_ptr<State> state = TRY(open(""));
    TRY(state->Merge(*file.Unwritten));
    return state;
  }
  Result<std::unique_ptr<State>> state = open(file.Path);
  // For a file just written from the store, or for no file at all, the outcome of opening stands,
  // errors included.
  if (file.IsSaved || !os::Stat(file.Path)) {
    return state;
  }
  if (state) {
    // The first configuration clears the folder, so what lies there alone must be saved before.
    TRY(fileStore.Persist(ctx, filename, **state));
    return state;
  }
  // Reading the file again tells two failures apart. If the disk can't deliver it, the start
  // fails; if it can be read but not understood, the state begins empty.
  TRY(os::ReadFile(file.Path));
  logger.Warn("passing over a file that holds no saved state", "file", file.Path, "err", state.Err());
  return open("");
}

template <class State, class Open>
Result<> OrgAlertmanager::Restore(const Context& ctx, Persistent<State>& state, std::string_view filename,
                                  std::string_view channel, const Open& open) {
  state.Store = TRY(Read<State>(ctx, filename, open));
  // Before others can send changes, so that none is missed.
  state.Store->StartMaintenance(MaintenanceInterval, [this, &state, filename](const Context& task) {
    // A failed collection is only logged, so the save below still takes place.
    if (const auto collected = state.Store->GC(); !collected) {
      logger.Error("garbage collection of saved state", "state", filename, "err", collected.Err());
    }
    return fileStore.Persist(task, filename, *state.Store);
  });
  // The id in the name keeps organisations apart among the peers: for organisation 3 the silences
  // use "silences:3". The channel must exist before the next line lets changes flow into it.
  state.Channel = peer.AddState(text::Format("%s:%d", channel, orgID), *state.Store, *registry);
  state.Store->SetBroadcast([&state](std::string change) { state.Channel->Broadcast(std::move(change)); });
  return {};
}

Result<> OrgAlertmanager::Restore(const Context& ctx) {
  TRY_OR(Restore(ctx, notificationLog, NotificationLogFilename, "notificationlog",
                 [this](const std::string& file) {
                   return alertmanager::nflog::NotificationLog::New({.SnapshotFile = file, .Retention = Retention},
                                                                    logger, services.Clock);
                 }),
         errors::Format("unable to initialize the notification log component of alerting: %w", error));
  TRY_OR(Restore(ctx, silences, SilencesFilename, "silences",
                 [this](const std::string& file) {
                   return alertmanager::silence::Silences::New(
                       {.SnapshotFile = file, .Retention = Retention, .CheckMatcher = ValidateSilenceMatcher}, logger,
                       *registry, services.Clock);
                 }),
         errors::Format("unable to initialize the silencing component of alerting: %w", error));
  return {};
}

// The current pipeline stays in place here; `StopAndWait` is what takes it out.
void OrgAlertmanager::FinishNotifications(const Context& ctx) {
  if (const std::shared_ptr<Pipeline> pipeline = Current()) {
    pipeline->Dispatcher.Finish(ctx);
  }
  // The subscription has to live until the wait is over. Without it, the end of the context would
  // not cut short the retiring pipelines.
  const Subscription end = ctx.OnDone([this] { retirements.Cancel(); });
  retirements.Wait().Ignore();
}

void OrgAlertmanager::StopAndWait(const Context& ctx) {
  {
    // The background context means that stopping waits for a change under way, however long it
    // takes. Once `stopped` is set, `Lock` turns later changes away.
    const auto lock = MUST(applying.Lock(Context::Background()));
    stopped = true;
    if (const std::shared_ptr<Pipeline> last = Exchange(nullptr)) {
      last->Dispatcher.Stop();
    }
  }
  // Cancelling before waiting keeps a slow notification from holding up the stop.
  retirements.Cancel();
  if (const Result<> ended = retirements.Wait(); !ended) {
    logger.Warn("a former configuration has not ended as it should", "err", ended.Err());
  }
  // Maintenance ends last, so that the final save holds what the ending pipelines still wrote to
  // the log.
  notificationLog.Store->StopMaintenance(ctx);
  silences.Store->StopMaintenance(ctx);
}

// The copy keeps the pipeline alive for its caller even if another one replaces it meanwhile.
std::shared_ptr<Pipeline> OrgAlertmanager::Current() const {
  const std::lock_guard lock(mutex);
  return current;
}

// The former pipeline is handed out, not destroyed here, so its teardown never happens under the
// mutex.
std::shared_ptr<Pipeline> OrgAlertmanager::Exchange(std::shared_ptr<Pipeline> next) {
  const std::lock_guard lock(mutex);
  return std::exchange(current, std::move(next));
}

// No fetched hash is given, so the default replaces whatever is saved.
Result<> OrgAlertmanager::SaveAndApplyDefaultConfig(const Context& ctx) {
  return SaveAndApply(ctx,
                      {.AlertmanagerConfiguration = services.Cfg.UnifiedAlerting.DefaultConfiguration,
                       .ConfigurationVersion = std::string(ConfigurationVersion),
                       .Default = true,
                       .OrgID = orgID},
                      NoneIsStored);
}

Result<> OrgAlertmanager::SaveAndApplyConfig(const Context& ctx, const definitions::PostableUserConfig& config,
                                             const std::string& replacedHash, const IsStored& isStored) {
  std::string text =
      TRY_OR(json::Marshal(config), errors::Format("failed to serialize to the Alertmanager configuration: %w", error));
  return SaveAndApply(ctx,
                      {.AlertmanagerConfiguration = std::move(text),
                       .FetchedConfigurationHash = replacedHash,
                       .ConfigurationVersion = std::string(ConfigurationVersion),
                       .OrgID = orgID},
                      isStored);
}

Result<> OrgAlertmanager::SaveAndApply(const Context& ctx, const models::SaveAlertmanagerConfigurationCmd& command,
                                       const IsStored& isStored) {
  const auto lock = TRY(Lock(ctx));
  // Parsing the text that will be stored gives the same document, and so the same hash, as a later
  // read of that row.
  definitions::PostableUserConfig config = TRY(Load(command.AlertmanagerConfiguration));
  const std::string hash = TRY(HashOf(config));
  // All that can fail or takes its time comes before the transaction, and what can't be taken back after it.
  std::shared_ptr<Pipeline> next = TRY(Prepare(std::move(config), hash, isStored));
  // With a hash, the row is replaced only if it is still the one the caller saw. If saving fails,
  // `next` is dropped unstarted and the pipeline in force carries on.
  TRY(command.FetchedConfigurationHash.empty()
          ? services.Configurations.SaveAlertmanagerConfigurationWithCallback(ctx, command, {})
          : services.Configurations.UpdateAlertmanagerConfiguration(ctx, command));
  // `next` is null if the content is unchanged. The row was saved all the same, so `storedHash`
  // has to follow it.
  Publish(std::move(next), hash);
  storedHash = crypto::Md5Hex(command.AlertmanagerConfiguration);
  return {};
}

Result<> OrgAlertmanager::ApplyConfig(const Context& ctx, models::AlertConfiguration row) {
  const auto lock = TRY(Lock(ctx));
  // Suppose a caller read row A, and B was then saved here. A's hash differs from `storedHash`, so
  // the latest row, B, is fetched and A isn't put back in force. Before the first save or apply
  // there is nothing to compare, and the given row is used.
  if (!storedHash.empty() && row.ConfigurationHash != storedHash) {
    // The row is newer than what was saved here last, or else older, if the caller read it before that was saved.
    row = TRY(services.Configurations.GetLatestAlertmanagerConfiguration(ctx, orgID));
  }
  definitions::PostableUserConfig config =
      TRY_OR(Load(row.AlertmanagerConfiguration), errors::Format("failed to parse Alertmanager config: %w", error));
  const std::string hash = TRY(HashOf(config));
  Publish(TRY_OR(Prepare(std::move(config), hash, AllAreStored),
                 errors::Format("unable to apply configuration: %w", error)),
          hash);
  // Reached only on success, so a configuration that failed to apply leaves the old hash.
  storedHash = row.ConfigurationHash;
  return {};
}

Result<tasks::Mutex::Guard> OrgAlertmanager::Lock(const Context& ctx) {
  tasks::Mutex::Guard lock = TRY(applying.Lock(ctx));
  // Checked after the lock is held, since `StopAndWait` sets the flag under the same lock. The
  // returned guard keeps the lock for as long as the caller holds it.
  if (stopped) {
    return ErrOrgAlertmanagerMissing;
  }
  return lock;
}

Result<std::shared_ptr<Pipeline>> OrgAlertmanager::Prepare(definitions::PostableUserConfig config,
                                                           const std::string& hash, const IsStored& isStored) {
  for (const auto& [name, text] : config.TemplateFiles) {
    TRY(CheckTemplateName(name));
  }
  // The names are checked before this, so a bad one is reported even for an unchanged
  // configuration.
  if (hash == appliedHash) {
    logger.Debug("neither config nor template have changed, skipping configuration sync.");
    return nullptr;
  }
  // Added after the caller took the hash, so a change to the default text doesn't alter it. An
  // entry of the same name in the configuration is overwritten.
  config.TemplateFiles[std::string(DefaultTemplateFile)] = channels::DefaultTemplateText();
  auto tmpl = TRY(ParseTemplates(config.TemplateFiles));
  tmpl.ExternalURL = TRY(url::Parse(services.Cfg.AppURL));
  for (const alertmanager::config::MuteTimeInterval& timing : config.AlertmanagerConfig.MuteTimeIntervals) {
    for (const std::string& zone : timing.UnknownZones()) {
      logger.Error("the mute timing mutes nothing in a time zone that this machine doesn't know", "muteTiming",
                   timing.Name, "zone", zone);
    }
  }
  // Receivers and pipeline share this one environment, and with it the same parsed templates.
  const std::shared_ptr<const channels::Environment> environment = builder.EnvironmentWith(std::move(tmpl));
  Pipeline::Receivers receivers = TRY_OR(builder.BuildAll(config.AlertmanagerConfig.Receivers, environment, isStored),
                                         errors::Format("failed to build integration map: %w", error));
  // The stores and metrics belong to the alert manager, so alerts and silences carry over to the
  // new pipeline. It isn't started yet and can still be thrown away.
  return std::make_shared<Pipeline>(Pipeline::Environment{.Alerts = alerts,
                                                          .Marker = marker,
                                                          .Silences = *silences.Store,
                                                          .NotificationLog = *notificationLog.Store,
                                                          .Peer = peer,
                                                          .PeerTimeout = services.Cfg.UnifiedAlerting.HAPeerTimeout,
                                                          .Turns = turns,
                                                          .SendTurns = sendTurns,
                                                          .StageMetrics = stageMetrics,
                                                          .DispatcherMetrics = dispatcherMetrics,
                                                          .Logger = logger,
                                                          .Clock = services.Clock},
                                    std::move(config), environment, std::move(receivers));
}

void OrgAlertmanager::Publish(std::shared_ptr<Pipeline> next, const std::string& hash) {
  if (next == nullptr) {
    return;
  }
  // The former dispatcher is closed before the next one starts, and `current` changes only after
  // that start, so readers never get a pipeline that isn't running.
  if (const std::shared_ptr<Pipeline> former = Current()) {
    former->Dispatcher.Close();
  }
  next->Dispatcher.Start();
  // Null for the first configuration, when there is nothing to retire.
  if (std::shared_ptr<Pipeline> former = Exchange(std::move(next))) {
    Retire(std::move(former));
  }
  appliedHash = hash;

  // The server never reads these files, so a disk that refuses them holds up no notification.
  if (const Result<> written = PersistTemplates(Current()->Config.TemplateFiles, fileStore.WorkingDirPath());
      !written) {
    logger.Error("can't write the template files", "err", written.Err());
  }
}

void OrgAlertmanager::Retire(std::shared_ptr<Pipeline> former) {
  retirements.Start([former = std::move(former)](const Context& ctx) mutable {
    former->Dispatcher.Finish(ctx);
    // Releases the task's hold on the pipeline before the task ends, so that waiting for
    // `retirements` covers this too. The lambda is mutable for this reset.
    former.reset();
    return Result<>();
  });
}

}  // namespace lumeris::ngalert::notifier
