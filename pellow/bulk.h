#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "pellow/conn.h"

namespace lumeris::pellow {

/// Hints for the server.
struct BulkOptions {
  bool CheckConstraints = false;
  bool FireTriggers = false;
  bool KeepNulls = false;
  int64_t KilobytesPerBatch = 0;
  int64_t RowsPerBatch = 0;
  std::vector<std::string> Order;  ///< Columns by which the rows are sorted, each with ASC or DESC if need be.
  bool Tablock = false;
};
RECORD(BulkOptions);

/// Loads any number of rows into one table:
///
///   Bulk bulk(conn, "dbo.people", {"id", "name"});
///   TRY(bulk.AddRow(ctx, {1, "Ann"}));
///   const int64_t copied = TRY(bulk.Done(ctx));
///
/// From the first row until `Done` the connection does nothing else. A load that is abandoned before costs the
/// connection. The table's name and `Options.Order` become SQL as they are.
class Bulk {
 public:
  Bulk(Conn& conn, std::string tableName, std::vector<std::string> columnNames)
      : conn(conn), tableName(std::move(tableName)), columnNames(std::move(columnNames)) {}
  Bulk(const Bulk&) = delete;
  Bulk& operator=(const Bulk&) = delete;
  ~Bulk();

  BulkOptions Options;
  bool Debug = false;  ///< Logs each step.

  /// One value for each column, in the order of the names. A row that fails is left out, and the load may go on.
  Result<> AddRow(const Context& ctx, sql::Args values);
  /// Returns how many rows the server has copied.
  Result<int64_t> Done(const Context& ctx);

 private:
  Result<> SendBulkCommand(const Context& ctx);
  Result<std::vector<ColumnStruct>> GetMetadata(const Context& ctx);
  Result<> ChooseColumns(const std::vector<ColumnStruct>& metadata);
  Result<std::string> MakeStatement() const;
  Result<std::string> MakeColMetadata() const;
  Result<> MakeRowData(sql::Args values);
  /// Sends the next part of the load's message.
  Result<> Write(const Context& ctx, std::string_view bytes);
  /// Gives the connection up when a part of the message could not be sent.
  Result<> CheckSent(Result<> sent);
  bool SpeaksOldTDS() const;

  Conn& conn;
  const std::string tableName;
  const std::vector<std::string> columnNames;
  std::vector<ColumnStruct> bulkColumns;
  std::string row;
  int64_t numRows = 0;
  bool headerSent = false;
};

/// Whether a text is "INSERTBULK" with a description of a load, to be prepared as a statement. Each execution with
/// arguments adds a row, and the one without ends the load. It needs a transaction, which keeps its connection.
bool IsCopyIn(std::string_view text);
Result<std::unique_ptr<sql::driver::Statement>> PrepareCopyIn(Conn& conn, std::string_view text);

}  // namespace lumeris::pellow
