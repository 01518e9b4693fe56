#include "pkg/services/provisioning/datasources/datasources.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/crypto/hash.h"
#include "base/text/unicode.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/provisioning/datasources/config.h"
#include "pkg/services/provisioning/utils/conflicts.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/utils/orgs.h"
#include "pkg/services/provisioning/utils/passed_over.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/util/shortid.h"

namespace lumeris::provisioning::datasources {
namespace {

using lumeris::datasources::AddDataSourceCommand;
using lumeris::datasources::DataSource;
using lumeris::datasources::DataSourceNameExistsError;
using lumeris::datasources::DataSourceNotFoundError;
using lumeris::datasources::DataSourceOldVersionError;
using lumeris::datasources::DataSourceUidExistsError;
using lumeris::datasources::GetDataSourceQuery;
using lumeris::datasources::UpdateDataSourceCommand;

constexpr std::string_view AccessProxy = "proxy";
constexpr std::string_view AccessDirect = "direct";

/// "P" and 16 hexadecimal digits.
std::string SafeUIDFromName(std::string_view name) {
  return text::ToUpper("p" + crypto::Sha256Hex(name).substr(0, 16));
}

/// What the commands that add and update a data source set alike.
template <class Command>
Command CommandOf(const UpsertDataSourceFromConfig& entry) {
  Command command;
  command.OrgId = entry.OrgID;
  command.Name = entry.Name;
  command.Type = entry.Type;
  command.Access = lumeris::datasources::DsAccess(entry.Access);
  command.Url = entry.URL;
  command.User = entry.User;
  command.Database = entry.Database;
  command.BasicAuth = entry.BasicAuth;
  command.BasicAuthUser = entry.BasicAuthUser;
  command.WithCredentials = entry.WithCredentials;
  command.IsDefault = entry.IsDefault;
  command.JsonData = entry.JSONData.IsNull() ? simplejson::New() : simplejson::NewFromAny(entry.JSONData);
  command.SecureJsonData = entry.SecureJSONData;
  command.ReadOnly = !entry.Editable;
  command.Uid = entry.UID;
  return command;
}

Result<correlations::CreateCorrelationCommand> MakeCreateCorrelationCommand(const json::Value& correlation,
                                                                            std::string_view sourceUID, int64_t orgID) {
  const auto textOf = [&](std::string_view key) { return std::string(correlation[key].AsString().value_or("")); };
  if (!correlation["targetUID"].IsString()) {
    return errors::New("correlation missing targetUID");
  }
  return correlations::CreateCorrelationCommand{.TargetUID = textOf("targetUID"),
                                                .Label = textOf("label"),
                                                .Description = textOf("description"),
                                                .SourceUID = std::string(sourceUID),
                                                .OrgId = orgID,
                                                .SkipReadOnlyCheck = true};
}

/// All that a file says of the correlations of one data source.
struct Outgoing {
  std::string SourceUID;
  std::string Name;
  std::vector<correlations::CreateCorrelationCommand> Commands;
  std::string Path;  ///< Of the file.
};

/// By organisation, the uids that later files have taken from data sources. Each leads to the new one, or to "" if the
/// data source was deleted.
using FormerUIDs = std::map<std::pair<int64_t, std::string>, std::string>;

/// What all files say of correlations.
struct Links {
  /// By the uids of the data sources. What a later file says of one replaces what an earlier file says.
  std::map<std::string, Outgoing> BySource;
  FormerUIDs Former;
};

class DatasourceProvisioner {
 public:
  explicit DatasourceProvisioner(const Services& services) : services(services) {}

  Result<> ApplyChanges(const Context& ctx, std::string_view directory) const {
    std::vector<Configs> files = TRY(ReadConfig(directory));
    utils::PassedOver passedOver;
    TRY(ValidateDefaultUniqueness(ctx, files, passedOver));
    Links links;
    Result<> applied;
    for (auto file = files.begin(); applied && file != files.end(); ++file) {
      applied = Apply(ctx, *file, files, links);
    }
    // Also after a failure: files that delete what they make anew have deleted its correlations, too.
    const Result<> linked = ApplyLinks(ctx, files, links, passedOver);
    TRY(applied);
    TRY(linked);
    return passedOver.Outcome();
  }

