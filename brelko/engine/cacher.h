#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "base/records/records.h"
#include "brelko/mapping/table.h"

namespace lumeris::brelko {

/// The primary keys that one SELECT returned, in the order of its rows.
using CachedIds = std::shared_ptr<const std::vector<PK>>;

/// The cache's own copy of a bean. Nobody changes it: readers copy it.
using CachedBean = std::shared_ptr<const records::Box>;

/// A second-level cache: for each table, the id lists of its SELECTs and its beans by key. It serves any number of
/// sessions at once, and reports nothing: what goes wrong is a miss, which is null.
class Cacher {
 public:
  virtual ~Cacher() = default;

  virtual void ClearBeans(const std::string& tableName) = 0;
  virtual void ClearIds(const std::string& tableName) = 0;
  virtual void DelBean(const std::string& tableName, const std::string& id) = 0;
  virtual void DelIds(const std::string& tableName, const std::string& sql) = 0;
  virtual CachedBean GetBean(const std::string& tableName, const std::string& id) = 0;
  virtual CachedIds GetIds(const std::string& tableName, const std::string& sql) = 0;
  virtual void PutBean(const std::string& tableName, const std::string& id, CachedBean bean) = 0;
  virtual void PutIds(const std::string& tableName, const std::string& sql, CachedIds ids) = 0;
};

/// Where a cacher keeps its values. Safe to use from any thread.
class CacheStore {
 public:
  using Value = std::variant<CachedIds, CachedBean>;

  virtual ~CacheStore() = default;

  virtual Result<> Del(const std::string& key) = 0;
  /// `ErrNotExist` for a key that it does not hold.
  virtual Result<Value> Get(const std::string& key) = 0;
  virtual Result<> Put(const std::string& key, Value value) = 0;
};

/// The text under which a bean is cached, and the arguments' part of an id list's key. Equal only for equal values
/// of equal kinds.
std::string CacheKey(std::span<const sql::Value> values);

}  // namespace lumeris::brelko
