/*
 * Turns a directory of configuration files into file readers and sets them walking.
 * `Provisioner::New` parses the files, fills in defaults and parts the readers: those whose
 * organisation is missing stay idle, the others walk. `CleanUpOrphanedDashboards` names both kinds
 * to the service, `Provision` walks once in order, and `PollChanges` repeats each walk on a timer
 * of its own. The lists of readers are filled in `New` and not changed by the other methods.
 */
#include "pkg/services/provisioning/dashboards/dashboards.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/os/error.h"
#include "base/text/path.h"
#include "base/time/duration_text.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/utils/orgs.h"
#include "pkg/services/provisioning/utils/passed_over.h"

namespace lumeris::provisioning::dashboards {
namespace {

constexpr int64_t DefaultUpdateIntervalSeconds = 10;
constexpr Duration DuplicateCheckInterval = 30s;

/// The providers of one file.
Result<std::vector<Config>> ReadProviders(const std::string& path, const log::Logger& logger) {
  Configs file = TRY(ParseConfigs(TRY(utils::ReadRegularFile(path)).Content));
  if (file.IsDeprecated) {
    logger.Warn("[Deprecated] the dashboard provisioning config is outdated. please upgrade", "filename", path);
  }
  // `file` is a local, but its member isn't moved from implicitly; without `std::move` the vector
  // would be copied.
  return std::move(file.Providers);
}

/// Nothing when the directory can't be listed.
Result<std::optional<std::vector<Config>>> ReadConfig(const Context& ctx, std::string_view directory,
                                                      sqlstore::Store& store, const log::Logger& logger,
                                                      utils::PassedOver& passedOver) {
  const Result<std::vector<std::string>> paths = utils::ConfigFiles(directory);
  if (!paths) {
    logger.Error("can't read dashboard provisioning files from directory", "path", directory, "error", paths.Err());
    // This differs from an empty list: `New` then leaves `knowsAllReaders` false, so that no
    // dashboard is taken for an orphan.
    return std::nullopt;
  }
  std::vector<Config> providers;
  for (const std::string& path : *paths) {
    std::ranges::move(
        TRY_OR(ReadProviders(path, logger),
               errors::Format("could not parse provisioning config file: %s error: %v", path::Base(path), error)),
        std::back_inserter(providers));
  }
  std::map<std::string, int> folderUIDs;
  for (Config& provider : providers) {
    // Here 0 still means that no organisation was given. This must come before the check below,
    // after which 0 means a missing one.
    provider.OrgID = provider.OrgID == 0 ? 1 : provider.OrgID;
    if (const Result<> found = utils::CheckOrgExists(ctx, store, provider.OrgID); !found) {
      // What `Note` hands back as a failure ends the reading. Otherwise the provider stays in the
      // list with organisation 0, and the next one has its turn.
      TRY(passedOver.Note(
          errors::Format("failed to provision dashboards with %q reader: %w", provider.Name, found.Err())));
      provider.OrgID = 0;
    }
    provider.Type = provider.Type.empty() ? "file" : provider.Type;
    if (provider.UpdateIntervalSeconds <= 0) {
      provider.UpdateIntervalSeconds = DefaultUpdateIntervalSeconds;
    }
    // Comparing with 2 logs a uid once, at its second use, however many providers share it.
    if (!provider.FolderUID.empty() && ++folderUIDs[provider.FolderUID] == 2) {
      logger.Error("the same folder UID is used more than once", "folderUid", provider.FolderUID);
    }
  }
  return providers;
}

Result<std::vector<std::unique_ptr<FileReader>>> GetFileReaders(const std::vector<Config>& providers,
                                                                const Services& services) {
  std::vector<std::unique_ptr<FileReader>> readers;
  for (const Config& provider : providers) {
    if (provider.Type != "file") {
      // One provider of another type fails the whole call, so no reader is made for the rest
      // either.
      return errors::Format("type %s is not supported", provider.Type);
    }
    readers.push_back(TRY_OR(FileReader::New(provider, services),
                             errors::Format("failed to create file reader for config %v: %w", provider.Name, error)));
  }
  for (const std::unique_ptr<FileReader>& reader : readers) {
    for (const std::unique_ptr<FileReader>& other : readers) {
      // An idle reader counts for all others, as its true organisation is unknown. With
      // organisations 1, 1 and 0, the first two respect each other and the third, while the third
      // respects neither.
      if (reader != other && (reader->Cfg.OrgID == other->Cfg.OrgID || other->Cfg.OrgID == 0)) {
        reader->Respect(*other);
      }
    }
  }
  return readers;
}

}  // namespace

Result<std::unique_ptr<Provisioner>> Provisioner::New(const Context& ctx, std::string_view directory,
                                                      const Services& services) {
  // The constructor is private, so `std::make_unique` couldn't call it.
  std::unique_ptr<Provisioner> provisioner(new Provisioner(services));
  const auto providers =
      TRY_OR(ReadConfig(ctx, directory, services.Store, provisioner->logger, provisioner->passedOver),
             errors::Format("Failed to read dashboards config: %w", error));
  if (providers) {
    provisioner->knowsAllReaders = true;
    for (std::unique_ptr<FileReader>& reader :
         TRY_OR(GetFileReaders(*providers, services), errors::Format("Failed to initialize file readers: %w", error))) {
      (reader->Cfg.OrgID == 0 ? provisioner->idleReaders : provisioner->fileReaders).push_back(std::move(reader));
    }
  }
  return provisioner;
}

void Provisioner::CleanUpOrphanedDashboards(const Context& ctx) const {
  if (!knowsAllReaders) {
    return;
  }
  std::vector<lumeris::dashboards::DashboardReader> readers;
  // Idle providers are still configured. Were they left out, their dashboards would look like
  // those of providers that are gone.
  for (const auto* list : {&fileReaders, &idleReaders}) {
    for (const std::unique_ptr<FileReader>& reader : *list) {
      const Config& provider = reader->Cfg;
      readers.push_back({.Name = provider.Name, .OrgId = provider.OrgID, .DisableDeletion = provider.DisableDeletion});
    }
  }
  if (const Result<> done = services.Provisioned.DeleteOrphanedProvisionedDashboards(ctx, readers); !done) {
    logger.Warn("Failed to delete orphaned provisioned dashboards", "err", done.Err());
  }
}

Result<> Provisioner::Provision(const Context& ctx) {
  for (const std::unique_ptr<FileReader>& reader : fileReaders) {
    const std::string& name = reader->Cfg.Name;
    const Result<> walked = reader->WalkDisk(ctx);
    if (walked.Is(os::ErrNotExist)) {
      logger.Warn("Failed to provision config", "name", name, "error", walked.Err());
      // This counts as success, and it skips the readers that follow and the check for duplicates
      // as well.
      return {};
    }
    if (!walked) {
      TRY(passedOver.Note(errors::Format("failed to provision config %v: %w", name, walked.Err())));
    }
  }
  duplicateValidator.Validate();
  return {};
}

void Provisioner::PollChanges(const Context& ctx) {
  for (const std::unique_ptr<FileReader>& reader : fileReaders) {
    // The capture binds to the reader itself, which stays where it is on the heap, not to the loop
    // variable. An error after the context has ended is only the walk being broken off, so it
    // isn't logged.
    const auto walk = [this, &reader = *reader](const Context& running) {
      if (const Result<> walked = reader.WalkDisk(running); !walked && !running.IsDone()) {
        logger.Error("failed to search for dashboards", "name", reader.Cfg.Name, "error", walked.Err());
      }
    };
    // A `Task` captures its own address, so it is built in place in a list, whose elements don't
    // move.
    polling.emplace_back(services.Clock, SpanOf(reader->Cfg.UpdateIntervalSeconds, 1s), walk, ctx);
  }
  polling.emplace_back(
      services.Clock, DuplicateCheckInterval, [this](const Context&) { duplicateValidator.Validate(); }, ctx);
}

void Provisioner::StopPolling() {
  for (Task& task : polling) {
    // All are cancelled before the first is destroyed, so that none goes on being woken while
    // another is torn down.
    task.Sleeper.Cancel();
  }
  polling.clear();
}

bool Provisioner::GetAllowUIUpdatesFromConfig(std::string_view name) const {
  const FileReader* reader = Find(name);
  return reader != nullptr && reader->Cfg.AllowUIUpdates;
}

std::string Provisioner::GetProvisionerResolvedPath(std::string_view name) const {
  const FileReader* reader = Find(name);
  return reader != nullptr ? reader->ResolvedPath() : "";
}

// Names are unique within one file only, so the first match in reading order wins. Idle readers
// aren't searched: their names count as unknown.
const FileReader* Provisioner::Find(std::string_view name) const {
  const auto found =
      std::ranges::find(fileReaders, name, [](const auto& reader) -> std::string_view { return reader->Cfg.Name; });
  return found != fileReaders.end() ? found->get() : nullptr;
}

}  // namespace lumeris::provisioning::dashboards