 private:
  Result<std::vector<Configs>> ReadConfig(std::string_view directory) const {
    std::vector<Configs> files;
    const Result<std::vector<std::string>> paths = utils::ConfigFiles(directory);
    if (!paths) {
      logger.Error("can't read datasource provisioning files from directory", "path", directory, "error", paths.Err());
      return files;
    }
    for (const std::string& path : *paths) {
      const utils::File file = TRY(utils::ReadRegularFile(path));
      files.push_back(TRY_OR(ParseDatasourceConfig(file.Content), errors::Format("%s: %w", path, error)));
      files.back().Path = path;
      if (files.back().APIVersion < 1) {
        logger.Warn("[Deprecated] the datasource provisioning config is outdated. please upgrade", "filename", path);
      }
    }
    return files;
  }

  /// Also fills in the default organisation and access, and 0 for an organisation that doesn't exist.
  Result<> ValidateDefaultUniqueness(const Context& ctx, std::vector<Configs>& files,
                                     utils::PassedOver& passedOver) const {
    std::set<int64_t> orgsWithDefault;
    for (Configs& file : files) {
      for (UpsertDataSourceFromConfig& entry : file.Datasources) {
        entry.OrgID = entry.OrgID == 0 ? 1 : entry.OrgID;
        if (entry.IsDefault && !orgsWithDefault.insert(entry.OrgID).second) {
          return utils::InEntry(
              file.Path, entry.Name,
              errors::New(
                  "datasource.yaml config is invalid. Only one datasource per organization can be marked as default"));
        }
        if (const Result<> valid = ValidateAccessAndOrgID(ctx, entry); !valid) {
          TRY(passedOver.Note(
              errors::Format("%s: failed to provision %q data source: %w", file.Path, entry.Name, valid.Err())));
          entry.OrgID = 0;
        }
      }
      for (DeleteDatasourceConfig& entry : file.DeleteDatasources) {
        entry.OrgID = entry.OrgID == 0 ? 1 : entry.OrgID;
      }
    }
    return {};
  }

  Result<> ValidateAccessAndOrgID(const Context& ctx, UpsertDataSourceFromConfig& entry) const {
    TRY(utils::CheckOrgExists(ctx, services.Store, entry.OrgID));
    if (entry.Access != AccessProxy && entry.Access != AccessDirect) {
      if (!entry.Access.empty()) {
        logger.Warn("invalid access value, will use 'proxy' instead", "value", entry.Access);
      }
      entry.Access = AccessProxy;
    }
    return {};
  }

  Result<> Apply(const Context& ctx, const Configs& file, const std::vector<Configs>& files, Links& ofRun) const {
    TRY(DeleteDatasources(ctx, file, ofRun));
    std::vector<Outgoing> links;
    for (const UpsertDataSourceFromConfig& entry : file.Datasources) {
      if (entry.OrgID == 0) {
        continue;
      }
      std::optional<DataSource> stored;
      const auto upsert = [&]() -> Result<> {
        stored = TRY(FindStored(ctx, entry, files));
        return stored ? Update(ctx, entry, *stored, links) : Insert(ctx, entry, links);
      };
      const auto isConflict = [&](const Error& error) {
        // Another data source may have the uid for good. If a server has just added this one, its name exists too.
        if (error.Is(DataSourceUidExistsError)) {
          return !stored && services.DataSources.GetDataSource(ctx, {.Name = entry.Name, .OrgId = entry.OrgID}).Ok();
        }
        return error.Is(DataSourceNameExistsError) || error.Is(DataSourceNotFoundError) ||
               error.Is(DataSourceOldVersionError);
      };
      TRY_OR(utils::ApplyDespiteConflicts(ctx, upsert, isConflict), utils::InEntry(file.Path, entry.Name, error));
      const std::string uid = !entry.UID.empty() ? entry.UID : stored ? stored->Uid : SafeUIDFromName(entry.Name);
      if (stored) {
        ofRun.Former[{entry.OrgID, stored->Uid}] = uid;
      }
      ofRun.Former.erase({entry.OrgID, uid});
    }
    for (Outgoing& outgoing : links) {
      outgoing.Path = file.Path;
      for (const correlations::CreateCorrelationCommand& command : outgoing.Commands) {
        // A target that is gone by now is this file's mistake: only later files' changes are followed.
        ofRun.Former.erase({command.OrgId, command.TargetUID});
      }
      ofRun.BySource[outgoing.SourceUID] = std::move(outgoing);
    }
    return {};
  }

