/*
 * Keeps string values in the table kv_store, each at an organisation id, a namespace and a key.
 * Get and Del address one row through the condition atAddress, while GetAll and Keys build theirs
 * with InNamespace. Set and Update both end in Write, which works in one transaction: Lock finds
 * and locks the row, the change computes the new value, and the row is updated, inserted or left
 * alone.
 */
#include "pkg/infra/kvstore/kvstoreimpl/sql.h"

#include "base/tasks/clock.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::kvstore {

DESCRIBE(Key, FIELD(OrgId), FIELD(Namespace), FIELD(Key));

namespace {

constexpr const char* Table = "kv_store";

struct Item {
  int64_t Id = 0;
  int64_t OrgId = 0;
  std::string Namespace;
  std::string Key;
  std::string Value;
  Time Created;
  Time Updated;

  static std::string TableName() { return Table; }
};
DESCRIBE(Item, FIELD(Id), FIELD(OrgId), FIELD(Namespace), FIELD(Key), FIELD(Value), FIELD(Created), FIELD(Updated));

// For AllOrganizations the condition on org_id is left out, so rows of all ids match. Del, Get and
// Write do not come through here and compare the same id literally with org_id.
brelko::Session& InNamespace(db::DBSession& session, int64_t orgId, std::string_view space) {
  session.Table(Table).Where("namespace = ?", space);
  return orgId == AllOrganizations ? session : session.And("org_id = ?", orgId);
}

class KVStoreSQL final : public KVStore {
 public:
  // Members are initialised in the order of their declaration, so keyColumn must stay declared
  // before atAddress, which is built from it. Whoever uses atAddress has to pass orgId, space and
  // key in that order.
  KVStoreSQL(db::DB& db, const tasks::Clock& clock)
      : db(db),
        clock(clock),
        keyColumn(db.GetDialect().Quote("key")),
        atAddress("org_id=? and namespace=? and " + keyColumn + "=?") {}

  // Succeeds also when no row matches, since the number of deleted rows is not looked at.
  Result<> Del(const Context& ctx, int64_t orgId, std::string_view space, std::string_view key) override {
    return db.WithDbSession(ctx, [&](db::DBSession& session) {
      return session.Exec("DELETE FROM kv_store WHERE " + atAddress, orgId, space, key).Status();
    });
  }

  Result<std::optional<std::string>> Get(const Context& ctx, int64_t orgId, std::string_view space,
                                         std::string_view key) override {
    const log::Logger entryLog = logger.New("orgId", orgId, "namespace", space, "key", key);
    const Result<std::optional<Item>> item =
        db.FromSession(ctx, [&](db::DBSession& session) { return session.Get<Item>(atAddress, orgId, space, key); });
    if (!item) {
      entryLog.Debug("error getting kvstore value", "err", item.Err());
      return item.Err();
    }
    if (!item->has_value()) {
      entryLog.Debug("kvstore value not found");
      return std::nullopt;
    }
    entryLog.Debug("got kvstore value", "value", (*item)->Value);
    return (*item)->Value;
  }

  Result<Entries> GetAll(const Context& ctx, int64_t orgId, std::string_view space) override {
    std::vector<Item> items = TRY(
        db.FromSession(ctx, [&](db::DBSession& session) { return InNamespace(session, orgId, space).Find<Item>(); }));
    Entries entries;
    // Groups by organisation, then by key. An organisation without a row in the namespace gets no
    // entry at all.
    for (Item& item : items) {
      entries[item.OrgId][item.Key] = std::move(item.Value);
    }
    return entries;
  }

  Result<std::vector<Key>> Keys(const Context& ctx, int64_t orgId, std::string_view space,
                                std::string_view keyPrefix) override {
    return db.FromSession(ctx, [&](db::DBSession& session) {
      // An empty prefix becomes the pattern %, which matches all keys of the namespace.
      return InNamespace(session, orgId, space).And(keyColumn + " LIKE ?", std::string(keyPrefix) + "%").Find<Key>();
    });
  }

  Result<> Set(const Context& ctx, int64_t orgId, std::string_view space, std::string_view key,
               std::string_view value) override {
    return Write(ctx, orgId, space, key, logger.New("orgId", orgId, "namespace", space, "key", key, "value", value),
                 [&](const std::optional<std::string>& /*value*/) { return std::string(value); });
  }

  Result<> Update(const Context& ctx, int64_t orgId, std::string_view space, std::string_view key,
                  const Change& change) override {
    return Write(ctx, orgId, space, key, logger.New("orgId", orgId, "namespace", space, "key", key), change);
  }

 private:
  Result<> Write(const Context& ctx, int64_t orgId, std::string_view space, std::string_view key,
                 const log::Logger& entryLog, const Change& change) {
    const auto report = [&](Result<> outcome, std::string_view success, std::string_view failure) {
      outcome ? entryLog.Debug(success) : entryLog.Debug(failure, "err", outcome.Err());
      return outcome;
    };

    return db.WithTransactionalDbSession(ctx, [&](db::DBSession& session) -> Result<> {
      const Result<std::optional<Item>> found = Lock(session, orgId, space, key);
      if (!found) {
        entryLog.Debug("error checking kvstore value", "err", found.Err());
        return found.Err();
      }
      const std::optional<Item>& stored = *found;
      // Runs while a row that was found is locked, so its value cannot change between the read and
      // the write below. A missing row arrives as nullopt. A failing change returns here, before
      // anything is written.
      const std::string value = TRY(change(stored ? std::optional(stored->Value) : std::nullopt));
      // An equal value leaves the column updated as it was. An empty string where there is no row
      // is still inserted, because stored must hold a row first.
      if (stored && stored->Value == value) {
        entryLog.Debug("kvstore value not changed");
        return {};
      }
      // One reading of the clock serves both created and updated of a new row, so they are equal
      // until the value first changes.
      const Time now = clock.Now();
      if (stored) {
        return report(
            session.Exec("UPDATE kv_store SET value = ?, updated = ? WHERE id = ?", value, now, stored->Id).Status(),
            "kvstore value updated", "error updating kvstore value");
      }
      Item item{0, orgId, std::string(space), std::string(key), value, now, now};
      return report(session.Insert(item).Status(), "kvstore value inserted", "error inserting kvstore value");
    });
  }

  /// The entry, which nobody else can change until the transaction ends. Looked for without a lock at first: MySQL
  /// locks the whole gap where a row is missing, and so the new rows of others.
  Result<std::optional<Item>> Lock(db::DBSession& session, int64_t orgId, std::string_view space,
                                   std::string_view key) const {
    int64_t id = 0;
    if (!TRY(session.Table(Table).Cols("id").Where(atAddress, orgId, space, key).Get(id))) {
      return std::nullopt;
    }
    // The row is read again under the lock, because its value may have changed since the look
    // without one. If it was deleted in between, this gives nullopt and Write inserts.
    return session.ForUpdate().Get<Item>("id = ?", id);
  }

  // Both are references, so the database and the clock must outlive the store.
  db::DB& db;
  const tasks::Clock& clock;
  const std::string keyColumn;  // A reserved word in some dialects.
  const std::string atAddress;
  const log::Logger logger = log::New("infra.kvstore.sql");
};

}  // namespace

std::unique_ptr<KVStore> ProvideService(db::DB& db, const tasks::Clock& clock) {
  return std::make_unique<KVStoreSQL>(db, clock);
}

}  // namespace lumeris::kvstore
