#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/csv/reader.h"

namespace lumeris::flux {

struct Column {
  std::string Name;
  std::string DataType;  ///< Such as "double" or "dateTime:RFC3339".
  bool Group = false;    ///< All records of a series have the same value in it.
  std::string Default;   ///< What an empty cell stands for.
};

/// Reads the tables of an answer record by record. Tables with the same columns follow one another as one.
class TableStream {
 public:
  /// Reads ahead in `source`, which must outlive it.
  explicit TableStream(io::Reader& source) : reader(source) {}

  /// Moves to the next record; false at the end. A failure that the server reports among the tables is one here.
  Result<bool> Next();

  /// Whether the record is the first under new columns.
  bool TableChanged() const { return tableChanged; }
  const std::vector<Column>& Columns() const { return columns; }
  /// The record's cells, one for each column. An empty one is null.
  std::span<const std::string> Cells() const { return std::span(record).subspan(1); }

 private:
  Result<> ReadHeader(const csv::Record& header);
  Result<> CheckLength(const csv::Record& row, size_t length) const;

  csv::Reader reader;
  // In each row the first field is the place of the annotations' names.
  std::vector<csv::Record> annotations;
  csv::Record record;
  std::vector<Column> columns;
  bool expectsHeader = true;
  bool tableChanged = false;
};

}  // namespace lumeris::flux
