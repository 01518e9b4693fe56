#include "pkg/services/provisioning/datasources/finder.h"

#include <set>

#include "base/crypto/hash.h"
#include "base/text/unicode.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/util/shortid.h"

namespace lumeris::provisioning::datasources {
namespace {

using lumeris::datasources::DataSource;
using lumeris::datasources::DataSourceNotFoundError;
using lumeris::datasources::GetDataSourceQuery;

/// Looks for the data source of one entry.
class Finder {
 public:
  Finder(const Services& services, const UpsertDataSourceFromConfig& entry, const std::vector<Configs>& files)
      : services(services), entry(entry), files(files) {}

  Result<std::optional<DataSource>> FindStored(const Context& ctx) const {
    std::optional<DataSource> named = TRY(Find(ctx, {.Name = entry.Name, .OrgId = entry.OrgID}));
    if (named && (entry.UID.empty() || entry.UID == named->Uid)) {
      return named;
    }
    // People may have renamed a data source without a uid in the files since it was made.
    std::optional<DataSource> found = TRY(Find(ctx, {.Uid = UIDOf(entry), .OrgId = entry.OrgID}));
    if (!found) {
      return named;
    }
    if (const UpsertDataSourceFromConfig* const owner = TRY(FindOwner(ctx, *found)); owner != nullptr) {
      TRY(MoveToUID(ctx, *found, owner->UID));
      return named;  // Two can't share a uid, so if it is still taken, the entry fails.
    }
    return !named || TRY(TakeName(ctx, *found)) ? found : named;
  }

 private:
  enum class Progress { Renamed, Done, Refused };

  Result<std::optional<DataSource>> Find(const Context& ctx, const GetDataSourceQuery& query) const {
    Result<DataSource> found = services.DataSources.GetDataSource(ctx, query);
    if (found.Is(DataSourceNotFoundError)) {
      return std::nullopt;
    }
    return TRY(std::move(found));
  }

  /// The other entry to which the data source of this entry's uid belongs, because it has the data source's name, or
  /// null.
  Result<const UpsertDataSourceFromConfig*> FindOwner(const Context& ctx, const DataSource& dataSource) const {
    for (const Configs& file : files) {
      for (const UpsertDataSourceFromConfig& other : file.Datasources) {
        if (other.OrgID != entry.OrgID || other.Name == entry.Name || other.Name.empty() ||
            !TRY(NameOutweighsUID(ctx, other, dataSource))) {
          continue;
        }
        // The database decides which names are equal.
        if (TRY(Find(ctx, {.Id = dataSource.Id, .Name = other.Name, .OrgId = other.OrgID}))) {
          return &other;
        }
      }
    }
    return nullptr;
  }

  /// Whether a data source belongs to `other` if that has its name, while `entry` has its uid. If only one of the two
  /// has its address, it belongs to that one: there its password stays.
  Result<bool> NameOutweighsUID(const Context& ctx, const UpsertDataSourceFromConfig& other,
                                const DataSource& dataSource) const {
    const bool isAtOther = other.URL == dataSource.Url;
    const bool isAtEntry = entry.URL == dataSource.Url;
    if (other.UID == dataSource.Uid) {
      return true;
    }
    if (other.UID.empty()) {
      return isAtOther || !isAtEntry;
    }
    if (isAtEntry || !isAtOther) {
      return false;
    }
    // `other` may have a data source of its own at that address. That is this one if another server was quicker.
    const std::optional<DataSource> own = TRY(Find(ctx, {.Uid = other.UID, .OrgId = other.OrgID}));
    return !own || own->Id == dataSource.Id || own->Url != other.URL;
  }

  /// Gives a data source the uid of its own entry before its turn, if that is free, so that another can have the old
  /// one.
  Result<> MoveToUID(const Context& ctx, const DataSource& dataSource, const std::string& uid) const {
    if (uid.empty() || uid == dataSource.Uid) {
      return {};
    }
    return services.Store.InTransaction(ctx, [&](const Context& transaction) -> Result<> {
      TRY(LockDataSources(transaction));
      // Another server may have done this, and more, in the meantime.
      const std::optional<DataSource> current =
          TRY(Find(transaction, {.Id = dataSource.Id, .Uid = dataSource.Uid, .OrgId = entry.OrgID}));
      if (!current || TRY(Find(transaction, {.Uid = uid, .OrgId = entry.OrgID}))) {
        return {};
      }
      return Rename(transaction, *current, current->Name, uid);
    });
  }