  /// Comes last, when every data source exists to which correlations may lead.
  Result<> ApplyLinks(const Context& ctx, const std::vector<Configs>& files, Links& links,
                      utils::PassedOver& passedOver) const {
    // Another server may have deleted what a file deletes and makes anew.
    const bool mayComeBack =
        std::ranges::any_of(files, [](const Configs& file) { return !file.DeleteDatasources.empty(); });
    utils::Conflicts conflicts;  // One for all, so that the run waits ten seconds at most.
    for (auto& [uid, outgoing] : links.BySource) {
      FollowTargets(links.Former, outgoing.Commands);
      Result<> replaced;
      do {
        replaced = ReplaceCorrelations(ctx, outgoing);
      } while (mayComeBack && replaced.Is(correlations::ErrTargetDataSourceDoesNotExists) && TRY(conflicts.Pause(ctx)));
      // A later file may have deleted the source, or given it another uid. And a server that is making it anew makes
      // its correlations, too.
      if (!replaced && !replaced.Is(correlations::ErrSourceDataSourceDoesNotExists)) {
        TRY(passedOver.Note(utils::InEntry(outgoing.Path, outgoing.Name, replaced.Err())));
      }
    }
    return {};
  }

  /// Like stored correlations, these follow a target to its new uid, and are dropped with one that was deleted.
  static void FollowTargets(const FormerUIDs& formerUIDs,
                            std::vector<correlations::CreateCorrelationCommand>& commands) {
    for (correlations::CreateCorrelationCommand& command : std::exchange(commands, {})) {
      if (const auto former = formerUIDs.find({command.OrgId, command.TargetUID}); former != formerUIDs.end()) {
        if (former->second.empty()) {
          continue;
        }
        command.TargetUID = former->second;
      }
      commands.push_back(std::move(command));
    }
  }

  Result<> DeleteDatasources(const Context& ctx, const Configs& file, Links& links) const {
    for (const DeleteDatasourceConfig& entry : file.DeleteDatasources) {
      if (!utils::IsSpared(entry.OrgID, entry.Name, file.Datasources, &UpsertDataSourceFromConfig::Name)) {
        TRY_OR(Delete(ctx, entry, links), utils::InEntry(file.Path, entry.Name, error));
      }
    }
    return {};
  }

  Result<> Delete(const Context& ctx, const DeleteDatasourceConfig& entry, Links& links) const {
    const Result<DataSource> stored =
        services.DataSources.GetDataSource(ctx, {.Name = entry.Name, .OrgId = entry.OrgID});
    if (!stored && !stored.Is(DataSourceNotFoundError)) {
      return stored.Err();
    }
    const int64_t deleted = TRY(services.DataSources.DeleteDataSource(ctx, {.Name = entry.Name, .OrgID = entry.OrgID}));
    if (stored) {
      links.Former[{entry.OrgID, stored->Uid}] = "";
      TRY(services.Correlations.DeleteCorrelationsBySourceUID(ctx, {stored->Uid}));
      TRY(services.Correlations.DeleteCorrelationsByTargetUID(ctx, {stored->Uid}));
      logger.Info("deleted correlations based on configuration", "ds_name", entry.Name);
    }
    if (deleted > 0) {
      logger.Info("deleted datasource based on configuration", "name", entry.Name);
    }
    return {};
  }

  Result<std::optional<DataSource>> Find(const Context& ctx, const GetDataSourceQuery& query) const {
    Result<DataSource> found = services.DataSources.GetDataSource(ctx, query);
    if (found.Is(DataSourceNotFoundError)) {
      return std::nullopt;
    }
    return TRY(std::move(found));
  }

