/*
 * Keeps API keys in the table api_key through two interchangeable back ends, one on ORM sessions
 * and one on the plain session. Both take new rows from `NewRow` and the conditions of their
 * listings from `ListedKeys` and `PlainKeys`, so they agree on expiry, permissions and what a
 * plain key is. They differ in the order of the checks when a key is added and in the length of a
 * user's listing. `ProvideService` chooses between them once, when the service is made.
 */
#include "pkg/services/apikey/apikeyimpl/apikey.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/session/session.h"
#include "pkg/setting/cfg.h"

namespace lumeris::apikey {
namespace {

using brelko::builder::Fragment;
using db::DBSession;

/// The start of the year 9999, which can still be written as a date in every zone.
constexpr int64_t LatestExpiry = 253'370'764'800;

// The conditions and the deletion are shared by both back ends. Arguments are bound by position,
// so the organisation comes before the name.
constexpr std::string_view ByID = "id=?";
constexpr std::string_view ByName = "org_id=? AND name=?";
// The last condition makes a token count as not found, just like a key of another organisation.
constexpr std::string_view DeleteSQL = "DELETE FROM api_key WHERE id=? and org_id=? and service_account_id IS NULL";

// Leaves `Id` at 0 for the insertion to fill. The caller passes the time, so that creation, update
// and expiry are all reckoned from the same moment.
Result<APIKey> NewRow(const AddCommand& command, const Time& now) {
  if (command.SecondsToLive < 0) {
    return ErrInvalidExpiration;
  }
  APIKey key{.OrgId = command.OrgId,
             .Name = command.Name,
             .Key = command.Key,
             .Role = command.Role,
             .Created = now,
             .Updated = now,
             .ServiceAccountId = command.ServiceAccountID,
             .IsRevoked = false};
  if (command.SecondsToLive > 0) {
    // The span is cut before the addition, since the sum could overflow. With now at 1'700'000'000
    // and the largest int64_t as the span, min gives 251'670'764'800, and the sum is exactly
    // `LatestExpiry`. A span of 0 never gets here and leaves `Expires` absent.
    key.Expires = now.Unix() + std::min(command.SecondsToLive, LatestExpiry - now.Unix());
  }
  return key;
}

// Text and arguments grow together, because each question mark takes the next argument in order.
Result<Fragment> ListedKeys(const GetApiKeysQuery& query, const setting::Cfg& cfg, const Time& now) {
  Fragment condition{"org_id=?", {query.OrgId}};
  if (!query.IncludeExpired) {
    // Without the parentheses the OR would split the whole condition, and unexpired keys of other
    // organisations would be listed. At second 100, a key that expires at 100 stays and one that
    // expires at 99 goes.
    condition.Append({" and ( expires IS NULL or expires >= ?)", {now.Unix()}});
  }
  condition.Text += " AND service_account_id IS NULL";
  if (cfg.RBACEnabled) {
    // Without a usable user the filter fails, and the listing fails with it instead of showing
    // everything.
    const accesscontrol::SQLFilter readable =
        TRY(accesscontrol::Filter(query.User, "id", "apikeys:id:", {accesscontrol::ActionAPIKeyRead}));
    condition.Append({" AND" + readable.Where, readable.Args});
  }
  return condition;
}

// Any number but -1 is compared as it stands, so organisation 0 is not taken to mean all of them.
Fragment PlainKeys(int64_t orgID) {
  Fragment condition{"service_account_id IS NULL", {}};
  if (orgID != AllOrganizations) {
    condition.Append({" AND org_id = ?", {orgID}});
  }
  return condition;
}

/// Makes room for a new key: a token that was made while its service account was being deleted still has its name, and
/// stands in no list. Takes the organisation and the name.
std::string DeleteLeftoverSQL(const migrator::Dialect& dialect) {
  // "user" is a reserved word in PostgreSQL, so the dialect has to quote the table's name.
  const std::string users = dialect.Quote("user");
  return text::Format(
      "DELETE FROM api_key WHERE org_id=? AND name=? AND service_account_id IS NOT NULL "
      "AND NOT EXISTS (SELECT 1 FROM %s WHERE %s.id = api_key.service_account_id)",
      users, users);
}

// Takes the whole result, so that a database error passes through unchanged. `ErrNotFound` is left
// for a statement that ran and matched no row.
Result<> CheckDeleted(const Result<sql::ExecResult>& deletion) {
  if (TRY(deletion).RowsAffected == 0) {
    return ErrNotFound;
  }
  return {};
}

// Keeps references to the database, the settings and the clock, which must outlive it. The
// settings are read at each call, so switching access control takes effect at once.
class SQLStore final : public Service {
 public:
  SQLStore(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock)
      : db(db),
        cfg(cfg),
        clock(clock),
        byHash(db.GetDialect().Quote("key") + "=?"),
        deleteLeftover(DeleteLeftoverSQL(db.GetDialect())) {}

