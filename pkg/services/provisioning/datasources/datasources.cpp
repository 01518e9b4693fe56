#include "pkg/services/provisioning/datasources/datasources.h"

#include <algorithm>
#include <array>
#include <set>
#include <tuple>

#include "pkg/infra/log/log.h"
#include "pkg/services/correlations/correlations.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/provisioning/datasources/config.h"
#include "pkg/services/provisioning/datasources/finder.h"
#include "pkg/services/provisioning/datasources/links.h"
#include "pkg/services/provisioning/utils/conflicts.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/utils/orgs.h"
#include "pkg/services/provisioning/utils/passed_over.h"

namespace lumeris::provisioning::datasources {
namespace {

using lumeris::datasources::AddDataSourceCommand;
using lumeris::datasources::DataSource;
using lumeris::datasources::DataSourceNameExistsError;
using lumeris::datasources::DataSourceNotFoundError;
using lumeris::datasources::DataSourceOldVersionError;
using lumeris::datasources::DataSourceUidExistsError;
using lumeris::datasources::UpdateDataSourceCommand;

constexpr std::string_view AccessProxy = "proxy";
constexpr std::string_view AccessDirect = "direct";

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

/// Applies the files of a directory once.
class DatasourceProvisioner {
 public:
  explicit DatasourceProvisioner(const Services& services) : services(services) {}

  Result<> ApplyChanges(const Context& ctx, std::string_view directory) {
    files = TRY(ReadConfig(directory));
    TRY(ValidateDefaultUniqueness(ctx));
    Result<> applied;
    for (auto file = files.begin(); applied && file != files.end(); ++file) {
      applied = Apply(ctx, *file);
    }
    // Also after a failure: files that delete what they make anew have deleted its correlations, too.
    const Result<> linked = links.Apply(ctx, files, passedOver);
    TRY(applied);
    TRY(linked);
    return passedOver.Outcome();
  }

 private:
  Result<std::vector<Configs>> ReadConfig(std::string_view directory) const {
    std::vector<Configs> read;
    const Result<std::vector<std::string>> paths = utils::ConfigFiles(directory);
    if (!paths) {
      logger.Error("can't read datasource provisioning files from directory", "path", directory, "error", paths.Err());
      return read;
    }
    for (const std::string& path : *paths) {
      const utils::File file = TRY(utils::ReadRegularFile(path));
      read.push_back(TRY_OR(ParseDatasourceConfig(file.Content), errors::Format("%s: %w", path, error)));
      read.back().Path = path;
      if (read.back().APIVersion < 1) {
        logger.Warn("[Deprecated] the datasource provisioning config is outdated. please upgrade", "filename", path);
      }
    }
    return read;
  }

