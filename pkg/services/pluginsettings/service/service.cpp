/*
 * Keeps what organisations have set for plug-ins in the table plugin_setting, one row for an
 * organisation and a plug-in. Saving encrypts the secure values, merges them into the row in a
 * transaction and, if the plug-in's state changed, has an event published after the commit.
 * Decrypted values are cached in memory, and the row's time of change decides whether an entry
 * still holds; each save must therefore move that time on.
 */
#include "pkg/services/pluginsettings/service/service.h"

#include "base/tasks/clock.h"
#include "base/tasks/mutex.h"
#include "pkg/infra/log/log.h"
#include "pkg/models/plugin_events.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::pluginsettings::service {
namespace {

using db::DBSession;
using PlainValues = std::map<std::string, std::string>;

/// A row of the table "plugin_setting".
struct PluginSetting {
  int64_t Id = 0;
  std::string PluginId;
  int64_t OrgId = 0;
  bool Enabled = false;
  bool Pinned = false;
  simplejson::Json JsonData;
  // Encrypted value by value, so a save can replace one and keep the others as they are.
  std::map<std::string, Bytes> SecureJsonData;
  std::string PluginVersion;
  Time Created;
  Time Updated;
};

DESCRIBE(PluginSetting, FIELD(Id), FIELD(PluginId), FIELD(OrgId), FIELD(Enabled), FIELD(Pinned), FIELD(JsonData),
         FIELD(SecureJsonData), FIELD(PluginVersion), FIELD(Created), FIELD(Updated));

// Narrows the session to one setting. The caller goes on with it, to read the row or to lock it
// first.
brelko::Session& RowOf(DBSession& session, int64_t orgID, std::string_view pluginID) {
  return session.Where("org_id = ? AND plugin_id = ?", orgID, pluginID);
}

class PluginSettingsService final : public Service {
 public:
  PluginSettingsService(db::DB& db, secrets::Service& secrets, const tasks::Clock& clock)
      : db(db), secrets(secrets), clock(clock) {}

  Result<std::vector<InfoDTO>> GetPluginSettings(const Context& ctx, int64_t orgID) override {
    return db.FromSession(ctx, [&](DBSession& session) {
      // For 0 no condition is added, which gives the rows of all organisations.
      if (orgID != 0) {
        session.Where("org_id = ?", orgID);
      }
      return session.Table("plugin_setting").Find<InfoDTO>();
    });
  }

  Result<DTO> GetPluginSettingByPluginID(const Context& ctx, int64_t orgID, std::string_view pluginID) override {
    std::optional<PluginSetting> row = TRY(
        db.FromSession(ctx, [&](DBSession& session) { return RowOf(session, orgID, pluginID).Get<PluginSetting>(); }));
    if (!row) {
      return PluginSettingNotFoundError;
    }
    return DTO{.ID = row->Id,
               .OrgID = row->OrgId,
               .PluginID = std::move(row->PluginId),
               .PluginVersion = std::move(row->PluginVersion),
               .JSONData = std::move(row->JsonData),
               .SecureJSONData = std::move(row->SecureJsonData),
               .Enabled = row->Enabled,
               .Pinned = row->Pinned,
               .Updated = row->Updated};
  }

  Result<> UpdatePluginSetting(const Context& ctx, const UpdateArgs& args) override {
    // Comes before the transaction, so a failure here leaves the row untouched and no lock is held
    // while encrypting.
    const secrets::SecureJsonData encrypted =
        TRY(secrets.EncryptJsonData(ctx, args.SecureJSONData, secrets::RootScope));
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
      // Locks the row until the commit. Two saves at once would otherwise merge into the same old
      // values, and one would lose the other's.
      const std::optional<PluginSetting> stored =
          TRY(RowOf(session, args.OrgID, args.PluginID).ForUpdate().Get<PluginSetting>());
      PluginSetting row{.PluginId = args.PluginID,
                        .OrgId = args.OrgID,
                        .Enabled = args.Enabled,
                        .Pinned = args.Pinned,
                        .JsonData = args.JSONData,
                        .SecureJsonData = encrypted,
                        .PluginVersion = args.PluginVersion,
                        .Updated = clock.Now()};
      if (stored) {
        // insert skips keys that are already there, so new values win: stored {a, b} and a new {b}
        // give the old a and the new b.
        row.SecureJsonData.insert(stored->SecureJsonData.begin(), stored->SecureJsonData.end());
        // The column has whole seconds, and what is cached for a setting is renewed only when this differs.
        row.Updated = std::max(row.Updated, stored->Updated + 1s);
        // An update leaves out fields with zero values, which is how an empty version or a missing
        // JSON keeps what is stored. The two flags must be named, or false would never be written.
        TRY(session.ID(stored->Id).MustCols("enabled", "pinned").Update(row));
      } else {
        row.Created = row.Updated;
        TRY(session.Insert(row));
      }
      // Saving the same state again, say for new JSON data, publishes nothing.
      if (!stored || stored->Enabled != args.Enabled) {
        // Listeners read and write this very setting, so they must not run before it is committed.
        session.PublishAfterCommit(
            models::PluginStateChangedEvent{.PluginId = args.PluginID, .OrgId = args.OrgID, .Enabled = args.Enabled});
      }
      return {};
    });
  }

  Result<> UpdatePluginSettingPluginVersion(const Context& ctx, int64_t orgID, std::string_view pluginID,
                                            std::string_view version) override {
    // Leaves the column updated alone, so cached values remain valid, and publishes nothing.
    // Without a matching row it changes nothing and still succeeds.
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) {
      return session
          .Exec("UPDATE plugin_setting SET plugin_version=? WHERE org_id=? AND plugin_id=?", version, orgID, pluginID)
          .Status();
    });
  }

  Result<PlainValues> DecryptedValues(const DTO& setting) override {
    const Context background = Context::Background();
    // Held while decrypting too, so callers wait for one another and a setting isn't decrypted
    // twice at once. The background context can't be cancelled by a caller.
    const tasks::Mutex::Guard lock = MUST(mutex.Lock(background));
    if (const auto cached = decrypted.find(setting.ID);
        cached != decrypted.end() && cached->second.Updated == setting.Updated) {
      return cached->second.Values;
    }
    Result<PlainValues> values = secrets.DecryptJsonData(background, setting.SecureJSONData);
    // A failure isn't cached, so the next call tries again.
    if (!values) {
      logger.Error("Failed to decrypt secure json data", "error", values.Err());
      return values;
    }
    // Replaces the entry of an earlier save; there is at most one for a setting.
    decrypted[setting.ID] = {setting.Updated, *values};
    return values;
  }

 private:
  // Updated is that of the setting the values were decrypted from, not the time of caching.
  struct CachedDecryptedJSON {
    Time Updated;
    PlainValues Values;
  };

  db::DB& db;
  secrets::Service& secrets;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("pluginsettings");
  tasks::Mutex mutex;
  // By the setting's id, and guarded by mutex. It holds the values in the clear.
  std::map<int64_t, CachedDecryptedJSON> decrypted;
};

}  // namespace

// All three arguments are kept by reference and must outlive the service.
std::unique_ptr<Service> ProvideService(db::DB& db, secrets::Service& secrets, const tasks::Clock& clock) {
  return std::make_unique<PluginSettingsService>(db, secrets, clock);
}

}  // namespace lumeris::pluginsettings::service