  Result<APIKey> AddAPIKey(const Context& ctx, const AddCommand& command) override {
    // The check of the name, the removal of a leftover token and the insertion share one
    // transaction.
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<APIKey> {
      // Should this read fail, the unique index still refuses a name that is taken.
      if (session.Where(ByName, command.OrgId, command.Name).Exist(APIKey{}).Or(false) &&
          TRY(session.Exec(deleteLeftover, command.OrgId, command.Name)).RowsAffected == 0) {
        // The name exists and no leftover was removed, so a plain key or a token with a living
        // account holds it.
        return ErrDuplicate;
      }
      // The time to live is checked only after the name. A command that is wrong in both ways gets
      // `ErrDuplicate` here, but `ErrInvalidExpiration` from the other back end.
      APIKey key = TRY(NewRow(command, clock.Now()));
      TRY_OR(session.Insert(key), errors::Format("failed to insert token: %w", error));
      return key;
    });
  }

  Result<> DeleteApiKey(const Context& ctx, const DeleteCommand& command) override {
    return db.WithDbSession(
        ctx, [&](DBSession& session) { return CheckDeleted(session.Exec(DeleteSQL, command.Id, command.OrgId)); });
  }

  Result<std::vector<APIKey>> GetAPIKeys(const Context& ctx, const GetApiKeysQuery& query) override {
    return List(ctx, TRY(ListedKeys(query, cfg, clock.Now())));
  }

  // Applies neither permissions nor expiry, so callers have to restrict who sees the result.
  Result<std::vector<APIKey>> GetAllAPIKeys(const Context& ctx, int64_t orgID) override {
    return List(ctx, PlainKeys(orgID));
  }

  Result<APIKey> GetAPIKeyByHash(const Context& ctx, std::string_view hash) override {
    return Get(ctx, byHash, {hash});
  }

  Result<APIKey> GetApiKeyById(const Context& ctx, const GetByIDQuery& query) override {
    return Get(ctx, ByID, {query.ApiKeyId});
  }

  Result<APIKey> GetApiKeyByName(const Context& ctx, const GetByNameQuery& query) override {
    return Get(ctx, ByName, {query.OrgId, query.KeyName});
  }

  Result<> UpdateAPIKeyLastUsedDate(const Context& ctx, int64_t keyID) override {
    return db.WithDbSession(ctx, [&](DBSession& session) {
      // `Cols` limits the update to one column, so the empty fields of this record don't reach the
      // row. The number of rows is dropped, which is why an unknown id passes.
      return session.ID(keyID).Cols("last_used_at").Update(APIKey{.LastUsedAt = clock.Now()}).Status();
    });
  }

 private:
  Result<APIKey> Get(const Context& ctx, std::string_view condition, const sql::Values& args) {
    std::optional<APIKey> key =
        TRY(db.FromSession(ctx, [&](DBSession& session) { return session.Get<APIKey>(condition, args); }));
    // An absent row becomes `ErrInvalid`, while a failure of the database has already been
    // returned as it is.
    if (!key) {
      return ErrInvalid;
    }
    return std::move(*key);
  }

  Result<std::vector<APIKey>> List(const Context& ctx, const Fragment& condition) {
    return db.FromSession(ctx, [&](DBSession& session) {
      return session.Where(condition.Text, condition.Args).Asc("name").Find<APIKey>();
    });
  }

  db::DB& db;
  const setting::Cfg& cfg;
  const tasks::Clock& clock;
  // Depends on the dialect's quotes, so it is put together once for each store.
  const std::string byHash;
  const std::string deleteLeftover;
};

/// "key" is a reserved word. MySQL understands its double quotes because the toggle also turns on ANSI_QUOTES.
class RawSQLStore final : public Service {
 public:
  RawSQLStore(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock)
      : session(db.GetPlainSession()),
        dialect(db.GetDialect()),
        cfg(cfg),
        clock(clock),
        deleteLeftover(DeleteLeftoverSQL(dialect)) {}

