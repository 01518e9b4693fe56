/*
 * Keeps each entry as a row of cache_data, with the time of its last write and its lifetime in
 * seconds. Get treats an expired row as missing and deletes it, while Run sweeps out those that
 * nobody asks for, every 10 minutes. Both go by the same rule, which has to stay the same in the
 * C++ and in the SQL. The database and the clock are only referred to and must outlive the cache.
 */
#include <algorithm>
#include <limits>

#include "base/tasks/ticker.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/infra/remotecache/remotecacheimpl/storage.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::remotecache {
namespace {

struct CacheData {
  std::string CacheKey;
  Bytes Data;
  int64_t Expires = 0;    ///< Seconds after `CreatedAt`; 0 for never.
  int64_t CreatedAt = 0;  ///< The last write, in Unix seconds.
};
DESCRIBE(CacheData, FIELD(CacheKey), FIELD(Data), FIELD(Expires), FIELD(CreatedAt));

class DatabaseCache final : public CacheStorage {
 public:
  DatabaseCache(db::DB& db, tasks::Clock& clock) : db(db), clock(clock) {}

  Result<std::string> Get(const Context& ctx, std::string_view key) override {
    const std::optional<CacheData> row = TRY(db.NewSession(ctx).Get<CacheData>("cache_key= ?", key));
    if (!row) {
      return ErrCacheItemNotFound;
    }
    // Written at 100 with a lifetime of 15, an entry is last found at 114 and gone at 115.
    if (row->Expires > 0 && Now() - row->CreatedAt >= row->Expires) {
      // A failure is only logged: the entry is expired either way, and the next sweep tries again.
      if (const Result<> deleted = Delete(ctx, key); !deleted) {
        logger.Debug(text::Format("Deletion of expired key failed: %v", deleted.Err()));
      }
      return ErrCacheItemNotFound;
    }
    return std::string(AsText(row->Data));
  }

  Result<> Set(const Context& ctx, std::string_view key, std::string_view data, Duration expire) override {
    const migrator::Dialect& dialect = db.GetDialect();
    const sql::Value bytes = ToBytes(data);
    // The column has 32 bits.
    const int64_t seconds = std::min<int64_t>(expire / 1s, std::numeric_limits<int32_t>::max());
    // For a key that exists the INSERT is expected to fail, and on some databases a failed
    // statement spoils the transaction around it. Hence a session apart from the caller's.
    db::DBSession session = db.NewSession(ctx.Detached());
    Result<> inserted = session
                            .Exec("INSERT INTO cache_data (cache_key,data,created_at,expires) VALUES(?,?,?,?)", key,
                                  bytes, Now(), seconds)
                            .Status();
    // Only a duplicate key or a deadlock leads on to the UPDATE. Other errors go back to the
    // caller.
    if (inserted || !(dialect.IsUniqueConstraintViolation(inserted.Err()) || dialect.IsDeadlock(inserted.Err()))) {
      return inserted;
    }
    Result<> updated =
        session
            .Exec("UPDATE cache_data SET data=?, created_at=?, expires=? WHERE cache_key=?", bytes, Now(), seconds, key)
            .Status();
    // A deadlock is with somebody who writes the same key, and whose value is as good.
    return !updated && dialect.IsDeadlock(updated.Err()) ? Result<>() : updated;
  }

  Result<> Delete(const Context& ctx, std::string_view key) override {
    return db.WithDbSession(ctx, [&](db::DBSession& session) {
      // Deleting no row is no error in SQL, so a missing key is fine.
      return session.Exec("DELETE FROM cache_data WHERE cache_key=?", key).Status();
    });
  }

  Result<> Run(const Context& ctx) override {
    tasks::Ticker ticker(clock, 10min);
    while (ticker.Wait(ctx)) {
      CollectGarbage();
    }
    return ctx.Check();
  }

 private:
  int64_t Now() const { return clock.Now().Unix(); }

  void CollectGarbage() {
    // Not tied to the context of Run, so a sweep that has begun isn't cut short by its end. After
    // a failure the next tick tries again.
    const Result<sql::ExecResult> deleted =
        db.NewSession(Context::Background())
            .Exec("DELETE FROM cache_data WHERE (? - created_at) >= expires AND expires <> 0", Now());
    if (!deleted) {
      logger.Error("failed to run garbage collect", "error", deleted.Err());
    }
  }

  db::DB& db;
  tasks::Clock& clock;
  const log::Logger logger = log::New("remotecache.database");
};

}  // namespace

std::unique_ptr<CacheStorage> NewDatabaseCache(db::DB& db, tasks::Clock& clock) {
  return std::make_unique<DatabaseCache>(db, clock);
}

}  // namespace lumeris::remotecache