  /// The data source that an entry is about: the one of its name, or else of its uid, which has had another name so
  /// far. If there are both, the second takes the name, provided that the files have a new one for the first.
  Result<std::optional<DataSource>> FindStored(const Context& ctx, const UpsertDataSourceFromConfig& entry,
                                               const std::vector<Configs>& files) const {
    std::optional<DataSource> named = TRY(Find(ctx, {.Name = entry.Name, .OrgId = entry.OrgID}));
    if (named && (entry.UID.empty() || entry.UID == named->Uid)) {
      return named;
    }
    // A data source without a uid in the files was given this one, and people may have renamed it since.
    const std::string uid = entry.UID.empty() ? SafeUIDFromName(entry.Name) : entry.UID;
    std::optional<DataSource> found = TRY(Find(ctx, {.Uid = uid, .OrgId = entry.OrgID}));
    if (!found || TRY(IsClaimedByName(ctx, *found, entry, files))) {
      return named;  // Two can't share a uid, so if it is taken, the entry fails.
    }
    if (named && entry.URL == named->Url && entry.URL != found->Url) {
      return named;  // The files have exchanged the uids, not the names, and passwords must stay with their addresses.
    }
    return !named || TRY(TakeName(ctx, *found, entry, files)) ? found : named;
  }

  /// Whether the data source belongs to another entry, which has its name and no other uid.
  Result<bool> IsClaimedByName(const Context& ctx, const DataSource& dataSource,
                               const UpsertDataSourceFromConfig& entry, const std::vector<Configs>& files) const {
    for (const Configs& file : files) {
      for (const UpsertDataSourceFromConfig& other : file.Datasources) {
        if (other.OrgID != entry.OrgID || other.Name == entry.Name || other.Name.empty() ||
            (!other.UID.empty() && other.UID != dataSource.Uid)) {
          continue;
        }
        // The database decides which names are equal.
        if (TRY(Find(ctx, {.Id = dataSource.Id, .Name = other.Name, .OrgId = other.OrgID}))) {
          return true;
        }
      }
    }
    return false;
  }

  /// Gives `taker` the name of its entry, which another data source has. That one gets the name that the files have for
  /// its uid, and so on, until a name is free or `taker` has it. Each keeps its uid and its secrets, so that no
  /// password goes to the address of another. Returns false, and changes nothing, if the files don't have the uid of
  /// one that would lose its name: it is somebody's own.
  Result<bool> TakeName(const Context& ctx, const DataSource& taker, const UpsertDataSourceFromConfig& entry,
                        const std::vector<Configs>& files) const {
    // Secrets lie under the names, and a secrets plug-in doesn't roll back. So each new name has a transaction of its
    // own: after a failure, a data source may be without its secrets or its name, but never has those of another.
    while (true) {
      const Progress progress = TRY(services.Store.FromSharedTransaction(
          ctx, [&](const Context& transaction) { return RenameNext(transaction, taker, entry, files); }));
      if (progress != Progress::Renamed) {
        return progress == Progress::Done;
      }
    }
  }

  enum class Progress { Renamed, Done, Refused };

  /// One step of `TakeName`: renames the data source whose new name is free. If all wait for each other's names,
  /// `taker` gets a temporary one.
  Result<Progress> RenameNext(const Context& transaction, const DataSource& taker,
                              const UpsertDataSourceFromConfig& entry, const std::vector<Configs>& files) const {
    TRY(LockDataSources(transaction, entry.OrgID));
    DataSource last = TRY(services.DataSources.GetDataSource(transaction, {.Id = taker.Id, .OrgId = entry.OrgID}));
    std::string name = entry.Name;
    std::set<int64_t> waiting;
    while (auto holder = TRY(Find(transaction, {.Name = name, .OrgId = entry.OrgID}))) {
      if (holder->Id == taker.Id) {
        if (waiting.empty()) {
          return Progress::Done;
        }
        last = std::move(*holder);
        name = util::GenerateShortUID();
        break;
      }
      name = NameOfUID(files, entry.OrgID, holder->Uid);
      if (name.empty() || !waiting.insert(holder->Id).second) {
        return Progress::Refused;
      }
      last = std::move(*holder);
    }
    TRY(Rename(transaction, last, name));
    return Progress::Renamed;
  }

  /// In the order in which saving a default data source locks them.
  Result<> LockDataSources(const Context& transaction, int64_t orgID) const {
    return services.Store.WithDbSession(transaction, [&](db::DBSession& session) -> Result<> {
      TRY(session.Table("org").Cols("id").Where("id = ?", orgID).ForUpdate().Find<int64_t>());
      session.Table("data_source").Cols("id").Where("org_id = ?", orgID).Asc("id");
      return session.ForUpdate().Find<int64_t>().Status();
    });
  }

