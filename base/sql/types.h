#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/time/duration.h"

/// The plain records that drivers and callers both see.
namespace lumeris::sql {

struct ExecResult {
  /// As the server counts them: MySQL leaves out rows that an update found but did not change.
  int64_t RowsAffected = 0;
  /// Absent on PostgreSQL, where an insert has to ask with RETURNING.
  std::optional<int64_t> LastInsertId;
};

/// The narrowest type that holds every value of a column.
enum class ScanType : uint8_t {
  Any,
  Bool,
  Int8,
  Int16,
  Int32,
  Int64,
  Uint8,
  Uint16,
  Uint32,
  Uint64,
  Float32,
  Float64,
  Text,
  Bytes,
  Time
};

/// A column of a result. What the driver does not know is absent.
struct Column {
  std::string Name;
  /// In the server's words, in upper case and without lengths: "VARCHAR", "INT8". Empty when it has none.
  std::string DatabaseType;
  ScanType Scan = ScanType::Any;
  std::optional<bool> Nullable;
  std::optional<int64_t> Length;
  std::optional<int> Precision;
  std::optional<int> Scale;
};

enum class IsolationLevel : uint8_t {
  Default,  ///< The server's own.
  ReadUncommitted,
  ReadCommitted,
  WriteCommitted,
  RepeatableRead,
  Snapshot,
  Serializable,
  Linearizable
};

struct TxOptions {
  /// The transaction sees one state of the database, and its writes are refused. On SQLite every other transaction
  /// takes the write lock when it begins, since one that asks for it later cannot wait for it.
  bool ReadOnly = false;
  /// SQLite, PostgreSQL and MySQL only take the default.
  IsolationLevel Isolation = IsolationLevel::Default;
};

struct PoolStats {
  int MaxOpenConnections = 0;  ///< 0 is no limit.
  int OpenConnections = 0;
  int InUse = 0;
  int Idle = 0;
  int64_t WaitCount = 0;
  Duration WaitDuration{};
  int64_t MaxIdleClosed = 0;
  int64_t MaxIdleTimeClosed = 0;
  int64_t MaxLifetimeClosed = 0;
};

}  // namespace lumeris::sql