  /// Gives `taker` the name of its entry, which another data source has. That one gets the name that the files have for
  /// its uid, and so on, until a name is free or `taker` has it. Each keeps its uid and its secrets, so that no
  /// password goes to the address of another. Returns false, and changes nothing, if the files don't have the uid of
  /// one that would lose its name: it is somebody's own. The same if one would lose its name and its address together:
  /// then the files have exchanged the uids, not the names.
  Result<bool> TakeName(const Context& ctx, const DataSource& taker) const {
    // Secrets lie under the names, and a secrets plug-in doesn't roll back. So each new name has a transaction of its
    // own: after a failure, a data source may be without its secrets or its name, but never has those of another.
    while (true) {
      const Progress progress = TRY(services.Store.FromSharedTransaction(
          ctx, [&](const Context& transaction) { return RenameNext(transaction, taker); }));
      if (progress != Progress::Renamed) {
        return progress == Progress::Done;
      }
    }
  }

  /// One step of `TakeName`: renames the data source whose new name is free. If all wait for each other's names,
  /// `taker` gets a temporary one.
  Result<Progress> RenameNext(const Context& transaction, const DataSource& taker) const {
    TRY(LockDataSources(transaction));
    DataSource last = TRY(services.DataSources.GetDataSource(transaction, {.Id = taker.Id, .OrgId = entry.OrgID}));
    const UpsertDataSourceFromConfig* next = &entry;  // It has the new name of `last`.
    std::set<int64_t> waiting;
    while (auto holder = TRY(Find(transaction, {.Name = next->Name, .OrgId = entry.OrgID}))) {
      if (next->URL == holder->Url && next->URL != last.Url) {
        return Progress::Refused;
      }
      if (holder->Id == taker.Id) {
        if (waiting.empty()) {
          return Progress::Done;
        }
        TRY(Rename(transaction, *holder, util::GenerateShortUID(), holder->Uid));
        return Progress::Renamed;
      }
      next = EntryOfUID(holder->Uid);
      if (next == nullptr || next->Name.empty() || !waiting.insert(holder->Id).second) {
        return Progress::Refused;
      }
      last = std::move(*holder);
    }
    TRY(Rename(transaction, last, next->Name, last.Uid));
    return Progress::Renamed;
  }

  /// In the order in which saving a default data source locks them.
  Result<> LockDataSources(const Context& transaction) const {
    return services.Store.WithDbSession(transaction, [&](db::DBSession& session) -> Result<> {
      TRY(session.Table("org").Cols("id").Where("id = ?", entry.OrgID).ForUpdate().Find<int64_t>());
      session.Table("data_source").Cols("id").Where("org_id = ?", entry.OrgID).Asc("id");
      return session.ForUpdate().Find<int64_t>().Status();
    });
  }

  const UpsertDataSourceFromConfig* EntryOfUID(std::string_view uid) const {
    for (const Configs& file : files) {
      for (const UpsertDataSourceFromConfig& other : file.Datasources) {
        if (other.OrgID == entry.OrgID && other.UID == uid) {
          return &other;
        }
      }
    }
    return nullptr;
  }

  /// Changes the name and the uid alone.
  Result<> Rename(const Context& ctx, const DataSource& stored, const std::string& name, const std::string& uid) const {
    // Everything that an update would empty if it were missing here.
    return services.DataSources
        .UpdateDataSource(ctx, {.Name = name,
                                .User = stored.User,
                                .BasicAuth = stored.BasicAuth,
                                .WithCredentials = stored.WithCredentials,
                                .IsDefault = stored.IsDefault,
                                .JsonData = stored.JsonData,
                                .Uid = uid,
                                .OrgId = stored.OrgId,
                                .Id = stored.Id,
                                .ReadOnly = stored.ReadOnly})
        .Status();
  }

  const Services& services;
  const UpsertDataSourceFromConfig& entry;
  const std::vector<Configs>& files;
};

}  // namespace

std::string UIDOf(const UpsertDataSourceFromConfig& entry) {
  return entry.UID.empty() ? text::ToUpper("p" + crypto::Sha256Hex(entry.Name).substr(0, 16)) : entry.UID;
}

Result<std::optional<DataSource>> FindStored(const Context& ctx, const Services& services,
                                             const UpsertDataSourceFromConfig& entry,
                                             const std::vector<Configs>& files) {
  return Finder(services, entry, files).FindStored(ctx);
}

}  // namespace lumeris::provisioning::datasources