  /// Also fills in the default organisation and access, and 0 for an organisation that doesn't exist.
  Result<> ValidateDefaultUniqueness(const Context& ctx) {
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

  Result<> Apply(const Context& ctx, const Configs& file) {
    TRY(DeleteDatasources(ctx, file));
    for (const UpsertDataSourceFromConfig& entry : file.Datasources) {
      if (entry.OrgID == 0) {
        continue;
      }
      std::optional<DataSource> stored;
      const auto upsert = [&]() -> Result<> {
        stored = TRY(FindStored(ctx, services, entry, files));
        if (stored && TRY(BelongsToAnother(ctx, entry, *stored))) {
          return errors::Format("its data source belongs to another entry: %w", DataSourceUidExistsError);
        }
        return stored ? Update(ctx, entry, *stored) : Insert(ctx, entry);
      };
      const auto isConflict = [&](const Error& error) {
        // Another data source may have the uid for good. If a server has just added this one, its name exists too.
        if (error.Is(DataSourceUidExistsError)) {
          return !stored && services.DataSources.GetDataSource(ctx, {.Name = entry.Name, .OrgId = entry.OrgID}).Ok();
        }
        return error.Is(DataSourceNameExistsError) || error.Is(DataSourceNotFoundError) ||
               error.Is(DataSourceOldVersionError);
      };
      if (const Result<> applied = utils::ApplyDespiteConflicts(ctx, upsert, isConflict); !applied) {
        TRY(passedOver.Note(utils::InEntry(file.Path, entry.Name, applied.Err())));
        unapplied.insert(&entry);
        continue;
      }
      const std::string uid = entry.UID.empty() && stored ? stored->Uid : UIDOf(entry);
      TRY_OR(links.Collect(file, entry, uid), utils::InEntry(file.Path, entry.Name, error));
      if (stored) {
        links.RemoveUID(entry.OrgID, stored->Uid, uid);
      }
      links.AddUID(entry.OrgID, uid);
    }
    links.EndFile();
    return {};
  }

  /// Whether `entry` would take a data source to another address, with its password, though the data source has the uid
  /// and the address of another entry. That entry was passed over, or would be, because its uid would be taken.
  Result<bool> BelongsToAnother(const Context& ctx, const UpsertDataSourceFromConfig& entry,
                                const DataSource& stored) const {
    for (const Configs& file : files) {
      for (const UpsertDataSourceFromConfig& other : file.Datasources) {
        if (stored.Url == entry.URL || stored.Url != other.URL || stored.Uid != UIDOf(other) ||
            other.OrgID != entry.OrgID) {
          continue;
        }
        if (unapplied.contains(&other)) {
          return true;
        }
        if (!entry.UID.empty() || other.Name.empty() || other.Name == entry.Name) {
          continue;
        }
        const Result<DataSource> named =
            services.DataSources.GetDataSource(ctx, {.Name = other.Name, .OrgId = other.OrgID});
        if (!named && !named.Is(DataSourceNotFoundError)) {
          return named.Err();
        }
        // Another server may just have given `stored` the name of `other`. Any other data source of that name can't get
        // the uid that the files give `other`.
        if (!named || (named->Id == stored.Id ? named->Name != stored.Name : !other.UID.empty())) {
          return true;
        }
      }
    }
    return false;
  }

  Result<> DeleteDatasources(const Context& ctx, const Configs& file) {
    for (const DeleteDatasourceConfig& entry : file.DeleteDatasources) {
      if (!utils::IsSpared(entry.OrgID, entry.Name, file.Datasources, &UpsertDataSourceFromConfig::Name)) {
        TRY_OR(Delete(ctx, entry), utils::InEntry(file.Path, entry.Name, error));
      }
    }
    return {};
  }

  Result<> Delete(const Context& ctx, const DeleteDatasourceConfig& entry) {
    const Result<DataSource> stored =
        services.DataSources.GetDataSource(ctx, {.Name = entry.Name, .OrgId = entry.OrgID});
    if (!stored && !stored.Is(DataSourceNotFoundError)) {
      return stored.Err();
    }
    const int64_t deleted = TRY(services.DataSources.DeleteDataSource(ctx, {.Name = entry.Name, .OrgID = entry.OrgID}));
    if (stored) {
      links.RemoveUID(entry.OrgID, stored->Uid, "");
      TRY(services.Correlations.DeleteCorrelationsBySourceUID(ctx, {stored->Uid}));
      TRY(services.Correlations.DeleteCorrelationsByTargetUID(ctx, {stored->Uid}));
      logger.Info("deleted correlations based on configuration", "ds_name", entry.Name);
    }
    if (deleted > 0) {
      logger.Info("deleted datasource based on configuration", "name", entry.Name);
    }
    return {};
  }

  /// Whether the data source is already what `command` would make of it.
  bool IsUpToDate(const Context& ctx, const UpdateDataSourceCommand& command) const {
    // Read anew: another server may have changed or deleted it meanwhile.
    const Result<DataSource> stored =
        services.DataSources.GetDataSource(ctx, {.Id = command.Id, .OrgId = command.OrgId});
    if (!stored || !stored->Password.empty() || !stored->BasicAuthPassword.empty()) {
      return false;
    }
    const auto textsOf = [](const auto& from) {
      return std::array<std::string_view, 7>{
          from.Name, from.Type, from.Access.String(), from.Url, from.Database, from.BasicAuthUser, from.Uid};
    };
    const auto othersOf = [](const auto& from) {
      return std::tie(from.User, from.BasicAuth, from.WithCredentials, from.IsDefault, from.JsonData, from.ReadOnly);
    };
    // An empty text changes nothing.
    const auto keeps = [](std::string_view given, std::string_view known) { return given.empty() || given == known; };
    if (!std::ranges::equal(textsOf(command), textsOf(*stored), keeps) || othersOf(command) != othersOf(*stored)) {
      return false;
    }
    const auto secrets = services.DataSources.DecryptedValues(ctx, *stored);
    return secrets && std::ranges::includes(*secrets, command.SecureJsonData);
  }

  Result<> Update(const Context& ctx, const UpsertDataSourceFromConfig& entry, const DataSource& stored) const {
    auto command = CommandOf<UpdateDataSourceCommand>(entry);
    command.Id = stored.Id;
    logger.Debug("updating datasource from configuration", "name", command.Name, "uid", command.Uid);
    const Result<> updated = services.DataSources.UpdateDataSource(ctx, command).Status();
    if (updated || !IsUpToDate(ctx, command)) {
      return updated;
    }
    // The disk may be full, which must not stop the start.
    logger.Warn("Failed to save a data source that hasn't changed", "name", command.Name, "error", updated.Err());
    return {};
  }

  Result<> Insert(const Context& ctx, const UpsertDataSourceFromConfig& entry) const {
    auto command = CommandOf<AddDataSourceCommand>(entry);
    command.Uid = UIDOf(entry);
    logger.Info("inserting datasource from configuration ", "name", command.Name, "uid", command.Uid);
    return services.DataSources.AddDataSource(ctx, command).Status();
  }

  const Services services;
  const log::Logger logger = log::New("provisioning.datasources");
  std::vector<Configs> files;
  Links links{services, logger};
  utils::PassedOver passedOver;
  std::set<const UpsertDataSourceFromConfig*> unapplied;  ///< Those that were passed over because of their uids.
};

}  // namespace

Result<> Provision(const Context& ctx, std::string_view directory, const Services& services) {
  return DatasourceProvisioner(services).ApplyChanges(ctx, directory);
}

}  // namespace lumeris::provisioning::datasources