  Result<APIKey> AddAPIKey(const Context& ctx, const AddCommand& command) override {
    // Comes first, so a negative time to live is refused before anything is read or deleted.
    APIKey key = TRY(NewRow(command, clock.Now()));
    // `ErrInvalid` from the look-up means that the name is free, and no removal is tried. When a
    // row was found, the removal has to delete it to make room for the new key.
    if (!GetApiKeyByName(ctx, {.KeyName = command.Name, .OrgId = command.OrgId}).Is(ErrInvalid) &&
        TRY(session.Exec(ctx, deleteLeftover, {command.OrgId, command.Name})).RowsAffected == 0) {
      return ErrDuplicate;
    }
    // Must keep the order of the columns in `InsertSQL`, where the role stands before the key,
    // unlike in the record.
    const sql::Values values{key.OrgId,   key.Name,    key.Role.String(),    key.Key,      key.Created,
                             key.Updated, key.Expires, key.ServiceAccountId, key.IsRevoked};
    // Somebody else may have taken the name since.
    key.Id = TRY_OR(session.ExecWithReturningId(ctx, InsertSQL, values),
                    dialect.IsUniqueConstraintViolation(error) ? Error(ErrDuplicate) : error);
    return key;
  }

  Result<> DeleteApiKey(const Context& ctx, const DeleteCommand& command) override {
    return CheckDeleted(session.Exec(ctx, DeleteSQL, {command.Id, command.OrgId}));
  }

  Result<std::vector<APIKey>> GetAPIKeys(const Context& ctx, const GetApiKeysQuery& query) override {
    // The limit applies after the sorting, so it is the last names that are dropped.
    return List(ctx, TRY(ListedKeys(query, cfg, clock.Now())), " LIMIT 100");
  }

  Result<std::vector<APIKey>> GetAllAPIKeys(const Context& ctx, int64_t orgID) override {
    return List(ctx, PlainKeys(orgID), "");
  }

  Result<APIKey> GetAPIKeyByHash(const Context& ctx, std::string_view hash) override {
    return Get(ctx, R"("key"=?)", {hash});
  }

  Result<APIKey> GetApiKeyById(const Context& ctx, const GetByIDQuery& query) override {
    return Get(ctx, ByID, {query.ApiKeyId});
  }

  Result<APIKey> GetApiKeyByName(const Context& ctx, const GetByNameQuery& query) override {
    return Get(ctx, ByName, {query.OrgId, query.KeyName});
  }

  Result<> UpdateAPIKeyLastUsedDate(const Context& ctx, int64_t keyID) override {
    return session.Exec(ctx, "UPDATE api_key SET last_used_at=? WHERE id=?", {clock.Now(), keyID}).Status();
  }

 private:
  static constexpr std::string_view InsertSQL =
      R"(INSERT INTO api_key (org_id, name, role, "key", created, updated, expires, service_account_id, is_revoked) )"
      "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)";

  Result<APIKey> Get(const Context& ctx, std::string_view condition, sql::Args args) const {
    APIKey key;
    // This session reports a missing row as an error. `AddAPIKey` relies on its becoming
    // `ErrInvalid` to recognise a free name.
    TRY_OR(session.Get(ctx, key, text::Format("SELECT * FROM api_key WHERE %s", condition), args),
           error.Is(sql::ErrNoRows) ? Error(ErrInvalid) : error);
    return key;
  }

  Result<std::vector<APIKey>> List(const Context& ctx, const Fragment& condition, std::string_view limit) const {
    // The condition and the limit enter the statement as text, so they must be built from
    // constants. Values belong in `Args`.
    const std::string query = text::Format("SELECT * FROM api_key WHERE %s ORDER BY name ASC%s", condition.Text, limit);
    std::vector<APIKey> keys;
    TRY(session.Select(ctx, keys, query, condition.Args));
    return keys;
  }

  const sqlstore::session::SessionDB& session;
  const migrator::Dialect& dialect;
  const setting::Cfg& cfg;
  const tasks::Clock& clock;
  // Built from the member `dialect`, so it has to be declared after it: members are initialised in
  // the order of their declaration.
  const std::string deleteLeftover;
};

}  // namespace

// The toggle is read only here. A later change has no effect on a service that already exists.
std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock) {
  if (cfg.IsFeatureToggleEnabled(featuremgmt::FlagNewDBLibrary)) {
    return std::make_unique<RawSQLStore>(db, cfg, clock);
  }
  return std::make_unique<SQLStore>(db, cfg, clock);
}

}  // namespace lumeris::apikey