  /// The name that the files give the data source with a uid, or "".
  static std::string NameOfUID(const std::vector<Configs>& files, int64_t orgID, std::string_view uid) {
    for (const Configs& file : files) {
      for (const UpsertDataSourceFromConfig& entry : file.Datasources) {
        if (entry.OrgID == orgID && entry.UID == uid) {
          return entry.Name;
        }
      }
    }
    return "";
  }

  /// Changes the name alone.
  Result<> Rename(const Context& ctx, const DataSource& stored, const std::string& name) const {
    // Everything that an update would empty if it were missing here.
    return services.DataSources
        .UpdateDataSource(ctx, {.Name = name,
                                .User = stored.User,
                                .BasicAuth = stored.BasicAuth,
                                .WithCredentials = stored.WithCredentials,
                                .IsDefault = stored.IsDefault,
                                .JsonData = stored.JsonData,
                                .OrgId = stored.OrgId,
                                .Id = stored.Id,
                                .ReadOnly = stored.ReadOnly})
        .Status();
  }

  Result<> Update(const Context& ctx, const UpsertDataSourceFromConfig& entry, const DataSource& stored,
                  std::vector<Outgoing>& links) const {
    auto command = CommandOf<UpdateDataSourceCommand>(entry);
    command.Id = stored.Id;
    logger.Debug("updating datasource from configuration", "name", command.Name, "uid", command.Uid);
    TRY(services.DataSources.UpdateDataSource(ctx, command));
    return Collect(entry, entry.UID.empty() ? stored.Uid : entry.UID, links);
  }

  Result<> Insert(const Context& ctx, const UpsertDataSourceFromConfig& entry, std::vector<Outgoing>& links) const {
    auto command = CommandOf<AddDataSourceCommand>(entry);
    if (command.Uid.empty()) {
      command.Uid = SafeUIDFromName(command.Name);
    }
    logger.Info("inserting datasource from configuration ", "name", command.Name, "uid", command.Uid);
    TRY(services.DataSources.AddDataSource(ctx, command));
    return Collect(entry, command.Uid, links);
  }

  Result<> Collect(const UpsertDataSourceFromConfig& entry, const std::string& uid,
                   std::vector<Outgoing>& links) const {
    if (entry.Correlations.empty()) {
      return {};
    }
    // Data sources of several organisations may have one uid, and then they share its correlations.
    auto outgoing = std::ranges::find(links, uid, &Outgoing::SourceUID);
    if (outgoing == links.end()) {
      outgoing = links.insert(outgoing, {.SourceUID = uid, .Name = entry.Name});
    }
    for (const json::Value& correlation : entry.Correlations) {
      Result<correlations::CreateCorrelationCommand> command =
          MakeCreateCorrelationCommand(correlation, uid, entry.OrgID);
      if (!command) {
        logger.Error("failed to parse correlation", "correlation", correlation);
        return command.Err();
      }
      outgoing->Commands.push_back(std::move(*command));
    }
    return {};
  }

  Result<> ReplaceCorrelations(const Context& ctx, const Outgoing& outgoing) const {
    const auto replace = [&](const Context& transaction) -> Result<> {
      // Servers that replace the correlations at the same time take turns, or they would leave each of them twice.
      TRY(services.Store.WithDbSession(transaction, [&](db::DBSession& session) {
        return session.Table("data_source")
            .Cols("id")
            .Where("uid = ?", outgoing.SourceUID)
            .Asc("id")
            .ForUpdate()
            .Find<int64_t>()
            .Status();
      }));
      TRY(services.Correlations.DeleteCorrelationsBySourceUID(transaction, {outgoing.SourceUID}));
      for (const correlations::CreateCorrelationCommand& command : outgoing.Commands) {
        TRY(services.Correlations.CreateCorrelation(transaction, command));
      }
      return {};
    };
    TRY_OR(services.Store.InTransaction(ctx, replace), errors::Format("err=%w source=%s", error, outgoing.SourceUID));
    return {};
  }

  const Services services;
  const log::Logger logger = log::New("provisioning.datasources");
};

}  // namespace

Result<> Provision(const Context& ctx, std::string_view directory, const Services& services) {
  return DatasourceProvisioner(services).ApplyChanges(ctx, directory);
}

}  // namespace lumeris::provisioning::datasources
