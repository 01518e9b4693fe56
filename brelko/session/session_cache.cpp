/*
 * Serves reads from two caches per table: lists of primary keys, stored under the select that
 * yields them, and beans, stored under their key. A find or get turns its query into a select of
 * keys, takes the keys from the cache or the database, and then gets the beans in the same way.
 * ErrCacheFailed reports that a query cannot be answered like this. Cached beans are shared, so
 * callers receive deep copies. Writes clear what they may have made stale, and in a transaction
 * they also leave the clearing with it.
 */
#include "brelko/session/session_cache.h"

#include <map>

#include "base/text/strings.h"
#include "brelko/beans/bean_access.h"
#include "brelko/beans/row_values.h"
#include "brelko/beans/scanner.h"
#include "brelko/engine.h"
#include "brelko/error.h"
#include "brelko/session/reads.h"
#include "brelko/statement/statement_sql.h"

namespace lumeris::brelko {
namespace {

using builder::Fragment;
using records::Ref;

/// Larger results are not cached, so that one query cannot flood the cache.
constexpr size_t MaxCachedIds = 500;

Result<Fragment> IdSelect(const Statement& statement, const Fragment& query) {
  Fragment select{ConvertIDSQL(statement, query.Text), query.Args};
  if (select.Text.empty()) {
    return ErrCacheFailed;
  }
  return select;
}

/// The keys that an id SELECT returns, in the kinds of `Engine::IDOfV`. Stops after one more than `most`.
Result<std::vector<PK>> ReadIds(Operation& operation, const Fragment& select, size_t most,
                                std::string_view unsupportedKey) {
  const std::vector<const Column*> keys = operation.Statement.RefTable->PKColumns();
  sql::Rows rows = TRY(operation.Query(select));
  std::vector<PK> ids;
  // The size is checked before Next, so a limit of 500 yields at most 501 ids and a limit of 0 at
  // most one. The extra id tells IdsForFind that the result is too large.
  while (ids.size() <= most && TRY(rows.Next())) {
    PK& id = ids.emplace_back();
    for (size_t i = 0; i < keys.size(); ++i) {
      if (keys[i]->SQLType.IsNumeric()) {
        id.emplace_back(TRY(rows[i].ToInt()));
      } else if (keys[i]->SQLType.IsText()) {
        id.emplace_back(Value2String(rows[i]));
      } else {
        return errors::New(std::string(unsupportedKey));
      }
    }
  }
  return ids;
}

/// Null also for a bean of another type that is mapped to the same table.
CachedBean BeanUnder(Cacher& cacher, const Statement& statement, const PK& id) {
  CachedBean bean = cacher.GetBean(statement.TableName(), CacheKey(id));
  return bean && bean->Get().type == statement.RefTable->Type ? bean : nullptr;
}

Result<CachedIds> IdsForFind(Operation& operation, Cacher& cacher, const Fragment& query) {
  ILogger& logger = operation.GetEngine().Logger();
  const std::string& tableName = operation.Statement.TableName();
  const Fragment select = TRY(IdSelect(operation.Statement, query));
  if (CachedIds cached = cacher.GetIds(tableName, QueryKey(select))) {
    logger.Debug("[cacheFind] cache hit sql:", tableName, query.Text, select.Text, select.Args);
    return cached;
  }
  auto ids = std::make_shared<const std::vector<PK>>(TRY(ReadIds(operation, select, MaxCachedIds, "not supported")));
  if (ids->size() > MaxCachedIds) {
    logger.Debug("[cacheFind] ids length > 500, no cache");
    return ErrCacheFailed;
  }
  logger.Debug("[cacheFind] cache sql:", *ids, tableName, query.Text, select.Text, select.Args);
  // An empty list is stored as well, so a repeated find without matches can be answered from the
  // cache.
  cacher.PutIds(tableName, QueryKey(select), ids);
  return ids;
}

builder::Cond AnyOfKeys(const Statement& statement, const std::vector<PK>& ids) {
  const std::vector<const Column*> keys = statement.RefTable->PKColumns();
  if (keys.size() == 1) {
    return builder::In(statement.ColName(*keys.front()), ids);
  }
  // Keys {1, 2} and {3, 4} give (a = 1 AND b = 2) OR (a = 3 AND b = 4). One IN list per column
  // would also match {1, 4}.
  builder::Cond any;
  for (const PK& id : ids) {
    builder::Cond all;
    for (size_t i = 0; i < keys.size(); ++i) {
      all.AndWith(builder::Eq(statement.ColName(*keys[i]), id[i]));
    }
    any.OrWith(all);
  }
  return any;
}

/// Reads beans by their keys alone, in one query.
Result<std::vector<CachedBean>> ReadBeans(Operation& reading, const std::vector<PK>& ids) {
  // A separate statement keeps the outer query's conditions, order and limit out of this one. The
  // nested operation shares the session's count, so its end does not close the session.
  Operation operation(reading.GetSession(), Statement(reading.GetEngine()));
  Statement& statement = operation.Statement;
  statement.RefTable = reading.Statement.RefTable;
  statement.AltTableName = reading.Statement.TableName();
  statement.Cond = AnyOfKeys(statement, ids).And(statement.NotDeleted());

  sql::Rows rows = TRY(operation.Query(TRY(GenSelectSQL(statement))));
  const Scanner scanner(operation, statement.RefTable, rows.Columns());
  std::vector<CachedBean> beans;
  // All rows are fetched before the first scan, so queries that the scanner may send do not meet a
  // half-read result.
  for (const sql::Values& row : TRY(rows.All())) {
    beans.push_back(std::make_shared<records::Box>(*statement.RefTable->Type));
    TRY(scanner.Scan(row, beans.back()->Get()));
    scanner.AfterLoad(beans.back()->Get());
  }
  return beans;
}

/// The beans of the ids by their cache keys: from the cache, and the others from the database into it.
Result<std::map<std::string, CachedBean>> CollectBeans(Operation& operation, Cacher& cacher,
                                                       const std::vector<PK>& ids) {
  Engine& engine = operation.GetEngine();
  const std::string& tableName = operation.Statement.TableName();
  std::map<std::string, CachedBean> beans;
  std::vector<PK> missing;
  for (const PK& id : ids) {
    // A missing bean keeps a null entry. The loop below needs it to place the loaded bean, and
    // CacheFind relies on an entry for each id.
    const CachedBean& bean = beans[CacheKey(id)] = BeanUnder(cacher, operation.Statement, id);
    if (!bean) {
      missing.push_back(id);
      continue;
    }
    engine.Logger().Debug("[cacheFind] cache hit bean:", tableName, id);
    // Cached beans are shared objects, so one whose key fields no longer match its cache key is
    // treated as corrupt, and the cache is given up for this query.
    if (const std::string ownKey = CacheKey(TRY(engine.IDOfV(bean->Get()))); ownKey != CacheKey(id)) {
      engine.Logger().Error("[cacheFind] error cache", ownKey, CacheKey(id));
      return ErrCacheFailed;
    }
  }
  if (missing.empty()) {
    return beans;
  }
  for (const CachedBean& bean : TRY(ReadBeans(operation, missing))) {
    const PK id = TRY(engine.IDOfV(bean->Get()));
    if (const auto wanted = beans.find(CacheKey(id)); wanted != beans.end()) {
      engine.Logger().Debug("[cacheFind] cache bean:", tableName, id);
      wanted->second = bean;
      cacher.PutBean(tableName, wanted->first, bean);
    }
  }
  return beans;
}

Result<CachedIds> IdsForGet(Operation& operation, Cacher& cacher, const Fragment& query) {
  ILogger& logger = operation.GetEngine().Logger();
  const std::string& tableName = operation.Statement.TableName();
  const Fragment select = TRY(IdSelect(operation.Statement, query));
  logger.Debug("[cacheGet] find sql:", select.Text, select.Args);
  if (CachedIds cached = cacher.GetIds(tableName, QueryKey(select))) {
    logger.Debug("[cacheGet] cache hit sql:", select.Text, *cached);
    return cached;
  }
  auto ids = std::make_shared<const std::vector<PK>>(TRY(ReadIds(operation, select, 0, "unsupported")));
  if (ids->empty()) {
    return ErrCacheFailed;
  }
  logger.Debug("[cacheGet] cache ids:", select.Text, *ids);
  cacher.PutIds(tableName, QueryKey(select), ids);
  return ids;
}

Result<> DropDoomedBeans(Operation& operation, Cacher& cacher, const Fragment& deletion) {
  const std::string& tableName = operation.Statement.TableName();
  // The keys must be collected before the deletion runs, while its condition still finds the rows.
  const Fragment select = TRY(IdSelect(operation.Statement, deletion));
  CachedIds ids = cacher.GetIds(tableName, QueryKey(select));
  if (!ids) {
    ids = std::make_shared<const std::vector<PK>>(
        TRY(ReadIds(operation, select, MaxCachedIds, "not supported primary key type")));
  }
  for (const PK& id : *ids) {
    operation.GetEngine().Logger().Debug("[cacheDelete] delete cache obj:", tableName, id);
    cacher.DelBean(tableName, CacheKey(id));
  }
  cacher.ClearIds(tableName);
  return {};
}

enum class Stale : bool { Ids, IdsAndBeans };

void Clear(Operation& operation, Stale stale, std::string_view message) {
  const std::string& tableName = operation.Statement.TableName();
  const std::shared_ptr<Cacher> cacher = operation.GetEngine().GetCacher(tableName);
  if (!cacher) {
    return;
  }
  operation.GetEngine().Logger().Debug(message, tableName);
  // Everything is captured by value, the cacher as a shared pointer, because the copy kept by the
  // transaction can outlive this operation.
  const auto clear = [cacher, tableName, stale] {
    cacher->ClearIds(tableName);
    if (stale == Stale::IdsAndBeans) {
      cacher->ClearBeans(tableName);
    }
  };
  clear();
  // Until the commit, other sessions can read the old rows and cache them again, so clearing now
  // is not enough.
  if (operation.State().InTransaction()) {
    operation.State().Transaction->CacheClearings.push_back(clear);
  }
}

}  // namespace

std::shared_ptr<Cacher> CacherForRead(const Operation& operation, const records::Type& bean) {
  const Statement& statement = operation.Statement;
  // A bean read with chosen or omitted columns would be incomplete, and caching it would pass the
  // gaps on to later full reads.
  const bool readsWholeBeans = statement.RefTable && statement.RefTable->Type == &bean && statement.UseCascade &&
                               statement.SelectStr.empty() && statement.Cols.Empty() && statement.OmitCols.Empty();
  // Locking reads have to reach the database, and unscoped ones may want deleted rows, which
  // ReadBeans filters out.
  const bool isPlain = !statement.IsRaw() && !statement.HasJoins() && !statement.IsForUpdate && !statement.Unscoped;
  // A transaction may see uncommitted rows, which must not get into a cache shared with other
  // sessions.
  if (!statement.UseCache || !readsWholeBeans || !isPlain || operation.State().InTransaction()) {
    return nullptr;
  }
  return operation.GetEngine().GetCacher(statement.TableName());
}

Result<> CacheFind(Operation& operation, Cacher& cacher, const Fragment& query, Ref rows) {
  const auto mentions = [&](std::string_view words) {
    return text::AsciiFindFold(query.Text, words) != std::string_view::npos;
  };
  // Grouped rows do not stand for single beans with a key of their own. The search ignores case
  // and also matches inside names or literals, which costs no more than the use of the cache.
  if (mentions("having") || mentions("group by")) {
    return ErrCacheFailed;
  }
  const CachedIds ids = TRY(IdsForFind(operation, cacher, query));
  const auto beans = TRY(CollectBeans(operation, cacher, *ids));
  // Following ids rather than the map, which is sorted by cache key, keeps the order of the
  // query's result.
  for (const PK& id : *ids) {
    if (const CachedBean& bean = beans.at(CacheKey(id))) {
      DeepCopy(MakePointee(TRY(NewRow(rows, id))), bean->Get());
    } else {
      operation.GetEngine().Logger().Warn("[cacheFind] cache no hit:", operation.Statement.TableName(), id);
    }
  }
  return {};
}

Result<bool> CacheGet(Operation& operation, Cacher& cacher, const Fragment& query, Ref bean) {
  const Statement& statement = operation.Statement;
  if (!statement.GroupByStr.empty()) {
    return ErrCacheFailed;
  }
  const CachedIds ids = TRY(IdsForGet(operation, cacher, query));
  // IdsForGet stores no empty list, but a find with the same id select can have left one.
  if (ids->empty()) {
    return false;
  }
  Engine& engine = operation.GetEngine();
  const PK& id = ids->front();
  engine.Logger().Debug("[cacheGet] get bean:", statement.TableName(), id);
  CachedBean cached = BeanUnder(cacher, statement, id);
  if (cached) {
    engine.Logger().Debug("[cacheGet] cache hit bean:", statement.TableName(), id);
  } else {
    // A new bean, since other readers must not get what the caller's bean holds beside the row.
    cached = std::make_shared<records::Box>(*bean.type);
    if (!TRY(GetBeanUncached(operation, query, cached->Get()))) {
      return false;
    }
    engine.Logger().Debug("[cacheGet] cache bean:", statement.TableName(), id);
    // The key comes from the bean that was read, not from id, because a write between the two
    // queries can make the second return another row.
    cacher.PutBean(statement.TableName(), CacheKey(TRY(engine.IDOfV(cached->Get()))), cached);
  }
  DeepCopy(bean, cached->Get());
  return true;
}

void CacheDelete(Operation& operation, const Fragment& deletion) {
  if (!operation.Statement.UseCache || operation.State().InTransaction()) {
    return;
  }
  if (const auto cacher = operation.GetEngine().GetCacher(operation.Statement.TableName())) {
    // Whatever this misses is dropped after the statement.
    DropDoomedBeans(operation, *cacher, deletion).Ignore();
  }
}

void ClearCacheAfterInsert(Operation& operation) {
  if (operation.Statement.UseCache) {
    // A new row can belong in any cached list, but it leaves the beans of other rows as they were.
    Clear(operation, Stale::Ids, "[cache] clear sql:");
  }
}

void ClearCacheAfterUpdate(Operation& operation) {
  // An update can change which rows match a query as well as what they hold. UseCache is not
  // consulted, since other statements may have filled the cache.
  Clear(operation, Stale::IdsAndBeans, "[cacheUpdate] clear table ");
}

void ClearCacheAfterDelete(Operation& operation) {
  if (operation.Statement.UseCache) {
    Clear(operation, Stale::IdsAndBeans, "[cacheDelete] clear cache table:");
  }
}

// Equal texts with different arguments need separate entries: id = ? with 1 and with 2 gives two
// keys.
std::string QueryKey(const Fragment& query) {
  return text::Concat(query.Text, "-", CacheKey(query.Args));
}

}  // namespace lumeris::brelko
