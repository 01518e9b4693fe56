#pragma once

#include <string>
#include <string_view>

#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::sqlstore {

/// The database with the store's own queries. Most services need only `db::DB`. Safe to use from any thread.
class Store : public db::DB {
 public:
  /// The name in the ORM's quotes, each dotted part for itself.
  virtual std::string Quote(std::string_view name) const = 0;

  /// Runs the migrations that the database lacks, unless the settings say to skip them.
  virtual Result<> Migrate(bool locking) = 0;

  /// Gives a database without users its first administrator and "Main Org.".
  virtual Result<> Reset() = 0;

  /// Has the ORM read the schema; changes nothing.
  virtual Result<> Sync() = 0;

  /// Whether the database answers. One that hangs counts as lost: the call returns within three seconds.
  virtual Result<> GetDBHealthQuery(const Context& ctx) = 0;
};

}  // namespace lumeris::sqlstore
